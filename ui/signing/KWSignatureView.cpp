/*
 * Lists the signatures of the open document as a tree, a top row for each with its details below.
 * refreshView() follows the current signature manager and rebuilds the tree. After that signals
 * keep it current: a changed state touches one row, while the end of a batch check or a change of
 * the document rebuilds everything. A top row carries the index of its record, which recordOf()
 * turns back into a freshly read record for clicks and for the menu.
 */
#include "ui/signing/KWSignatureView.h"

#include <QMenu>

#include "base/IKWSetting.h"
#include "document/IKWDocSignatureManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/signing/SealMarks.h"
#include "ui/signing/SealProviders.h"
#include "ui/signing/SignatureActions.h"
#include "ui/signing/SignatureState.h"
#include "ui/view/IKWDocViewScene.h"
#include "ui/view/PageTransform.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/KWTreeWidget.h"

KWSignatureView::KWSignatureView(IKWDocViewScene *scene, QWidget *parent)
    : KWPanelView(QStringLiteral("数字签名"), scene, parent)
    , m_tree(new KWTreeWidget(this))
{
    setProperty("copiesFreely", true);
    m_tree->setHeaderHidden(true);
    m_tree->setTextElideMode(Qt::ElideRight);
    m_tree->setIconSize(QSize(dpiScaled(16), dpiScaled(16)));
    setContent(m_tree);
    connect(m_tree, &QTreeWidget::itemClicked, this, &KWSignatureView::onItemClicked);
    connect(m_tree, &QTreeWidget::customContextMenuRequested, this, &KWSignatureView::onSignPopMenu);
}

IKWDocSignatureManager *KWSignatureView::signatures() const
{
    return document() ? document()->signatureManager() : nullptr;
}

void KWSignatureView::refreshView()
{
    // Connecting only to a manager other than the last one keeps repeated refreshes from running
    // each slot several times.
    if (signatures() != m_followed)
        follow(signatures());
    updateSign();
}

void KWSignatureView::follow(IKWDocSignatureManager *manager)
{
    m_followed = manager;
    if (!manager)
        return;
    connect(manager, &IKWDocSignatureManager::recordStatusChanged, this, &KWSignatureView::showState);
    connect(manager, &IKWDocSignatureManager::batchVerifyEnded, this, &KWSignatureView::updateSign);
    // Later: whoever keeps the verdicts forgets them first.
    connect(document(), &IKWDocument::docModified, this, &KWSignatureView::updateSign, Qt::QueuedConnection);
}

void KWSignatureView::updateSign()
{
    m_tree->clear();
    m_tree->setEmptyText(emptyText(
        "没有签章和签名", "可在“签章”选项卡中添加", document() && document()->grants(KWRight::Signs)));
    IKWDocSignatureManager *manager = signatures();
    if (!manager)
        return;
    // Equal counts keep the records as they are. With 3 signatures and 2 records, or none yet,
    // they are loaded anew.
    if (manager->recordCount() != manager->getSignCount())
        manager->loadAllSignV2(providerRefs());
    for (int i = 0; i < manager->recordCount(); ++i) {
        const stSignInfo record = manager->recordAt(i);
        // Every kind other than this word, an empty one included, is taken for a seal and gets a
        // page row.
        const bool seal = record.signKind.compare(QLatin1String("sign"), Qt::CaseInsensitive) != 0;
        auto *item = new QTreeWidgetItem(m_tree, { record.ownerName });
        item->setData(0, Qt::UserRole, i);
        item->setToolTip(0, record.ownerName);
        const auto add = [item](const char *name, const QString &value) {
            if (value.isEmpty())
                return;
            auto *row = new QTreeWidgetItem(item, { QString::fromUtf8(name).arg(value) });
            row->setToolTip(0, row->text(0));
        };
        // This has to be the first row added, because showState() writes the state into child 0.
        add("状态：%1", signatureState(record.status).name());
        add("签章用户：%1", record.signerName);
        add("签章时间：%1", record.signTime);
        add(record.closes ? "类型：%1（封闭）" : "类型：%1",
            seal ? QStringLiteral("电子签章") : QStringLiteral("数字签名"));
        add("签章厂商：%1", record.providerName);
        if (seal)
            add("域：位于第%1页", record.pages);
        showState(i);
        item->setExpanded(true);
    }
}

void KWSignatureView::showState(int index)
{
    // A signal may name a row that the tree does not have; topLevelItem() then gives null.
    QTreeWidgetItem *item = m_tree->topLevelItem(index);
    if (!item || !signatures())
        return;
    const stSignInfo record = signatures()->recordAt(index);
    const SignatureState &state = signatureState(record.status);
    item->setIcon(0, QIcon(state.pixmap(dpiScaled(16))));
    item->child(0)->setText(0, QStringLiteral("状态：%1").arg(state.name()));
    item->child(0)->setForeground(0, QColor(state.colour));
}

stSignInfo KWSignatureView::recordOf(const QTreeWidgetItem *item, int *index) const
{
    // Detail rows carry no index. Their record comes back empty while the index becomes 0, so
    // callers test the signature before they use the index.
    const QVariant place = item ? item->data(0, Qt::UserRole) : QVariant();
    if (index)
        *index = place.toInt();
    return place.isValid() && signatures() ? signatures()->recordAt(place.toInt()) : stSignInfo();
}

void KWSignatureView::onItemClicked(QTreeWidgetItem *item)
{
    int index = -1;
    const stSignInfo record = recordOf(item, &index);
    // Only the first page counts: "3,4,5" gives 3. An empty text gives 0, and the click does
    // nothing.
    const int page = record.pages.section(QLatin1Char(','), 0, 0).toInt();
    if (!record.signature || page < 1)
        return;
    goToRect(scene(), page, record.stampRect(), 10);
    scene()->layer<SealMarks>()->select(index);
    scene()->setFocus(); // keys go on reading there
}

void KWSignatureView::onSignPopMenu(const QPoint &pos)
{
    QTreeWidgetItem *item = m_tree->itemAt(pos);
    int index = -1;
    const stSignInfo record = recordOf(item, &index);
    if (!record.signature || !scene()->mainWindow())
        return;
    m_tree->setCurrentItem(item);
    const auto allows = [this](const char *name) {
        return scene()->mainWindow()->setting()->value(QLatin1String(name)).toBool();
    };
    QMenu *menu = newMenu(this);
    const auto offer = [&](const QString &text, bool allowed, auto act) {
        menu->addAction(text, this,
                [this, index, handle = record.signature, act] {
                    // The document may change while the menu is open. The record is read again,
                    // and if another signature has taken its index, nothing is done.
                    const stSignInfo now = signatures() ? signatures()->recordAt(index) : stSignInfo();
                    if (now.signature == handle) // still the same
                        act(scene(), now);
                })
            ->setEnabled(allowed);
    };
    offer(QStringLiteral("签章验证"), allows("VerifySignEnable"),
        [](IKWDocViewScene *scene, const stSignInfo &sign) {
            checkSignature(scene, sign.signature, sign.providerName);
        });
    // One switch decides whether the entry is there; another, together with the right to edit,
    // decides whether it can be chosen. Signatures before the last one get no entry.
    if (allows("ShowDeleteSign") && signatures()->isLastSignature(record.signature))
        offer(record.signKind == QLatin1String("Sign") ? QStringLiteral("撤销数字签名")
                                                       : QStringLiteral("撤销签章"),
            allows("DeleteSignEnable") && document()->grants(KWRight::Edits),
            [](IKWDocViewScene *scene, const stSignInfo &sign) {
                revokeSignature(scene, sign.signature, sign.providerName);
            });
    // popup() returns at once, so the actions hold copies of the index, the handle and the act.
    menu->popup(m_tree->viewport()->mapToGlobal(pos));
}
