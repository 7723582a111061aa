/*
 * Builds a popup frame with a column of entries at the left and a stack of panes at the right, and
 * steers both by mouse and keyboard. An entry of the left column is tied to the pane it turns up;
 * m_paneOf remembers the pairs for the keyboard. The pane m_start shows first and may hold the
 * recent files, which popupBelow reads anew before the menu is shown. Choosing an entry or a file
 * hides the menu, and a file then leaves as a signal with its path.
 */
#include "ui/ribbon/KWRibbonMenu.h"

#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QListWidget>
#include <QScreen>
#include <QStackedWidget>
#include <QTimer>

#include "base/IKWGlobalManager.h"
#include "base/IKWRecentFileManager.h"
#include "ui/ribbon/KWMenuItem.h"
#include "ui/widgets/KWTools.h"

// The layout m_items and the widget m_start begin without a parent and get one when they are added
// below. The stack stays hidden until addPopup or addRecentFiles gives it something to show.
KWRibbonMenu::KWRibbonMenu(QWidget *parent)
    : QFrame(parent, Qt::Popup)
    , m_items(new QVBoxLayout)
    , m_panes(new QStackedWidget(this))
    , m_start(new QWidget)
{
    setObjectName(QStringLiteral("applicationMenu"));
    loadStyleSheet(this, QStringLiteral("ribbon/menu.qss"));
    addStyleSheet(this, QStringLiteral("qss/qscrollbar_common.qss"));
    auto *row = new QHBoxLayout(this);
    const int padding = dpiScaled(4);
    row->setContentsMargins(padding, padding, padding, padding);
    row->setSpacing(padding);
    auto *left = new QVBoxLayout;
    m_items->setSpacing(0);
    left->addLayout(m_items);
    left->addStretch();
    row->addLayout(left);
    m_panes->setObjectName(QStringLiteral("menuPanes"));
    m_panes->addWidget(m_start);
    m_panes->hide();
    row->addWidget(m_panes);
}

// A pane given here needs a layout already, as the one from addPopup has.
void KWRibbonMenu::addItem(KWMenuItem *item, QWidget *pane)
{
    (pane ? pane->layout() : m_items)->addWidget(item);
    // A plain entry turns the first pane up again, so that the entries of a popup do not stay
    // beside it.
    if (!pane)
        showPaneOf(item, m_start);
    // Qt calls slots in the order of their connection. Whoever wants the menu gone before acting
    // on a click has to connect after this call.
    connect(item, &KWMenuItem::clicked, this, &QWidget::hide); // before anybody acts on the click
}

// The item is not connected to hide() as in addItem, so a click on it turns its pane up and leaves
// the menu open.
QWidget *KWRibbonMenu::addPopup(KWMenuItem *item)
{
    auto *pane = new QWidget;
    pane->setObjectName(QStringLiteral("menuPane"));
    auto *column = new QVBoxLayout(pane);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->setAlignment(Qt::AlignTop);
    m_panes->addWidget(pane);
    m_panes->show();
    m_items->addWidget(item);
    item->setOpensPane(true);
    showPaneOf(item, pane);
    return pane;
}

// A moment late, so that the mouse may cross other entries on its way into a pane.
void KWRibbonMenu::showPaneOf(KWMenuItem *item, QWidget *pane)
{
    m_paneOf.insert(item, pane);
    connect(item, &KWMenuItem::entered, this, [=] {
        // After 150 ms the pane turns up if the entry still has the mouse or the focus. The entry
        // is the timer's context, so the pending call lapses if the entry is deleted.
        QTimer::singleShot(150, item, [=] {
            if (item->underMouse() || item->hasFocus())
                m_panes->setCurrentWidget(pane);
        });
    });
    connect(item, &KWMenuItem::clicked, this, [=] { m_panes->setCurrentWidget(pane); });
}

// To be called once, since m_start can take one layout. The rows come later, from fillRecentFiles.
QWidget *KWRibbonMenu::addRecentFiles(const QString &id, const QString &text)
{
    auto *column = new QVBoxLayout(m_start);
    column->setContentsMargins(0, 0, 0, 0);
    auto *caption = new QLabel(text, m_start);
    caption->setObjectName(QStringLiteral("recentCaption"));
    column->addWidget(caption);
    m_recent = new QListWidget(m_start);
    m_recent->setObjectName(id);
    m_recent->setMinimumWidth(dpiScaled(300));
    m_recent->setTextElideMode(Qt::ElideMiddle);
    m_recent->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_recent->setMouseTracking(true);
    m_recent->installEventFilter(this);
    const auto open = [this](QListWidgetItem *item) {
        if (!isVisible()) // some desktops report a click as both
            return;
        // Hiding comes before the signal, so a second report of the same click ends at the check
        // above and the file is opened once.
        hide();
        emit recentFileClicked(m_recent, item->data(Qt::UserRole).toString());
    };
    connect(m_recent, &QListWidget::itemClicked, this, open);
    connect(m_recent, &QListWidget::itemActivated, this, open); // Enter
    column->addWidget(m_recent);
    m_panes->show();
    return m_recent;
}

void KWRibbonMenu::fillRecentFiles()
{
    if (!m_recent)
        return;
    m_recent->clear();
    IKWRecentFileManager *manager = kwGlobal() ? kwGlobal()->recentFileManager() : nullptr;
    const QList<stRecentFile> files = manager ? manager->recentFiles() : QList<stRecentFile>();
    const QStringList names = recentNames(files);
    for (int i = 0; i < files.size(); ++i) {
        const stRecentFile &file = files[i];
        auto *item = new QListWidgetItem(names[i], m_recent);
        item->setIcon(QIcon(suffixPicture(file.suffix)));
        item->setToolTip(file.path);
        // The row shows a shortened name, so the full path travels with it for the signal.
        item->setData(Qt::UserRole, file.path);
    }
}

void KWRibbonMenu::popupBelow(QWidget *button)
{
    // The list is filled before sizeHint() is asked, and the size is set before the position,
    // which depends on it.
    fillRecentFiles();
    m_panes->setCurrentWidget(m_start);
    const QRect room = button->screen()->availableGeometry();
    resize(sizeHint().boundedTo(room.size())); // on a low screen the entries stand closer
    const QPoint corner = button->mapToGlobal(QPoint(0, button->height() + dpiScaled(2)));
    // Keeps the menu on the screen: with room from 0 to 1919 and a width of 500, a button at 1700
    // gives x = 1419. A menu as wide as the room would give an upper bound of -1; qMax lifts it to
    // the lower bound, as qBound needs.
    move(qBound(room.left(), corner.x(), qMax(room.left(), room.right() - width())),
        qBound(room.top(), corner.y(), qMax(room.top(), room.bottom() - height())));
    forgetPointer(button);
    show();
    setFocus();
}

// The list would keep the key that leads back to the entries.
bool KWRibbonMenu::eventFilter(QObject *watched, QEvent *event)
{
    const bool back = event->type() == QEvent::KeyPress
        && static_cast<QKeyEvent *>(event)->key() == Qt::Key_Left;
    if (back)
        keyPressEvent(static_cast<QKeyEvent *>(event));
    return back || QFrame::eventFilter(watched, event);
}

// Up and Down walk the column that has the focus. Right enters the pane of the focused entry and
// Left returns to that entry; other keys are tried as letters of captions.
void KWRibbonMenu::keyPressEvent(QKeyEvent *event)
{
    QWidget *focus = focusWidget();
    const bool inPane = m_panes->isAncestorOf(focus);
    if (event->key() == Qt::Key_Down || event->key() == Qt::Key_Up) {
        step(inPane ? m_panes->currentWidget() : this, event->key() == Qt::Key_Down ? 1 : -1);
    } else if (event->key() == Qt::Key_Right && !inPane) {
        // With no entry chosen yet the focus is on the menu itself, which has no pane in the map,
        // so Right leads to m_start.
        m_entry = focus;
        m_panes->setCurrentWidget(m_paneOf.value(focus, m_start));
        if (m_recent && m_panes->currentWidget() == m_start) {
            m_recent->setFocus();
            m_recent->setCurrentRow(qMax(0, m_recent->currentRow()));
        } else {
            // The focus is still outside the pane, so this step lands on its first entry.
            step(m_panes->currentWidget(), 1);
        }
    } else if (event->key() == Qt::Key_Left && inPane && m_entry) {
        m_entry->setFocus();
    } else if (KWMenuItem *item = itemOfLetter(event->text())) {
        item->click();
    } else {
        QFrame::keyPressEvent(event); // Escape closes a popup
    }
}

// To the next entry of the column that can be chosen, and round.
void KWRibbonMenu::step(QWidget *column, int by)
{
    // Direct children keep the columns apart: asked of the menu, this leaves out the entries
    // inside the panes.
    QList<KWMenuItem *> entries = column->findChildren<KWMenuItem *>(QString(), Qt::FindDirectChildrenOnly);
    for (int i = entries.size() - 1; i >= 0; --i) {
        if (!entries[i]->isEnabled() || entries[i]->isHidden())
            entries.removeAt(i);
    }
    if (entries.isEmpty())
        return;
    const int now = entries.indexOf(qobject_cast<KWMenuItem *>(focusWidget()));
    const int next = now < 0 ? (by > 0 ? 0 : entries.size() - 1) : now + by;
    // Adding the size keeps the remainder from going negative. Of three entries, Down on the last
    // gives (3 + 3) % 3 = 0 and Up on the first gives (-1 + 3) % 3 = 2.
    entries[(next + entries.size()) % entries.size()]->setFocus();
}

// Captions name their letter: "打开(O)".
KWMenuItem *KWRibbonMenu::itemOfLetter(const QString &letter) const
{
    const QString mark = QLatin1Char('(') + letter.toUpper() + QLatin1Char(')');
    for (KWMenuItem *item : findChildren<KWMenuItem *>()) {
        // Keys without a text, such as Shift, fail the size check. Entries of a pane that is not
        // turned up are invisible and are passed over.
        if (letter.size() == 1 && item->isVisible() && item->text().endsWith(mark))
            return item;
    }
    return nullptr;
}
