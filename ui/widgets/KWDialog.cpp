/*
 * Gives dialogs a frame of their own: the window has no system border, so this paints shadow,
 * title and close cross, and handles dragging and closing by mouse. Content comes through
 * setContentWidget(), which also connects slots by name. Before a dialog is seen, showEvent() fits
 * it to the screen, wrapping content that is too large in a scroll area, and then centres it.
 * exec() and setVisible() first ask whether anybody is there to answer, and reject the dialog if
 * not.
 */
#include "ui/widgets/KWDialog.h"

#include <QApplication>
#include <QLineEdit>
#include <QMetaMethod>
#include <QMouseEvent>
#include <QPainter>
#include <QPointer>
#include <QPushButton>
#include <QScreen>
#include <QScrollBar>
#include <QSet>
#include <QShowEvent>
#include <QStackedWidget>
#include <QTableView>
#include <QTimer>
#include <QVBoxLayout>
#include <QX11Info>
#include <QGuiApplication>
#include <qdrawutil.h>
#include <utility>

#include "ui/widgets/Attendance.h"
#include "ui/widgets/KWScrollCentralArea.h"
#include "ui/widgets/KWTools.h"

namespace {

// Before scaling; it is also the border in pixels of the shadow picture, where it must stay
// unscaled.
const int shadowWidth = 8;

// Connects receiver's on_<object>_<signal> slots to the objects below root. Of a slot that a subclass
// declares again only the subclass's one is connected, and calling this twice connects nothing twice.
void connectByName(QObject *receiver, QWidget *root)
{
    QSet<QByteArray> done;
    const QMetaObject *meta = receiver->metaObject();
    // Qt numbers inherited methods first, so going backwards meets a subclass's slot before the
    // one that it replaces, and `done` then skips the latter.
    for (int i = meta->methodCount() - 1; i >= 0; --i) {
        const QMetaMethod slot = meta->method(i);
        const QByteArray signature = slot.methodSignature();
        if (slot.methodType() != QMetaMethod::Slot || !signature.startsWith("on_")
            || done.contains(signature))
            continue;
        done.insert(signature);
        // For on_dlgOK_clicked() the last underscore before the bracket is at 8: the object is the
        // five letters from 3, dlgOK, and the signal is clicked(). Object names may therefore
        // contain underscores, signal names may not.
        const int cut = signature.left(signature.indexOf('(')).lastIndexOf('_');
        const QString object = QString::fromLatin1(signature.mid(3, cut - 3));
        // There is no object name in between, as in on_clicked(), where the cut is at 2.
        if (cut <= 3)
            continue;
        const QList<QObject *> senders = root->findChildren<QObject *>(object);
        for (QObject *sender : senders) {
            // The parameters must match as well; a slot whose signal the object lacks is passed
            // over silently.
            const int signal = sender->metaObject()->indexOfSignal(signature.mid(cut + 1).constData());
            if (signal >= 0)
                QMetaObject::connect(sender, signal, receiver, i, Qt::AutoConnection | Qt::UniqueConnection);
        }
    }
}

// The innermost layout that holds the widget.
QLayout *rowOf(const QWidget *widget, QLayout *layout)
{
    // Items that are widgets or spacers have no layout, and the null passed down for them ends the
    // search there.
    for (int i = 0; layout && i < layout->count(); ++i) {
        if (layout->itemAt(i)->widget() == widget)
            return layout;
        if (QLayout *found = rowOf(widget, layout->itemAt(i)->layout()))
            return found;
    }
    return nullptr;
}

// The next page brings its own buttons.
bool isOnPage(const QWidget *widget, const QWidget *content)
{
    // The widget must lie somewhere below `content`, or the climb would run past the topmost
    // parent.
    while (widget != content && !qobject_cast<const QStackedWidget *>(widget))
        widget = widget->parentWidget();
    return qobject_cast<const QStackedWidget *>(widget);
}

bool desktopIsTranslucent()
{
    // Other platforms are taken to blend windows; under X11 that needs a compositing manager.
    // Without one the transparent edge could not be shown.
    return QGuiApplication::platformName() != QLatin1String("xcb") || QX11Info::isCompositingManagerRunning();
}

} // namespace

OutlivesParent::OutlivesParent(QDialog *dialog)
{
    // The signal comes before the parent deletes its children. Detached in time, a dialog that
    // lives on the stack is not deleted as a child, and reject() ends the loop in exec().
    if (dialog->parentWidget())
        m_parentGoes = QObject::connect(dialog->parentWidget(), &QObject::destroyed, dialog, [dialog] {
            dialog->setParent(nullptr, dialog->windowFlags());
            dialog->reject();
        });
}

// Whether the dialog stays on top depends on the parent that the caller passed, not on the one
// that dialogParent() returns.
KWDialog::KWDialog(QWidget *parent, Qt::WindowFlags flags)
    : QDialog(dialogParent(parent),
        flags | Qt::Dialog | Qt::FramelessWindowHint
            | (parent ? Qt::WindowFlags() : Qt::WindowFlags(Qt::WindowStaysOnTopHint)))
    , m_shadow(themeFile(QStringLiteral("client-shadow.png")))
    , m_translucent(desktopIsTranslucent())
{
    setAttribute(Qt::WA_TranslucentBackground);
    setWindowTitle(QStringLiteral("Dialog"));
    setMouseTracking(true);
    auto *box = new QVBoxLayout(this);
    box->setSpacing(dpiScaled(5));
    updateMargins();
    loadStyleSheet(this, QStringLiteral("dialog/dialog.qss"));
    onScreenResized(this, [this](const QRect &room) {
        // Fitting comes first because it can change the size, and geometry() must be read after
        // that.
        fitInto(room.size());
        setGeometry(keptWithin(geometry(), room));
    });
}

int KWDialog::exec()
{
    if (goesUnheard(parentWidget(), question())) {
        // The dialog never appears and no event loop starts; the caller gets the same answer as
        // from Cancel.
        QDialog::reject();
        return Rejected;
    }
    const OutlivesParent outlives(this);
    return QDialog::exec();
}

// Who shows a dialog without waiting hears of its end by finished().
void KWDialog::setVisible(bool visible)
{
    setProperty("asksNothing", question().isNull()); // who dismisses questions leaves it open
    const bool unseen = visible && isUnattended(parentWidget());
    if (unseen && !question().isNull()) {
        goesUnheard(parentWidget(), question());
        // Queued, so that finished() comes after show() has returned and a caller who connects
        // only then still hears it.
        QMetaObject::invokeMethod(this, &QDialog::reject, Qt::QueuedConnection);
        return;
    }
    // A dialog that asks nothing goes through showing as usual, only without a window on the
    // screen.
    if (unseen)
        setAttribute(Qt::WA_DontShowOnScreen);
    QDialog::setVisible(visible);
}

QWidget *KWDialog::setContentWidget(QWidget *widget)
{
    QWidget *old = m_content;
    if (old == widget)
        return nullptr;
    if (old) {
        // Once the content scrolls, the wrapper is what stands in the layout, not the content.
        layout()->removeWidget(m_scrolled ? m_scrolled : old);
        // Out of the scroll area before the wrapper is deleted, which would otherwise take the old
        // content with it. The pointer returned is therefore valid only until deleteLater() takes
        // effect; callers must not keep it.
        old->setParent(nullptr);
        old->deleteLater();
        delete std::exchange(m_scrolled, nullptr);
    }
    m_content = widget;
    if (widget) {
        layout()->addWidget(widget);
        connectByName(this, widget);
        // Qt forgets a default button that was chosen outside a dialog as soon as it has had the focus.
        for (QPushButton *button : widget->findChildren<QPushButton *>()) {
            if (button->isDefault()) {
                button->setDefault(false);
                button->setDefault(true);
            }
        }
    }
    return old;
}

void KWDialog::setTitleFontSize(int pixels)
{
    if (pixels <= 0)
        return;
    m_titleSize = pixels;
    updateMargins();
    update();
}

void KWDialog::setTitleFontWeight(int weight)
{
    m_titleWeight = weight;
    update();
}

QRect KWDialog::innerRect() const
{
    const int inset = dpiScaled(shadowWidth);
    return rect().adjusted(inset, inset, -inset, -inset);
}

QRect KWDialog::closeRect() const
{
    const int side = dpiScaled(26);
    // QRect's right() is the last column inside, hence the 1: with inner columns 8 to 391 and a
    // side of 26 the square covers 366 to 391.
    return QRect(innerRect().right() + 1 - side, innerRect().top(), side, side);
}

int KWDialog::titleBandHeight() const { return dpiScaled(m_titleSize + 24); }

void KWDialog::updateMargins()
{
    const int side = dpiScaled(10);
    // The top leaves room for shadow and title; at scale 1 and a title of 16 it is 8 + 7 + 40 =
    // 55. mousePressEvent() takes the same height as the area to drag by, so the two stay in step.
    layout()->setContentsMargins(side, dpiScaled(shadowWidth + 7) + titleBandHeight(), side, side);
}

void KWDialog::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    const int border = dpiScaled(shadowWidth);
    if (!m_translucent)
        painter.fillRect(rect(), QColor(0xB4, 0xBB, 0xC7)); // a line of it remains around the sheet
    else if (!m_shadow.isNull())
        qDrawBorderPixmap(&painter, rect(), QMargins(border, border, border, border), m_shadow,
            m_shadow.rect(), QMargins(shadowWidth, shadowWidth, shadowWidth, shadowWidth));

    const QRect inner = innerRect();
    painter.fillRect(inner, Qt::white);
    const QRect band(inner.left(), inner.top(), inner.width(), titleBandHeight());
    QLinearGradient gradient(band.topLeft(), band.bottomLeft());
    gradient.setColorAt(0, QColor(0xFA, 0xFA, 0xFA));
    gradient.setColorAt(1, QColor(0xFC, 0xFC, 0xFC));
    painter.fillRect(band, gradient);

    painter.setFont(themeFont(m_titleSize, m_titleWeight));
    painter.setPen(QColor(0x40, 0x45, 0x4F));
    const QRect title = band.adjusted(dpiScaled(15), dpiScaled(6), -dpiScaled(32), 0);
    painter.drawText(title, Qt::AlignLeft | Qt::AlignTop | Qt::TextSingleLine,
        painter.fontMetrics().elidedText(windowTitle(), Qt::ElideRight, title.width()));

    const QRect close = closeRect();
    if (m_closeHovered)
        painter.fillRect(close, QColor(255, 0, 0, 128));
    const int glyph = dpiScaled(10);
    QRectF cross(0, 0, glyph, glyph);
    cross.moveCenter(QRectF(close).center());
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(m_closeHovered ? Qt::white : QColor(0x40, 0x45, 0x4F), dpiScaled(10) / 8.0));
    painter.drawLine(cross.topLeft(), cross.bottomRight());
    painter.drawLine(cross.topRight(), cross.bottomLeft());
}

void KWDialog::mousePressEvent(QMouseEvent *event)
{
    if (event->button() != Qt::LeftButton)
        return;
    // A press on the cross only arms it; the release decides, and moving off it first keeps the
    // dialog open.
    m_closePressed = closeRect().contains(event->pos());
    m_dragging = !m_closePressed && event->pos().y() < layout()->contentsMargins().top();
    // Keeps the grabbed point under the pointer: grabbed at 500,300 with the corner at 400,280 the
    // offset is 100,20, and a pointer at 520,310 moves the corner to 420,290.
    m_dragOffset = event->globalPos() - frameGeometry().topLeft();
}

void KWDialog::mouseMoveEvent(QMouseEvent *event)
{
    hoverClose(closeRect().contains(event->pos()));
    if (m_dragging && (event->buttons() & Qt::LeftButton)) {
        move(event->globalPos() - m_dragOffset);
        // From now on the place is the user's, and showing the dialog again does not centre it.
        m_centred = false;
    }
}

void KWDialog::mouseReleaseEvent(QMouseEvent *event)
{
    const bool close = m_closePressed && event->button() == Qt::LeftButton
        && closeRect().contains(event->pos());
    m_dragging = m_closePressed = false;
    if (close)
        reject();
}

void KWDialog::leaveEvent(QEvent *) { hoverClose(false); }

void KWDialog::changeEvent(QEvent *event)
{
    if (event->type() == QEvent::WindowTitleChange)
        update();
    QDialog::changeEvent(event);
}

void KWDialog::fitInto(const QSize &room)
{
    // The layout may need more than the present size, so the larger of both is what has to fit.
    // Content that already scrolls is not wrapped again.
    const QSize whole = size().expandedTo(minimumSizeHint());
    if (!m_content || m_scrolled || whole.boundedTo(room) == whole)
        return;
    QWidget *ok = m_content->findChild<QWidget *>(QStringLiteral("dlgOK"));
    QLayout *buttons = ok ? rowOf(ok, ok->parentWidget()->layout()) : nullptr;
    // The buttons stay below the scrolling part only if they form a horizontal row of their own.
    // If that row is the whole content, or belongs to one page of several, it scrolls along.
    if (buttons == m_content->layout() || !qobject_cast<QHBoxLayout *>(buttons) || isOnPage(ok, m_content))
        buttons = nullptr;

    // Moving the content to another parent takes the focus away; it is given back at the end.
    const QPointer<QWidget> focused = focusWidget();
    m_scrolled = new QWidget;
    auto *column = new QVBoxLayout(m_scrolled);
    column->setContentsMargins(0, 0, 0, 0);
    auto *area = new KWScrollCentralArea;
    area->setStyleSheet(area->styleSheet().replace(QStringLiteral("#F5F5F5"), QStringLiteral("white")));
    area->setHorizontalScrollBarPolicy(Qt::ScrollBarAsNeeded);
    layout()->removeWidget(m_content);
    column->addWidget(area, 1);
    if (buttons) {
        static_cast<QLayout *>(buttons->parent())->removeItem(buttons);
        // A layout that still has a parent is not accepted by addLayout().
        buttons->setParent(nullptr);
        column->addLayout(buttons);
        const int side = dpiScaled(24);
        buttons->setContentsMargins(side, dpiScaled(5), side, dpiScaled(10));
    }
    area->setWidget(m_content);
    layout()->addWidget(m_scrolled);
    m_content->show();
    m_scrolled->show(); // before the dialog is seen
    const QMargins frame = layout()->contentsMargins();
    // Wide enough to need no horizontal bar, if the screen allows: content of 700 and a bar of 15
    // ask for 715, but with 620 left between the margins it is 620 and the content scrolls
    // sideways.
    area->setMinimumWidth(
        qMin(m_content->minimumSizeHint().width() + area->verticalScrollBar()->sizeHint().width(),
            room.width() - frame.left() - frame.right()));
    // Limits set for the unscrolled content would keep resize() from going below them.
    setMinimumSize(0, 0);
    setMaximumSize(QWIDGETSIZE_MAX, QWIDGETSIZE_MAX);
    layout()->activate();
    // A horizontal bar takes height from the content, so that is added: 900x500 in a room of
    // 800x600 with a bar of 15 becomes 800x515.
    const QSize bars(0, whole.width() > room.width() ? area->horizontalScrollBar()->sizeHint().height() : 0);
    resize((whole + bars).boundedTo(room));
    if (focused)
        focused->setFocus();
}

// In the middle of its window, unless the caller or the user put it elsewhere.
// Qt keeps the mouse from the window below any modal dialog, but a click there can take the keys along:
// Delete and Ctrl+W would reach a document that nobody expects to change.
bool KWDialog::eventFilter(QObject *watched, QEvent *event)
{
    // With a further modal dialog in front, the active one is not this, and this must not push
    // itself before it.
    if (event->type() == QEvent::WindowActivate && watched != this && windowModality() == Qt::WindowModal
        && QApplication::activeModalWidget() == this)
        activateWindow();
    return QDialog::eventFilter(watched, event);
}

void KWDialog::showEvent(QShowEvent *event)
{
    // Done at each showing; Qt keeps a filter only once per object, so repeating it does no harm.
    if (parentWidget())
        parentWidget()->window()->installEventFilter(this);
    // Spontaneous events come from the window system, such as after minimizing, and must not move
    // the dialog. Centring calls move(), which sets WA_Moved as a caller would; m_centred tells
    // the two apart.
    if (!event->spontaneous() && (m_centred || !testAttribute(Qt::WA_Moved))) {
        const QWidget *over = parentWidget() ? parentWidget()->window() : nullptr;
        const QScreen *screen = over ? over->screen() : QGuiApplication::primaryScreen();
        const QRect room = screen->availableGeometry();
        // Before rect() is read: the centre has to be worked out with the final size.
        fitInto(room.size());
        QRect place = rect();
        // Inside another program's window the place of `over` says nothing about the screen.
        place.moveCenter(over ? over->mapToGlobal(over->rect().center()) : room.center());
        move(keptWithin(place, room).topLeft());
        m_centred = true;
    }
    if (!event->spontaneous()) {
        const int appearsWithinMs = 1000;
        // The place that moveEvent() compares with and returns to while m_appearing is set.
        m_place = pos();
        m_appearing = true;
        QTimer::singleShot(appearsWithinMs, this, [this] { m_appearing = false; });
    }
    for (QTableView *table : findChildren<QTableView *>()) // else Tab never leaves it
        table->setTabKeyNavigation(false);
    // With a style sheet Qt writes hints as dark as text that was typed.
    for (QLineEdit *edit : findChildren<QLineEdit *>()) {
        QPalette palette = edit->palette();
        palette.setColor(QPalette::PlaceholderText, QColor(0x75, 0x75, 0x75));
        edit->setPalette(palette);
    }
    QDialog::showEvent(event);
}

// A window manager may show a window in the corner, put it where it wants to be, and tell only of the corner.
// Lists would open there, and the dialog jump there when it is moved.
void KWDialog::moveEvent(QMoveEvent *event)
{
    if (!event->spontaneous())
        m_place = pos();
    else if (std::exchange(m_appearing, false) && pos() != m_place)
        QTimer::singleShot(0, this, [this, place = m_place] { move(place); });
    QDialog::moveEvent(event);
}

void KWDialog::resizeEvent(QResizeEvent *event)
{
    if (!m_translucent)
        setMask(innerRect().adjusted(-1, -1, 1, 1));
    QDialog::resizeEvent(event);
}

void KWDialog::hoverClose(bool hovered)
{
    // Called for every mouse move, so it repaints only when the state changes, and then just the
    // cross.
    if (m_closeHovered == hovered)
        return;
    m_closeHovered = hovered;
    update(closeRect());
}
