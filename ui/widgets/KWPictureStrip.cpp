#include "ui/widgets/KWPictureStrip.h"

#include <QHBoxLayout>
#include <QKeyEvent>
#include <QListWidget>
#include <QPainter>
#include <QScrollBar>
#include <QToolButton>

#include "ui/widgets/KWTools.h"

// In the middle of the room.
static QPixmap fitted(const QImage &picture, const QSizeF &size, const QSize &room, qreal density)
{
    const bool fits = size.width() <= room.width() && size.height() <= room.height();
    QRectF place(QPointF(), fits ? size : size.scaled(room, Qt::KeepAspectRatio));
    place.moveCenter(QRectF(QPointF(), room).center());
    const QRect pixels(QRectF(place.topLeft() * density, place.size() * density).toRect());
    QPixmap result(room * density);
    result.fill(Qt::transparent);
    if (!picture.isNull() && !pixels.isEmpty())
        QPainter(&result).drawImage(
            pixels.topLeft(), picture.scaled(pixels.size(), Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
    result.setDevicePixelRatio(density);
    return result;
}

KWPictureStrip::KWPictureStrip(const QSize &room, int cellsShown, int factLines)
    : m_room(dpiScaled(room.width()), dpiScaled(room.height()))
    , m_factLines(factLines)
    , m_list(new QListWidget)
    , m_left(new QToolButton)
    , m_right(new QToolButton)
{
    m_list->setViewMode(QListView::IconMode);
    m_list->setFlow(QListView::LeftToRight);
    m_list->setWrapping(false);
    m_list->setMovement(QListView::Static);
    m_list->setHorizontalScrollMode(QAbstractItemView::ScrollPerPixel);
    m_list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_list->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_list->setIconSize(m_room);
    m_list->setFixedSize(cellsShown * cell().width() + 2, cell().height() + 2);
    m_list->setStyleSheet(QStringLiteral(
        "QListWidget{border:none;background:transparent;activate-on-singleclick:0;}"
        "QListWidget::item{border:1px solid #E6E8EC;border-radius:3px;margin:4px;padding:6px 0;"
        "color:#40454F;background:#FFFFFF;}"
        "QListWidget::item:hover{border-color:#9DBEF6;}"
        "QListWidget::item:selected{border:2px solid #3B86F5;color:#1F5FC4;background:#F6FAFF;}"
        "QListWidget::item:selected:focus{background:#DCE9FD;}"));
    connect(m_list, &QListWidget::itemSelectionChanged, this, &KWPictureStrip::currentChanged);
    connect(m_list, &QListWidget::itemActivated, this, &KWPictureStrip::confirmed);
    connect(m_list->horizontalScrollBar(), &QScrollBar::valueChanged, this, &KWPictureStrip::updateArrows);
    connect(m_list->horizontalScrollBar(), &QScrollBar::rangeChanged, this, &KWPictureStrip::updateArrows);

    m_list->installEventFilter(this);
    const auto arrow = [this](QToolButton *button, const char *picture, const char *tip, int cells) {
        button->setIcon(QIcon(themeFile(QString::fromLatin1(picture))));
        button->setToolTip(QString::fromUtf8(tip));
        button->setAutoRaise(true);
        button->setFocusPolicy(Qt::NoFocus);
        connect(button, &QToolButton::clicked, this, [this, cells] { scroll(cells); });
    };
    arrow(m_left, "SignDialog/downarrow1.svg", "向前翻", -1);
    arrow(m_right, "SignDialog/downarrow3.svg", "向后翻", 1);
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    row->addStretch(1);
    row->addWidget(m_left);
    row->addWidget(m_list);
    row->addWidget(m_right);
    row->addStretch(1);
}

// What is typed there is no search for a name: it goes on to whoever holds the strip.
bool KWPictureStrip::eventFilter(QObject *watched, QEvent *event)
{
    if (event->type() != QEvent::KeyPress || !isTyped(static_cast<QKeyEvent *>(event)))
        return QWidget::eventFilter(watched, event);
    event->ignore();
    return true;
}

QSize KWPictureStrip::cell() const
{
    return m_room + QSize(dpiScaled(24), dpiScaled(44) + m_factLines * fontMetrics().lineSpacing());
}

void KWPictureStrip::clear()
{
    m_list->clear();
    updateArrows();
}

void KWPictureStrip::add(
    const QImage &picture, const QSizeF &millimetres, const QString &name, const QStringList &facts)
{
    QStringList lines = QStringList(name) + facts;
    auto *item = new QListWidgetItem(m_list);
    item->setToolTip(lines.join(QLatin1Char('\n')));
    for (QString &line : lines)
        line = fontMetrics().elidedText(line, Qt::ElideRight, cell().width() - dpiScaled(24));
    while (lines.size() <= m_factLines) // names stand side by side
        lines.append(QString());
    item->setText(lines.join(QLatin1Char('\n')));
    item->setTextAlignment(Qt::AlignHCenter | Qt::AlignBottom);
    item->setSizeHint(cell());
    const QPixmap pixmap = fitted(picture, millimetres * screenDpi() / 25.4, m_room, devicePixelRatioF());
    QIcon icon(pixmap);
    icon.addPixmap(pixmap, QIcon::Selected); // not tinted
    item->setIcon(icon);
    updateArrows();
}

int KWPictureStrip::count() const { return m_list->count(); }

// A list that gets the focus has a current row at once, which nobody has chosen.
int KWPictureStrip::current() const
{
    return m_list->selectedItems().isEmpty() ? -1 : m_list->row(m_list->selectedItems().first());
}

void KWPictureStrip::setCurrent(int index)
{
    m_list->setCurrentRow(index < count() ? index : -1);
    if (m_list->currentItem())
        m_list->scrollToItem(m_list->currentItem());
}

void KWPictureStrip::scroll(int cells)
{
    QScrollBar *bar = m_list->horizontalScrollBar();
    bar->setValue(bar->value() + cells * cell().width());
}

void KWPictureStrip::updateArrows()
{
    const QScrollBar *bar = m_list->horizontalScrollBar();
    const bool scrolls = count() * cell().width() > m_list->width();
    m_left->setVisible(scrolls);
    m_right->setVisible(scrolls);
    m_left->setEnabled(bar->value() > 0);
    m_right->setEnabled(bar->value() < bar->maximum());
}
