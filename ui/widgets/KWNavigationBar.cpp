/*
 * Keeps a row of tabs for widgets, and tells listeners which one is current and which one is to
 * go. The tabs are children of m_strip, which slides behind the bar by m_offset; m_more appears
 * when they no longer fit at their least width, and lists them in a menu. Adding, choosing,
 * taking, resizing, scrolling and changed captions end in arrange(), the one place that sets the
 * positions.
 */
#include "ui/widgets/KWNavigationBar.h"

#include <QMenu>
#include <QToolButton>
#include <QWheelEvent>

#include "ui/widgets/KWTitleBarTabItem.h"
#include "ui/widgets/KWTools.h"

KWNavigationBar::KWNavigationBar(QWidget *parent)
    : QWidget(parent)
    , m_strip(new QWidget(this))
    , m_more(new QToolButton(this))
{
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    m_strip->installEventFilter(this);
    m_more->setArrowType(Qt::DownArrow);
    m_more->setAutoRaise(true);
    m_more->setToolTip(QStringLiteral("全部标签"));
    m_more->hide();
    connect(m_more, &QToolButton::clicked, this, &KWNavigationBar::showList);
}

KWTitleBarTabItem *KWNavigationBar::addItem(QWidget *frame, const QString &text, const QString &tips)
{
    auto *item = new KWTitleBarTabItem(m_strip);
    item->setFrame(frame);
    item->setText(text);
    item->setTips(tips);
    m_items.append(item);
    connect(item, &KWTitleBarTabItem::pressed, this, [this, item] { setCurrentItem(item); });
    connect(item, &KWTitleBarTabItem::closeClicked, this, [this, item] { removeItem(item); });
    connect(item, &KWTitleBarTabItem::menuRequested, this,
        [this, item](const QPoint &pos) { emit tabMenuRequested(m_items.indexOf(item), pos); });
    item->show();
    arrange();
    return item;
}

KWTitleBarTabItem *KWNavigationBar::findItem(QWidget *frame) const
{
    for (KWTitleBarTabItem *item : m_items) {
        if (item->frame() == frame)
            return item;
    }
    return nullptr;
}

KWTitleBarTabItem *KWNavigationBar::itemAt(int index) const { return m_items.value(index); }

void KWNavigationBar::setCurrentItem(KWTitleBarTabItem *item)
{
    // Null and foreign items end here too, without a signal.
    if (item == m_current || !m_items.contains(item))
        return;
    if (m_current)
        m_current->setCurrent(false);
    m_current = item;
    item->setCurrent(true);
    arrange();
    emit currentChanged(m_items.indexOf(item));
}

bool KWNavigationBar::removeItem(KWTitleBarTabItem *item)
{
    if (!m_items.contains(item))
        return false;
    // A listener can refuse through `remove`; unanswered, it stays true and the tab goes.
    bool remove = true;
    emit tabRemovedChanged(m_items.indexOf(item), remove);
    if (remove)
        takeItem(item);
    return remove;
}

void KWNavigationBar::takeItem(KWTitleBarTabItem *item)
{
    const int index = m_items.indexOf(item);
    if (index < 0) // the answer to removeItem() may have taken it already
        return;
    m_items.removeAt(index);
    item->hide();
    // The call may come from a signal of this very item, so the item must outlive it.
    item->deleteLater();
    if (m_current == item) {
        // Cleared first, so that setCurrentItem() does not touch the tab that leaves. Its right
        // neighbour follows, or else the last tab: of A, B and C, taking B gives C and taking C
        // gives B.
        m_current = nullptr;
        if (!m_items.isEmpty())
            setCurrentItem(m_items.at(qMin(index, m_items.size() - 1)));
    }
    arrange();
}

QSize KWNavigationBar::sizeHint() const { return QSize(dpiScaled(400), dpiScaled(30)); }

QSize KWNavigationBar::minimumSizeHint() const { return QSize(dpiScaled(120), dpiScaled(30)); }

bool KWNavigationBar::eventFilter(QObject *strip, QEvent *event)
{
    if (event->type() == QEvent::LayoutRequest) // a caption changed, or a tab was hidden
        arrange();
    return QWidget::eventFilter(strip, event);
}

void KWNavigationBar::resizeEvent(QResizeEvent *) { arrange(); }

void KWNavigationBar::wheelEvent(QWheelEvent *event)
{
    // One notch, 120, moves the strip by 60. arrange(false) limits the offset without pulling the
    // current tab back into view.
    m_offset -= event->angleDelta().y() / 2;
    arrange(false);
    event->accept();
}

void KWNavigationBar::arrange(bool showCurrent)
{
    const int least = dpiScaled(80);
    int wanted = 0, shown = 0;
    for (const KWTitleBarTabItem *item : qAsConst(m_items)) {
        // isHidden() rather than isVisible(), which is false for the tabs until the bar itself is
        // on screen.
        if (!item->isHidden()) {
            wanted += item->sizeHint().width();
            ++shown;
        }
    }
    const bool overflow = shown * least > width();
    m_more->setVisible(overflow);
    const int room = width() - (overflow ? dpiScaled(24) : 0);
    m_more->setGeometry(room, (height() - dpiScaled(24)) / 2, dpiScaled(24), dpiScaled(24));

    // Each tab gives up the same share of what it has above the least width.
    const double share = wanted <= room ? 1
                                        : qMax(0.0, double(room - shown * least) / (wanted - shown * least));
    int x = 0;
    for (KWTitleBarTabItem *item : qAsConst(m_items)) {
        if (item->isHidden())
            continue;
        // At scale 1, three tabs wanting 200 in a room of 500 get the share (500 - 240) / (600 -
        // 240) = 0.72 and are 80 + 86 = 166 wide. On overflow the share is 0.
        const int width = least + int((item->sizeHint().width() - least) * share);
        item->setGeometry(x, 0, width, height());
        x += width;
    }
    if (m_current && showCurrent) {
        const QRect tab = m_current->geometry();
        // The least shift that shows the whole current tab: one from 560 to 640 in a room of 476
        // turns an offset of 0 into 164.
        m_offset = qBound(tab.right() + 1 - room, m_offset, tab.left());
    }
    m_offset = qBound(0, m_offset, qMax(0, x - room));
    m_strip->setGeometry(-m_offset, 0, x, height());
    m_strip->setMask(QRect(m_offset, 0, room, height())); // no title shows through the button
    m_more->raise();
}

void KWNavigationBar::showList()
{
    QMenu *menu = newMenu(this);
    for (KWTitleBarTabItem *item : qAsConst(m_items)) {
        if (item->isHidden())
            continue;
        QAction *action = menu->addAction(QString(item->text()).replace('&', QStringLiteral("&&")));
        action->setCheckable(true);
        action->setChecked(item == m_current);
        // With the item as context, the connection ends if the tab is deleted while the menu is
        // open.
        connect(action, &QAction::triggered, item, [this, item] { setCurrentItem(item); });
    }
    forgetPointer(m_more);
    menu->popup(m_more->mapToGlobal(QPoint(0, m_more->height())));
}
