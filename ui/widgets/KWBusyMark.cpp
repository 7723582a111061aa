/*
 * Paints a veil with a turning ring over its parent and, once holdInput() is called, filters the
 * events of the whole application. refuses() sorts them: some pass, Escape becomes a cancel,
 * typing may be handed to TypedAhead, and the rest is swallowed. The mark only emits
 * cancelBtnClicked(); stopping the work and removing the mark are up to the owner. Destroying it
 * ends the filtering and tells TypedAhead that the work is over.
 */
#include "ui/widgets/KWBusyMark.h"

#include <algorithm>

#include <QLabel>
#include <QPainter>
#include <QPushButton>
#include <QResizeEvent>
#include <QShortcutEvent>

#include "ui/widgets/KWTitleBar.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/TypedAhead.h"

KWBusyMark::KWBusyMark(const QString &text, QWidget *parent)
    : QWidget(parent)
    , m_text(new QLabel(text, this))
    , m_cancel(new QPushButton(QStringLiteral("取消"), this))
{
    setCursor(Qt::WaitCursor);
    // Focus given to the mark lands on the button, so the keyboard can reach it.
    setFocusProxy(m_cancel);
    if (parent)
        parent->installEventFilter(this);
    m_text->setTextFormat(Qt::PlainText);
    m_text->setFont(themeFont(14));
    m_text->setAlignment(Qt::AlignCenter);
    m_text->setStyleSheet(QStringLiteral("color: #333333; background: transparent;"));
    m_cancel->setCursor(Qt::PointingHandCursor);
    m_cancel->setFont(themeFont(14));
    m_cancel->setStyleSheet(
        QStringLiteral("QPushButton { color: #1F5FC4; background: transparent; border: none; min-width: "
                       "0; min-height: 0; } QPushButton:hover, QPushButton:focus { text-decoration: "
                       "underline; }"));
    connect(m_cancel, &QPushButton::clicked, this, &KWBusyMark::cancelBtnClicked);
}

KWBusyMark::~KWBusyMark()
{
    if (m_typed)
        m_typed->workEnded();
}

void KWBusyMark::setText(const QString &text) { m_text->setText(text); }
void KWBusyMark::setCancelVisible(bool visible) { m_cancel->setVisible(visible); }

QRect KWBusyMark::ringRect() const
{
    const int side = dpiScaled(48);
    return QRect((width() - side) / 2, height() / 2 - side - dpiScaled(4), side, side);
}

void KWBusyMark::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    painter.fillRect(rect(), QColor(255, 255, 255, 200));
    painter.setRenderHint(QPainter::Antialiasing);
    const int line = dpiScaled(4);
    // The inset of a whole line width keeps the stroke inside ringRect(), which is the only part
    // that timerEvent() repaints.
    const QRectF ring = QRectF(ringRect()).adjusted(line, line, -line, -line);
    painter.setPen(QPen(QColor(0x56, 0x8F, 0xFF, 50), line));
    painter.drawEllipse(ring);
    painter.setPen(QPen(QColor(0x56, 0x8F, 0xFF), line, Qt::SolidLine, Qt::RoundCap));
    // Qt counts arcs in sixteenths of a degree and counterclockwise, so the minus sign turns the
    // arc clockwise; it spans 100 degrees.
    painter.drawArc(ring, -m_angle * 16, 100 * 16);
}

void KWBusyMark::resizeEvent(QResizeEvent *)
{
    const int top = height() / 2 + dpiScaled(8), line = dpiScaled(24);
    m_text->setGeometry(0, top, width(), line);
    m_cancel->setGeometry((width() - dpiScaled(60)) / 2, top + line + dpiScaled(4), dpiScaled(60), line);
}

void KWBusyMark::showEvent(QShowEvent *)
{
    raise();
    m_timer.start(100, this); // each turn is a picture for a screen that may be far away
}

void KWBusyMark::hideEvent(QHideEvent *) { m_timer.stop(); }

bool KWBusyMark::eventFilter(QObject *watched, QEvent *event)
{
    // Only a mark that had exactly the parent's old size follows: one of 800x600 on a parent that
    // was 800x600 grows with it, one that the owner made smaller keeps its size.
    if (watched == parent() && event->type() == QEvent::Resize
        && size() == static_cast<QResizeEvent *>(event)->oldSize())
        resize(static_cast<QResizeEvent *>(event)->size());
    return (m_holdsInput && refuses(watched, event)) || QWidget::eventFilter(watched, event);
}

void KWBusyMark::holdInput(bool typingWaits, QWidget *before)
{
    m_before = before;
    m_typingWaits = typingWaits;
    if (typingWaits)
        m_typed = TypedAhead::in(parentWidget());
    // Nothing here switches this off again; input is held for as long as the mark exists and its
    // parent is visible.
    m_holdsInput = true;
    qApp->installEventFilter(this);
}

bool KWBusyMark::keep(QObject *watched, QEvent *event)
{
    if (!m_typed)
        m_typed = TypedAhead::of(parentWidget());
    return m_typed->keep(watched, event);
}

// By a dialog in front that this does not cover, or by a list that opens from it.
bool KWBusyMark::isAsked(const QWidget *widget) const
{
    const QWidget *dialog = QApplication::activeModalWidget();
    if (!dialog || dialog == m_before || dialog == window())
        return false;
    // Climbs through the parents, so a list that belongs to the dialog counts as part of it.
    // Running out of parents leaves null, which means no.
    while (widget && widget != dialog)
        widget = widget->parentWidget();
    return widget;
}

// Who only has to wait for one document goes on in another, or closes the window.
bool KWBusyMark::leadsAway(const QWidget *widget, bool closes) const
{
    // A mark that covers a whole window leaves nowhere to go, even after letLeave().
    if (!m_mayLeave || parentWidget()->isWindow())
        return false;
    // The window itself lets only its closing through; other events must come from within a title
    // bar.
    if (widget == window())
        return closes;
    while (widget && !qobject_cast<const KWTitleBar *>(widget))
        widget = widget->parentWidget();
    return widget;
}

bool KWBusyMark::leadsToAnotherTab(const QVector<QKeySequence> &keys) const
{
    return m_mayLeave && std::any_of(keys.begin(), keys.end(), [](const QKeySequence &each) {
        return each == QKeySequence(QStringLiteral("Ctrl+Tab"))
            || each == QKeySequence(QStringLiteral("Ctrl+Shift+Tab"));
    });
}

bool KWBusyMark::refuses(QObject *watched, QEvent *event)
{
    if (!parentWidget() || !parentWidget()->isVisible()) // another tab is in front
        return false;
    switch (event->type()) {
    case QEvent::ShortcutOverride:
        if (keepsEscape(event))
            return true;
        // Left alone, this event lets Qt look for a shortcut, and a match comes back as Shortcut,
        // which is judged below. When typing waits it goes on to be accepted instead.
        if (!m_typingWaits || leadsToAnotherTab(keysOf(static_cast<QKeyEvent *>(event))))
            return false;
        break; // shortcuts wait with what he has typed before them
    case QEvent::Shortcut:
        if (leadsToAnotherTab({ static_cast<QShortcutEvent *>(event)->key() }))
            return false;
        break;
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonRelease:
    case QEvent::MouseButtonDblClick:
    case QEvent::MouseMove:
    case QEvent::Wheel:
    case QEvent::KeyPress:
    case QEvent::KeyRelease:
    case QEvent::InputMethod:
    case QEvent::ContextMenu:
    case QEvent::DragEnter:
    case QEvent::Close:
        break;
    default:
        return false;
    }
    // Null when the receiver is no widget; such events fall through to the end and are refused as
    // well.
    const auto *widget = qobject_cast<QWidget *>(watched);
    const bool onlyPassesOn = watched->isWindowType(); // to the widget in the window
    if (onlyPassesOn || isAsked(widget) || leadsAway(widget, event->type() == QEvent::Close))
        return false;
    if (event->type() == QEvent::ShortcutOverride) {
        event->accept(); // it comes again as a key
        return true;
    }
    // Comes before the test for the mark's own widgets, so that Escape also cancels while the
    // button has the focus.
    if (event->type() == QEvent::KeyPress && static_cast<QKeyEvent *>(event)->key() == Qt::Key_Escape) {
        emit cancelBtnClicked();
        return true;
    }
    // The Cancel button must still hear the mouse and the keys.
    if (widget == this || (widget && isAncestorOf(widget)))
        return false;
    if (m_typingWaits && keep(watched, event))
        return true;
    // Stays set once a release has been swallowed, so the owner can learn that a drag begun
    // earlier never saw its end.
    m_missedRelease |= event->type() == QEvent::MouseButtonRelease;
    event->ignore();
    return true;
}

void KWBusyMark::timerEvent(QTimerEvent *)
{
    // 30 degrees every 100 ms make a full turn in 1.2 seconds.
    m_angle = (m_angle + 30) % 360;
    update(ringRect());
}
