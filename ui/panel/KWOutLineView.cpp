#include "ui/panel/KWOutLineView.h"

#include <functional>

#include <QMenu>
#include <QPointer>

#include "document/IKWDocActionManager.h"
#include "document/IKWDocOutline.h"
#include "document/IKWDocOutlineManager.h"
#include "document/IKWDocument.h"
#include "ui/panel/KWCustomTagInputDialog.h"
#include "ui/view/IKWDocViewScene.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/KWTreeWidget.h"

static IKWDocOutline *entryOf(const QTreeWidgetItem *item)
{
    return item ? static_cast<IKWDocOutline *>(item->data(0, Qt::UserRole).value<void *>()) : nullptr;
}

KWOutLineView::KWOutLineView(IKWDocViewScene *scene, QWidget *parent)
    : KWPanelView(QStringLiteral("大纲"), scene, parent)
    , m_tree(new KWTreeWidget(this))
{
    m_tree->setHeaderHidden(true);
    m_tree->setTextElideMode(Qt::ElideRight);
    setContent(m_tree);
    connect(m_tree, &QTreeWidget::itemClicked, this, &KWOutLineView::on_outlineItemClicked);
    connect(
        m_tree, &QTreeWidget::customContextMenuRequested, this, &KWOutLineView::onCustomContextMenuRequested);
}

IKWDocOutline *KWOutLineView::root() const
{
    IKWDocOutlineManager *manager = document() ? document()->outlineManager() : nullptr;
    return manager ? manager->root() : nullptr;
}

void KWOutLineView::refreshView()
{
    m_tree->clear();
    if (IKWDocOutline *entry = root())
        addChildren(entry, m_tree->invisibleRootItem());
}

QTreeWidgetItem *KWOutLineView::insertItem(QTreeWidgetItem *parent, int index, IKWDocOutline *entry)
{
    auto *item = new QTreeWidgetItem({ entry->title() });
    item->setToolTip(0, entry->title());
    item->setData(0, Qt::UserRole, QVariant::fromValue<void *>(entry));
    parent->insertChild(index, item);
    return item;
}

void KWOutLineView::addChildren(IKWDocOutline *entry, QTreeWidgetItem *item)
{
    for (int i = 0; i < entry->childCount(); ++i) {
        IKWDocOutline *child = entry->child(i);
        if (!child)
            continue;
        QTreeWidgetItem *added = insertItem(item, item->childCount(), child);
        addChildren(child, added);
        added->setExpanded(child->isExpanded());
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

void KWOutLineView::relocate(IKWDocOutline *entry)
{
    const Place place = readingPlace();
    if (!entry->relocate(place.page, place.point))
        tell(QStringLiteral("关联失败"));
}

void KWOutLineView::onCustomContextMenuRequested(const QPoint &pos)
{
    QTreeWidgetItem *item = m_tree->itemAt(pos);
    IKWDocOutline *entry = item ? entryOf(item) : root();
    if (!entry || (!item && m_tree->topLevelItemCount() > 0) || !isEditable())
        return;
    if (item)
        m_tree->setCurrentItem(item);

    QMenu *menu = newMenu(this);
    const auto offer = [&](const char *text, const std::function<void()> &edit) {
        menu->addAction(QString::fromUtf8(text), this,
                [this, edit] {
                    if (mayChange())
                        edit();
                })
            ->setEnabled(!isSealedPdf());
    };
    offer(item ? "添加子节点" : "添加节点", [=] { addEntry(entry, item, &IKWDocOutline::addDown); });
    if (item) {
        offer("插入同级上节点", [=] { addEntry(entry, item, &IKWDocOutline::addPrev); });
        offer("插入同级下节点", [=] { addEntry(entry, item, &IKWDocOutline::addNext); });
        offer("删除节点", [=] {
            if (entry->remove())
                delete item;
            else
                tell(QStringLiteral("删除节点失败"));
        });
        offer("关联", [=] { relocate(entry); });
    }
    menu->popup(m_tree->viewport()->mapToGlobal(pos));
}

void KWOutLineView::addEntry(
    IKWDocOutline *entry, QTreeWidgetItem *item, IKWDocOutline *(IKWDocOutline::*add)(const QString &))
{
    const QPointer<KWOutLineView> alive(this);
    const QPointer<IKWDocument> asked = document();
    KWCustomTagInputDialog dialog(false, this);
    if (dialog.exec() != QDialog::Accepted || !alive || !asked || asked != document())
        return;
    IKWDocOutline *added = (entry->*add)(dialog.name());
    if (!added)
        return tell(QStringLiteral("添加节点失败"));
    if (asked->docType() == PdfDocument) // an entry leads somewhere there
        relocate(added);
    QTreeWidgetItem *above = add == &IKWDocOutline::addDown ? item : item->parent();
    if (!above)
        above = m_tree->invisibleRootItem();
    m_tree->setCurrentItem(insertItem(above, qBound(0, added->indexInParent(), above->childCount()), added));
}
