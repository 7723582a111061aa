#include "ui/widgets/KWTitleBar.h"

#include <QAbstractButton>
#include <QApplication>
#include <QHBoxLayout>
#include <QLabel>
#include <QMouseEvent>
#include <QPainter>
#include <QWindow>

#include "ui/widgets/KWNavigationBar.h"
#include "ui/widgets/KWTools.h"

namespace {

// Minimise, maximise (or restore) and close; drawn, so that the lines are sharp at every scale.
class WindowButton : public QAbstractButton {
public:
    enum Kind { Minimise, Maximise, Close };

    WindowButton(Kind kind, const QString &tip, QWidget *parent)
        : QAbstractButton(parent)
        , m_kind(kind)
    {
        setFixedSize(dpiScaled(45), dpiScaled(29));
        setToolTip(tip);
        setFocusPolicy(Qt::NoFocus);
        setAttribute(Qt::WA_Hover);
    }

protected:
    void paintEvent(QPaintEvent *) override
    {
        QPainter painter(this);
        const bool hovered = underMouse();
        const bool red = hovered && m_kind == Close;
        if (hovered || isDown())
            painter.fillRect(rect(), red ? QColor(0xE8, 0x11, 0x23) : QColor(0, 0, 0, isDown() ? 40 : 22));

        painter.setPen(QPen(red ? Qt::white : QColor(0x33, 0x33, 0x33), dpiScaled(1)));
        const int side = dpiScaled(10);
        const QRect glyph((width() - side) / 2, (height() - side) / 2, side, side);
        switch (m_kind) {
        case Minimise:
            painter.drawLine(glyph.left(), glyph.center().y(), glyph.right(), glyph.center().y());
            break;
        case Maximise:
            if (window()->isMaximized()) {
                const int step = dpiScaled(2);
                painter.drawRect(glyph.adjusted(0, step, -step - 1, -1));
                painter.drawPolyline(QPolygon({ QPoint(glyph.left() + step, glyph.top() + step),
                    QPoint(glyph.left() + step, glyph.top()), QPoint(glyph.right(), glyph.top()),
                    QPoint(glyph.right(), glyph.bottom() - step),
                    QPoint(glyph.right() - step, glyph.bottom() - step) }));
            } else {
                painter.drawRect(glyph.adjusted(0, 0, -1, -1));
            }
            break;
        case Close:
            painter.setRenderHint(QPainter::Antialiasing);
            painter.drawLine(glyph.topLeft(), glyph.bottomRight());
            painter.drawLine(glyph.topRight(), glyph.bottomLeft());
            break;
        }
    }

private:
    Kind m_kind;
};

} // namespace

KWTitleBar::KWTitleBar(QWidget *parent)
    : QWidget(parent)
    , m_navigation(new KWNavigationBar(this))
    , m_product(new QLabel(this))
{
    setFixedHeight(dpiScaled(36));
    m_product->setAttribute(Qt::WA_TransparentForMouseEvents);
    const int side = dpiScaled(20);
    m_product->setPixmap(svgPixmap(themeFile(QStringLiteral("home/product.svg")), side, side));

    auto *minimise = new WindowButton(WindowButton::Minimise, QStringLiteral("最小化"), this);
    auto *maximise = new WindowButton(WindowButton::Maximise, QStringLiteral("最大化"), this);
    auto *close = new WindowButton(WindowButton::Close, QStringLiteral("关闭"), this);
    m_maximise = maximise;
    connect(minimise, &QAbstractButton::clicked, this, [this] { window()->showMinimized(); });
    connect(maximise, &QAbstractButton::clicked, this, &KWTitleBar::toggleMaximised);
    connect(close, &QAbstractButton::clicked, this, [this] { window()->close(); });

    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(dpiScaled(10), 0, 0, 0);
    row->setSpacing(0);
    row->addWidget(m_product);
    row->addSpacing(dpiScaled(10));
    row->addWidget(m_navigation, 1, Qt::AlignBottom);
    row->addSpacing(dpiScaled(24)); // always leaves a place to drag the window by
    row->addWidget(minimise, 0, Qt::AlignTop);
    row->addWidget(maximise, 0, Qt::AlignTop);
    row->addWidget(close, 0, Qt::AlignTop);
}

void KWTitleBar::paintEvent(QPaintEvent *) { QPainter(this).fillRect(rect(), QColor(0xF0, 0xF3, 0xF8)); }

void KWTitleBar::mousePressEvent(QMouseEvent *event)
{
    m_dragging = event->button() == Qt::LeftButton;
    m_pressed = event->globalPos();
}

// The window manager moves the window from the first real movement on, so that its own snapping works.
void KWTitleBar::mouseMoveEvent(QMouseEvent *event)
{
    const int distance = (event->globalPos() - m_pressed).manhattanLength();
    if (!m_dragging || distance < QApplication::startDragDistance() || !window()->windowHandle())
        return;
    if (window()->windowHandle()->startSystemMove()) {
        m_dragging = false;
    } else {
        window()->move(window()->pos() + event->globalPos() - m_pressed);
        m_pressed = event->globalPos();
    }
}

void KWTitleBar::mouseReleaseEvent(QMouseEvent *) { m_dragging = false; }

void KWTitleBar::mouseDoubleClickEvent(QMouseEvent *event)
{
    if (event->button() == Qt::LeftButton)
        toggleMaximised();
}

void KWTitleBar::showEvent(QShowEvent *event)
{
    window()->installEventFilter(this);
    updateWindowState();
    QWidget::showEvent(event);
}

bool KWTitleBar::eventFilter(QObject *watched, QEvent *event)
{
    if (watched == window() && event->type() == QEvent::WindowStateChange)
        updateWindowState();
    return QWidget::eventFilter(watched, event);
}

void KWTitleBar::toggleMaximised()
{
    window()->isMaximized() ? window()->showNormal() : window()->showMaximized();
}

void KWTitleBar::updateWindowState()
{
    m_maximise->setToolTip(window()->isMaximized() ? QStringLiteral("还原") : QStringLiteral("最大化"));
    m_maximise->update();
}
