/*
 * Shows the document's outline as a tree and hands the user's edits on to it. Each row holds a
 * guarded pointer to its entry; after an entry is added, moved or removed the rows are built again
 * from the document. Menu commands and drops pass mayChange first and then reach add, remove,
 * relocate or move. Renaming goes through the tree's editor and comes back in onNameEdited.
 * Questions and dialogs run an event loop in which entries can vanish, so pointers are tested
 * again after them.
 */
#include "ui/panel/KWOutLineView.h"

#include <functional>

#include <QDropEvent>
#include <QMenu>
#include <QMimeData>
#include <QPointer>
#include <QTimer>
#include <QTreeWidgetItemIterator>

#include "document/IKWDocActionManager.h"
#include "document/IKWDocOutline.h"
#include "document/IKWDocOutlineManager.h"
#include "document/IKWDocument.h"
#include "ui/panel/KWCustomTagInputDialog.h"
#include "ui/view/IKWDocViewScene.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/KWTreeWidget.h"

// Null without an item, and also when the entry has been deleted since the row was built, as the
// QPointer clears itself.
static IKWDocOutline *entryOf(const QTreeWidgetItem *item)
{
    return item ? item->data(0, Qt::UserRole).value<QPointer<IKWDocOutline>>().data() : nullptr;
}

namespace {

// Tells where an entry is dropped and leaves the rows as they are: the document decides.
class OutlineTree : public KWTreeWidget {
public:
    using KWTreeWidget::KWTreeWidget;
    // parent: null for the top; index: among its children as they stand
    std::function<void(QTreeWidgetItem *dragged, QTreeWidgetItem *parent, int index)> dropped;

protected:
    // Qt starts no drag without data. An empty payload under the tree's own type is enough, since
    // dropEvent takes the dragged row from currentItem.
    QMimeData *mimeData(const QList<QTreeWidgetItem *>) const override // the rows stay in this tree
    {
        auto *data = new QMimeData;
        data->setData(mimeTypes().first(), QByteArray());
        return data;
    }
    void dropEvent(QDropEvent *event) override
    {
        QTreeWidgetItem *target = itemAt(event->pos()), *parent = target ? target->parent() : nullptr;
        // The index counts the rows as they stand, the dragged one included. Dropped below the
        // second child, the target's index 1 becomes 2; move corrects it where the dragged entry
        // comes from the same parent.
        int index = parent ? parent->indexOfChild(target) : indexOfTopLevelItem(target);
        switch (dropIndicatorPosition()) {
        case AboveItem:
            break;
        case BelowItem:
            ++index;
            break;
        case OnItem:
            parent = target;
            index = target->childCount();
            break;
        case OnViewport:
            parent = nullptr;
            index = topLevelItemCount();
            break;
        }
        event->setDropAction(Qt::CopyAction); // after a move Qt would take the row away
        event->accept();
        // The base handler is not called, so the drag state it would end is ended here.
        setState(NoState);
        if (currentItem())
            dropped(currentItem(), parent, index);
    }
};

} // namespace

KWOutLineView::KWOutLineView(IKWDocViewScene *scene, QWidget *parent)
    : KWPanelView(QStringLiteral("大纲"), scene, parent)
{
    auto *tree = new OutlineTree(this);
    m_tree = tree;
    m_tree->setHeaderHidden(true);
    m_tree->setTextElideMode(Qt::ElideRight);
    // With no triggers, neither a double click nor a key opens the editor. The menu's rename
    // command calls editItem, which needs only the ItemIsEditable flag set in addChildren.
    m_tree->setEditTriggers(QAbstractItemView::NoEditTriggers);
    setContent(m_tree);
    connect(m_tree, &QTreeWidget::itemClicked, this, &KWOutLineView::on_outlineItemClicked);
    connect(m_tree, &QTreeWidget::itemChanged, this, &KWOutLineView::onNameEdited);
    connect(
        m_tree, &QTreeWidget::customContextMenuRequested, this, &KWOutLineView::onCustomContextMenuRequested);
    tree->dropped = [this](QTreeWidgetItem *dragged, QTreeWidgetItem *parentItem, int index) {
        // Entries are carried into the timer, not rows, because a refresh in between would delete
        // the rows.
        const QPointer<IKWDocOutline> entry(entryOf(dragged));
        const QPointer<IKWDocOutline> target(parentItem ? entryOf(parentItem) : root());
        QTimer::singleShot(0, this, [=] { // a question may come, and the drag must have ended by then
            // The first test avoids a question about entries that are gone, the second catches
            // those that went while it was open.
            if (entry && target && mayChange() && entry && target)
                move(entry, target, index);
        });
    };
}

IKWDocOutline *KWOutLineView::root() const
{
    IKWDocOutlineManager *manager = document() ? document()->outlineManager() : nullptr;
    return manager ? manager->root() : nullptr;
}

void KWOutLineView::refreshView()
{
    Folding before;
    // Rows without children are left out. An entry that gets its first child thus falls back on
    // its own isExpanded instead of a recorded "folded".
    for (QTreeWidgetItemIterator item(m_tree); *item; ++item) {
        if ((*item)->childCount() > 0)
            before.insert(entryOf(*item), (*item)->isExpanded());
    }
    const QSignalBlocker quiet(m_tree); // this is no edit of the user's
    // Read before clear deletes the rows; the loop further down looks for the new row of the same
    // entry.
    IKWDocOutline *current = entryOf(m_tree->currentItem());
    m_tree->clear();
    m_tree->setEmptyText(emptyText("没有大纲", "右击此处可添加节点", isEditable() && !isHeldBySeals()));
    m_tree->setDragDropMode(
        isEditable() && !isHeldBySeals() ? QAbstractItemView::InternalMove : QAbstractItemView::NoDragDrop);
    if (IKWDocOutline *entry = root())
        addChildren(entry, m_tree->invisibleRootItem(), before);
    for (QTreeWidgetItemIterator item(m_tree); current && *item; ++item) {
        if (entryOf(*item) == current)
            m_tree->setCurrentItem(*item);
    }
    // refreshView runs many times for the same manager. Without UniqueConnection each run would
    // add a connection, and one change would rebuild the tree that many times.
    if (document() && document()->outlineManager())
        connect(document()->outlineManager(), &IKWDocOutlineManager::entriesChanged, this,
            &KWOutLineView::refreshView, Qt::UniqueConnection);
}

void KWOutLineView::addChildren(IKWDocOutline *entry, QTreeWidgetItem *item, const Folding &before)
{
    for (int i = 0; i < entry->childCount(); ++i) {
        IKWDocOutline *child = entry->child(i);
        if (!child)
            continue;
        auto *added = new QTreeWidgetItem(item, { child->title() });
        added->setToolTip(0, child->title());
        added->setData(0, Qt::UserRole, QVariant::fromValue(QPointer<IKWDocOutline>(child)));
        added->setFlags(added->flags() | Qt::ItemIsEditable);
        addChildren(child, added, before);
        // The folding seen before the rebuild wins; the entry's own state counts only where none
        // was recorded.
        added->setExpanded(before.value(child, child->isExpanded()));
    }
}

void KWOutLineView::refreshAt(IKWDocOutline *entry)
{
    refreshView();
    for (QTreeWidgetItemIterator item(m_tree); *item; ++item) {
        if (entryOf(*item) == entry)
            m_tree->setCurrentItem(*item); // opens what is folded above it
    }
}

void KWOutLineView::on_outlineItemClicked(QTreeWidgetItem *item, int)
{
    IKWDocOutline *entry = entryOf(item);
    IKWDocActionManager *actions = document() ? document()->actionManager() : nullptr;
    if (!entry || !actions)
        return;
    for (const stActionInfo &action : actions->getOulineAction(entry))
        scene()->performAction(action);
    scene()->setFocus(); // keys go on reading there
}

void KWOutLineView::onCustomContextMenuRequested(const QPoint &pos)
{
    QTreeWidgetItem *item = m_tree->itemAt(pos);
    const QPointer<IKWDocOutline> entry(item ? entryOf(item) : root());
    // A click beside the rows stands for the root and opens a menu only in an empty tree.
    if (!entry || (!item && m_tree->topLevelItemCount() > 0) || !isEditable())
        return;
    // The rename command edits the current row, so the clicked one must become it.
    if (item)
        m_tree->setCurrentItem(item);

    QMenu *menu = newMenu(this);
    // popup returns at once and the command runs later, hence the guarded copy of the entry. It is
    // tested before mayChange and again after it, since a question may have been open meanwhile.
    const auto offer = [&](const char *text, const std::function<void()> &edit) {
        QAction *action = menu->addAction(QString::fromUtf8(text), this, [this, entry, edit] {
            if (entry && mayChange() && entry)
                edit();
        });
        action->setEnabled(!isHeldBySeals());
    };
    offer(item ? "添加子节点" : "添加节点", [=] { add(entry, &IKWDocOutline::addDown); });
    if (item) {
        offer("插入同级上节点", [=] { add(entry, &IKWDocOutline::addPrev); });
        offer("插入同级下节点", [=] { add(entry, &IKWDocOutline::addNext); });
        offer("重命名", [=] { m_tree->editItem(m_tree->currentItem()); });
        offer("删除节点", [=] { remove(entry); });
        offer("关联", [=] { relocate(entry); });
    }
    menu->popup(m_tree->viewport()->mapToGlobal(pos));
}

void KWOutLineView::add(IKWDocOutline *entry, Add where)
{
    const QPointer<KWOutLineView> alive(this);
    const QPointer<IKWDocOutline> asked(entry);
    KWCustomTagInputDialog dialog(false, this);
    if (dialog.exec() != QDialog::Accepted || !alive || !asked)
        return;
    if (IKWDocOutline *added = (entry->*where)(dialog.name())) {
        // Where the document ties new entries, the new one is pointed at the reading place, unless
        // it was added directly to the root.
        if (document()->can(KWDocAbility::TieNewEntries) && entry != root())
            relocate(added);
        refreshAt(added);
    } else
        tell(dialog.name().isEmpty() ? QStringLiteral("节点名不能为空") : QStringLiteral("添加节点失败"));
}

void KWOutLineView::onNameEdited(QTreeWidgetItem *item)
{
    IKWDocOutline *entry = entryOf(item);
    const QString title = item->text(0).trimmed();
    // An empty or unchanged title counts as no edit, so rename is not called and no failure is
    // told. With the title "Part 1", typing " Part 1 " is trimmed to the same text and the row
    // shows "Part 1" again.
    const bool renamed = entry && (title.isEmpty() || title == entry->title() || entry->rename(title));
    // setText and setToolTip emit itemChanged, which would call this slot again.
    const QSignalBlocker quiet(m_tree);
    item->setText(0, entry ? entry->title() : QString());
    item->setToolTip(0, item->text(0));
    if (!renamed) // the editor is still closing
        QTimer::singleShot(0, this, [this] { tell(QStringLiteral("重命名失败")); });
}

void KWOutLineView::remove(IKWDocOutline *entry)
{
    const QPointer<IKWDocOutline> asked(entry);
    // The question checks for the view and the document itself; the entry can vanish on its own
    // and is tested here.
    if (!agreedToRemoveNode(entry->title(), entry->childCount() > 0) || !asked)
        return;
    if (entry->remove())
        refreshView();
    else
        tell(QStringLiteral("删除节点失败"));
}

void KWOutLineView::relocate(IKWDocOutline *entry)
{
    const Place place = readingPlace();
    if (!entry->relocate(place.page, place.point))
        tell(QStringLiteral("关联失败"));
}

void KWOutLineView::move(IKWDocOutline *entry, IKWDocOutline *parent, int index)
{
    // An entry at 1 dropped below its sibling at 3 arrives with index 4, which becomes 3 once its
    // old place is gone. Dropped right above or below itself it arrives with 1 or 2, ends at 1
    // both times, and nothing is moved.
    const int present = entry->indexInParent();
    if (entry->parentOutline() == parent && present < index)
        --index; // it leaves its old place first
    if (entry->parentOutline() == parent && present == index)
        return;
    if (entry->moveTo(parent, index))
        refreshAt(entry);
    else
        tell(QStringLiteral("节点不能移到它自己的下级"));
}
