/*
 * Mirrors the document's tags in a tree whose items hold a QPointer to their tag, so an item may
 * outlast its tag. The document is the master: adding, removing and importing change it first, and
 * refreshView() then rebuilds the whole tree from it. Menus, dialogs and questions let events run,
 * during which the view, the tag or the document may go away. That is why pointers are guarded
 * before such a step and tested again after it.
 */
#include "ui/panel/KWCustomTagView.h"

#include <QMenu>
#include <QPointer>
#include <QTreeWidgetItemIterator>

#include "base/IKWGlobalManager.h"
#include "document/IKWDocCustomTag.h"
#include "document/IKWDocCustomTagManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/panel/KWCustomTagImportDialog.h"
#include "ui/panel/KWCustomTagInputDialog.h"
#include "ui/view/PageTransform.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWPushButton.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/KWTreeWidget.h"

// Null without an item, and also when the item's tag has been destroyed since the tree was built.
static IKWDocCustomTag *tagOf(const QTreeWidgetItem *item)
{
    return item ? item->data(0, Qt::UserRole).value<QPointer<IKWDocCustomTag>>().data() : nullptr;
}

KWCustomTagView::KWCustomTagView(IKWDocViewScene *scene, QWidget *parent)
    : KWPanelView(QStringLiteral("语义"), scene, parent)
    , m_tree(new KWTreeWidget(this))
{
    KWPushButton *import = addButton("panel/nav_import.svg", QStringLiteral("导入语义"));
    connect(import, &QPushButton::clicked, this, &KWCustomTagView::onImport);
    KWPushButton *exports = addButton("panel/nav_export.svg", QStringLiteral("导出语义"));
    connect(exports, &QPushButton::clicked, this, &KWCustomTagView::onExport);
    m_import = import;
    m_export = exports;

    m_tree->setHeaderHidden(true);
    m_tree->setTextElideMode(Qt::ElideRight);
    setContent(m_tree);
    connect(m_tree, &QTreeWidget::itemClicked, this, &KWCustomTagView::on_SenmanticItemClicked);
    connect(m_tree, &QTreeWidget::customContextMenuRequested, this, &KWCustomTagView::onSenmanticPopMenu);
}

void KWCustomTagView::setExportButtonEnabled(bool allowed) { m_export->setEnabled(allowed); }

void KWCustomTagView::setImportButtonEnabled(bool allowed) { m_import->setEnabled(allowed); }

// Asked anew at each use instead of being kept, since the document may go while a dialog is open.
// Null without a document.
IKWDocCustomTagManager *KWCustomTagView::manager() const
{
    return document() ? document()->customTagManager() : nullptr;
}

void KWCustomTagView::refreshView()
{
    // Deletes every item, so no item pointer may be kept across a refresh; look it up again with
    // findItem().
    m_tree->clear();
    m_tree->setEmptyText(emptyText("没有语义", "点击上方的按钮，可导入语义", isEditable()));
    IKWDocCustomTag *root = manager() ? manager()->root() : nullptr;
    // The root itself is not shown; its children become the top level.
    for (int i = 0; root && i < root->childCount(); ++i)
        addItem(m_tree->invisibleRootItem(), root->child(i));
    m_tree->expandAll();
}

// Adds the tag and, by recursion, all that is below it, in the order of the document.
QTreeWidgetItem *KWCustomTagView::addItem(QTreeWidgetItem *parent, IKWDocCustomTag *tag)
{
    auto *item = new QTreeWidgetItem(parent, { tag->name() });
    item->setToolTip(0, tag->name());
    item->setData(0, Qt::UserRole, QVariant::fromValue(QPointer<IKWDocCustomTag>(tag)));
    for (int i = 0; i < tag->childCount(); ++i)
        addItem(item, tag->child(i));
    return item;
}

// Compares tags by address. The tag must not be null, or an item whose own tag is gone would
// match.
QTreeWidgetItem *KWCustomTagView::findItem(const IKWDocCustomTag *tag) const
{
    for (QTreeWidgetItemIterator item(m_tree); *item; ++item)
        if (tagOf(*item) == tag)
            return *item;
    return nullptr;
}

void KWCustomTagView::on_SenmanticItemClicked(QTreeWidgetItem *item)
{
    IKWDocCustomTag *tag = tagOf(item);
    if (!tag)
        return;
    // A tag that is tied to nothing has no place to go to. The empty selection replaces the one
    // that an earlier click has left.
    if (tag->page() < 1 || tag->position().isNull()) {
        scene()->selectText({}, 0);
        return;
    }
    goToRect(scene(), tag->page(), tag->objectRect());
    scene()->selectText(tag->objectReferences(), 3);
}

void KWCustomTagView::onSenmanticPopMenu(const QPoint &pos)
{
    QTreeWidgetItem *item = m_tree->itemAt(pos);
    // The menu's actions run after this method has returned, so they hold a copy of this guarded
    // pointer, which turns null when the tag is destroyed.
    const QPointer<IKWDocCustomTag> tag = tagOf(item);
    if (!tag || !isEditable())
        return;
    m_tree->setCurrentItem(item);
    QMenu *menu = newMenu(this);
    const auto offer = [&](const char *text, const std::function<void()> &edit) {
        menu->addAction(QString::fromUtf8(text), this, [this, tag, edit] {
            // The tag is tested before mayChange(), so that nothing is asked for a lost one, and
            // again after it, in case the tag went meanwhile.
            if (tag && mayChange() && tag)
                edit();
        });
    };
    // Text is tied to leaves only: a tag with children can get more children but no link, a tied
    // leaf can be linked anew but gets no children, and an untied leaf is offered both.
    const bool tied = !tag->position().isNull();
    if (tag->childCount() == 0)
        offer("关联", [=] { link(tag); });
    if (tag->childCount() > 0 || !tied)
        offer("添加子节点", [=] { add(tag, &IKWDocCustomTag::addDown); });
    offer("插入同级上节点", [=] { add(tag, &IKWDocCustomTag::addPrev); });
    offer("插入同级下节点", [=] { add(tag, &IKWDocCustomTag::addNext); });
    offer("删除节点", [=] { remove(tag); });
    menu->popup(m_tree->viewport()->mapToGlobal(pos));
}

// The member passed as where (addDown, addPrev or addNext) decides where the new tag goes in
// relation to this one.
void KWCustomTagView::add(IKWDocCustomTag *tag, Add where)
{
    const QPointer<KWCustomTagView> alive(this);
    const QPointer<IKWDocCustomTag> asked(tag);
    KWCustomTagInputDialog dialog(true, this);
    // After exec() the view itself must be tested before document() is called on it. An empty name
    // ends this without a message, as the dialog lets it through.
    if (dialog.exec() != QDialog::Accepted || !alive || !asked || !document() || dialog.name().isEmpty())
        return;
    IKWDocCustomTag *added = (tag->*where)(dialog.name());
    // The new tag has an item only after the rebuild, so this comes before findItem().
    refreshView();
    if (added)
        m_tree->setCurrentItem(findItem(added));
    else
        tell(QStringLiteral("添加节点失败，名称中不能有标点、符号或空白。"));
}

void KWCustomTagView::remove(IKWDocCustomTag *tag)
{
    // The name and the children are read before the question is put; after it, only this pointer
    // tells whether the tag still exists.
    const QPointer<IKWDocCustomTag> asked(tag);
    if (!agreedToRemoveNode(tag->name(), tag->childCount() > 0) || !asked)
        return;
    if (tag->remove())
        refreshView();
    else
        tell(QStringLiteral("删除节点失败"));
}

void KWCustomTagView::link(IKWDocCustomTag *tag)
{
    const stTextChars selected = scene()->selectedText();
    if (selected.isEmpty()) {
        tell(QStringLiteral("请先在页面上选择要关联的文字"));
        return;
    }
    // The selection comes as characters, but the tag is tied to objects, so a run of characters
    // with the same id makes one call. Ids 7, 7, 9 give relocate(7, false) and relocate(9, true):
    // the flag is false for the first object and true for those after it. 0 means that there was
    // no object yet.
    int last = 0;
    for (const stTextChar &character : selected) {
        if (character.objectId == last)
            continue;
        if (!tag->relocate(character.page, character.objectId, last != 0)) {
            tell(QStringLiteral("关联失败"));
            return;
        }
        last = character.objectId;
    }
}

void KWCustomTagView::onExport()
{
    if (!manager())
        return;
    // The right is checked before a path is asked for, so nobody picks a file in vain.
    if (!document()->grants(KWRight::Exports)) {
        KWMessageBox::showMessage(this, QStringLiteral("导出"), QStringLiteral("当前文档不允许导出语义"),
            KWMessageBox::Ok, KWMessageBox::Information);
        return;
    }
    const QPointer<KWCustomTagView> alive(this);
    const QString path = getSaveFileNameWithSuffix(
        this, QStringLiteral("导出"), QString(), QStringLiteral("语义(*.xml)"));
    // An empty path means that the user cancelled, which needs no message. The view is tested
    // before manager(), which is called on it.
    if (!path.isEmpty() && alive && manager() && !manager()->exportCustomTagToXml(path))
        tell(QStringLiteral("导出失败：文档没有语义，或者文件不可写"));
}

void KWCustomTagView::onImport()
{
    const QPointer<KWCustomTagView> alive(this);
    KWCustomTagImportDialog dialog(this);
    if (!manager() || dialog.exec() != QDialog::Accepted || !alive || !manager())
        return;
    IKWGlobalManager *global = scene()->mainWindow()->globalManager();
    const QString path = global->configFile(QStringLiteral("/Semantic/") + dialog.fileName());
    // Only a tree with entries is worth the question; an empty root is filled without one.
    if (manager()->root() && manager()->root()->childCount() > 0
        && !agreed(QStringLiteral("是否替换现有语义")))
        return;
    if (!mayChange())
        return;
    if (!manager()->importCustomTagFromXml(path))
        tell(QStringLiteral("导入语义失败"));
    // Rebuilds after a failure too, so that the tree shows what the document holds now.
    refreshView();
}
