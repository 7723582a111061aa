/*
 * Lists the attachments of the open document and lets the user open, add, delete and export them.
 * Each row carries the manager's index along with the name, and every action on an attachment goes
 * through indexOf(), which compares the two with the manager before the index is used.
 * refreshView() rebuilds the rows, while onItemSelectionChanged() sets the buttons from the
 * selection and from whether signatures hold the document. Questions and file dialogs let events
 * through, so the slots look up the selection or the manager again after them.
 */
#include "ui/panel/KWAttachedView.h"

#include <QFileInfo>
#include <QPointer>

#include "document/IKWDocAttachedManager.h"
#include "document/IKWDocSignatureManager.h"
#include "document/IKWDocument.h"
#include "ui/view/IKWDocViewScene.h"
#include "ui/view/OpenOutside.h"
#include "ui/widgets/KWPushButton.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/KWTreeWidget.h"

KWAttachedView::KWAttachedView(IKWDocViewScene *scene, QWidget *parent)
    : KWPanelView(QStringLiteral("附件"), scene, parent)
    , m_tree(new KWTreeWidget(this))
{
    const auto button = [this](const char *icon, const char *tip, void (KWAttachedView::*slot)()) {
        KWPushButton *made = addButton(icon, QString::fromUtf8(tip));
        connect(made, &QPushButton::clicked, this, slot);
        return made;
    };
    m_add = button("panel/nav_add.svg", "添加附件", &KWAttachedView::onAddBtnClicked);
    m_delete = button("panel/nav_delete.svg", "删除附件", &KWAttachedView::onDeleteBtnClicked);
    m_export = button("panel/nav_export.svg", "导出附件", &KWAttachedView::onExportBtnClicked);

    m_tree->setHeaderHidden(true);
    m_tree->setRootIsDecorated(false);
    m_tree->setTextElideMode(Qt::ElideMiddle);
    setContent(m_tree);
    connect(m_tree, &QTreeWidget::itemActivated, this, &KWAttachedView::onItemDoubleClicked);
    connect(m_tree, &QTreeWidget::itemSelectionChanged, this, &KWAttachedView::onItemSelectionChanged);
    // Gives the buttons their state for an empty list; no selection signal has come yet.
    onItemSelectionChanged();
}

IKWDocAttachedManager *KWAttachedView::manager() const
{
    return document() ? document()->attachedManager() : nullptr;
}

void KWAttachedView::refreshView()
{
    // Remembers the name, not the item, because clear() deletes every item. The index would not do
    // either, as it shifts after a deletion.
    const QString current = selected() ? selected()->text(0) : QString();
    if (IKWDocSignatureManager *signatures = document() ? document()->signatureManager() : nullptr) {
        // Signing or removing a signature can change whether attachments may be changed, so the
        // buttons are set again. This runs at each refresh, and the unique connection keeps the
        // slot from being called several times; the queued one lets the manager finish first.
        for (auto changed :
            { &IKWDocSignatureManager::addSignatureSuccess, &IKWDocSignatureManager::deleteSignatureSuccess })
            connect(signatures, changed, this, &KWAttachedView::onItemSelectionChanged,
                Qt::ConnectionType(Qt::QueuedConnection | Qt::UniqueConnection));
    }
    m_tree->clear();
    m_tree->setEmptyText(emptyText("没有附件", "点击“+”添加附件", isEditable() && !isHeldBySeals()));
    for (int i = 0, count = manager() ? manager()->attachedCount() : 0; i < count; ++i) {
        const stAttachInfo info = manager()->getAttachInfo(i);
        if (info.name.isEmpty())
            continue;
        auto *item = new QTreeWidgetItem(m_tree, { info.name });
        // Nameless attachments are skipped, so a row's position is not its index. If number 1 of
        // 0, 1 and 2 has no name, the second row must carry 2.
        item->setData(0, Qt::UserRole, i);
        item->setToolTip(0,
            QStringLiteral("文件名：%1\n大　小：%2\n用　途：%3\n创建时间：%4\n修改时间：%5")
                .arg(info.name, info.sizeText, info.usage, info.creationDate, info.modDate));
        // The row is still made, so findItems() in onAddBtnClicked() also finds a name that the
        // user cannot see.
        item->setHidden(!info.visible);
        if (info.name == current)
            m_tree->setCurrentItem(item);
    }
    onItemSelectionChanged();
}

// After -1 for a row that no longer matches, the list has been rebuilt and the item passed in is
// deleted: callers must not touch it again.
int KWAttachedView::indexOf(const QTreeWidgetItem *item)
{
    if (!item || !manager())
        return -1;
    const int index = item->data(0, Qt::UserRole).toInt();
    if (manager()->getAttachInfo(index).name == item->text(0))
        return index;
    refreshView();
    return -1;
}

QTreeWidgetItem *KWAttachedView::selected() const { return m_tree->selectedItems().value(0); }

// Adding needs no selection, deleting needs one and no seal, and exporting only needs one, since
// it leaves the document as it is.
void KWAttachedView::onItemSelectionChanged()
{
    m_add->setEnabled(!isHeldBySeals());
    m_delete->setEnabled(selected() && !isHeldBySeals());
    m_export->setEnabled(selected());
}

void KWAttachedView::onAddBtnClicked()
{
    if (!mayChange())
        return;
    const QPointer<KWAttachedView> alive(this);
    const QString path = getOpenFileName(
        this, QStringLiteral("添加文件"), QString(), QStringLiteral("所有文件(*)"));
    if (path.isEmpty() || !alive || !manager())
        return;
    const QString name = QFileInfo(path).fileName();
    // This match ignores case, so Report.pdf is refused if report.PDF is already there.
    if (!m_tree->findItems(name, Qt::MatchFixedString).isEmpty()) {
        tell(QStringLiteral("附件已添加，当前操作取消。"));
        return;
    }
    if (!manager()->addAttached(path))
        tell(manager()->lastError());
    // Also after a failure, so that the list shows what the manager really holds.
    refreshView();
}

void KWAttachedView::onDeleteBtnClicked()
{
    // selected() is tested again after mayChange(), which may ask the user and so let the list be
    // rebuilt. The name in the question needs a row that exists.
    if (!selected() || !mayChange() || !selected()
        || !agreed(QStringLiteral("是否要删除附件 - %1?").arg(selected()->text(0))))
        return;
    // Looked up only after the user has agreed, as the attachments may have moved while the
    // question was open.
    const int index = indexOf(selected());
    if (index < 0)
        return;
    if (!manager()->deleteAttached(index))
        tell(manager()->lastError());
    refreshView();
}

void KWAttachedView::onExportBtnClicked()
{
    const int index = indexOf(selected());
    if (index < 0)
        return;
    if (!document()->grants(KWRight::Exports)) {
        tell(QStringLiteral("当前文档不允许导出"));
        return;
    }
    const QPointer<KWAttachedView> alive(this);
    // Read before the file dialog opens, since the row may be gone when it closes.
    const QString name = selected()->text(0), suffix = QFileInfo(name).suffix();
    const QString path = getSaveFileNameWithSuffix(this, QStringLiteral("导出"), name,
        suffix.isEmpty() ? QStringLiteral("所有文件(*)") : QStringLiteral("文件(*.%1)").arg(suffix));
    // An empty path means that the user cancelled, which is no failure and brings no message.
    if (!path.isEmpty() && alive && manager() && !manager()->exportAttached(index, path))
        tell(QStringLiteral("导出失败，请检查目标文件夹是否可写"));
}

void KWAttachedView::onItemDoubleClicked(QTreeWidgetItem *item)
{
    const int index = indexOf(item);
    // The callback carries the index and not the item, which may be deleted by the time it runs,
    // and it asks for the manager anew. An empty string is its answer when the document has gone.
    if (index >= 0)
        openFileOfDocument(this, document(), item->text(0),
            [this, index] { return manager() ? manager()->openAttached(index) : QString(); });
}
