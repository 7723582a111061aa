/*
 * Checks or revokes one signature of a document and shows the outcome of a check. A check looks
 * for a provider first and may ask the user before another than the signer's does it; a revocation
 * asks first and looks afterwards. The questions run an event loop of their own, in which the view
 * can be closed or given another document. So both functions take QPointers beforehand and compare
 * afterwards, before they touch the signature.
 */
#include "ui/signing/SignatureActions.h"

#include <QPointer>

#include "base/IKWSetting.h"
#include "base/KWLog.h"
#include "document/IKWDocSignatureManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/signing/KWSignVerifyResultDlg.h"
#include "ui/signing/SealPanel.h"
#include "ui/signing/SealProviders.h"
#include "ui/view/IKWDocViewScene.h"
#include "ui/widgets/KWMessageBox.h"

static const QString title = QStringLiteral("提示");

static void tell(QWidget *parent, const char *text)
{
    KWMessageBox::showMessage(
        parent, title, QString::fromUtf8(text), KWMessageBox::Ok, KWMessageBox::Information);
}

// Without the one that signed, another may check; the user is asked until he has said yes for good.
static stOESInfo *providerToCheck(IKWDocViewScene *view, const QString &name)
{
    IKWOESManager *manager = sealProviders();
    if (!manager || manager->loadProviders() != 0) {
        tell(view, "没有找到对应的签章插件！");
        return nullptr;
    }
    if (stOESInfo *signer = manager->providerByName(name))
        return signer;
    // Next in line is the provider named in the main window's settings, then the manager's
    // default.
    const QString wanted = view->mainWindow()
        ? view->mainWindow()->setting()->value(QStringLiteral("OESProviderName")).toString()
        : QString();
    stOESInfo *other = manager->providerByName(wanted);
    if (!other)
        other = manager->defaultProvider();
    const QString agreed = QStringLiteral("DefSysCfg/sign/vertifySign");
    if (SealSettings().value(agreed).toBool())
        return other;
    bool forGood = false;
    if (KWMessageBox::showMessageWithRemember(view, title,
            QStringLiteral("没有找到匹配签名插件，是否用默认签名插件进行处理？"), &forGood,
            KWMessageBox::Yes | KWMessageBox::No, KWMessageBox::Question)
        != KWMessageBox::Yes)
        return nullptr;
    // Reached only after a yes, so a no is not remembered, even with the box ticked. A yes without
    // the tick stores false, and the question comes again next time.
    SealSettings().setValue(agreed, forGood);
    return other;
}

void checkSignature(IKWDocViewScene *view, kwpw_sign *signature, const QString &provider, bool online)
{
    const QPointer<IKWDocument> document(view->document());
    const QPointer<IKWDocViewScene> alive(view);
    const stOESInfo *checker = providerToCheck(view, provider);
    // alive is tested before the view is used. Another document in the same view counts as gone,
    // too, since the signature was picked in the old one.
    if (!checker || !alive || !document || view->document() != document)
        return;
    stSignVerifyInfo report;
    const bool checked = document->signatureManager()->verifySignatureEx(
        signature, providerRecord(checker), online, &report);
    KW_INFO(KWLogSign, QStringLiteral("verify one signature: %1").arg(report.status));
    view->viewport()->update();
    if (checked)
        showVerdicts(view, { report });
}

// Nothing brings the signature back: who only hits the enter key keeps it.
static bool wantsToRevoke(IKWDocViewScene *view, int remaining)
{
    // remaining counts the others: of three signatures two remain; of one none does, and the
    // second wording is used. Any answer but Yes counts as a no.
    KWMessageBox question(view, title,
        QStringLiteral("您选择了“撤销签章”，该操作将使文档不再受数字签名保护且无法回退，是否进行该操作？\n")
            + (remaining > 0 ? QStringLiteral("撤销后，文档还剩 %1 个签章。").arg(remaining)
                             : QStringLiteral("撤销后，文档没有签章。")),
        KWMessageBox::Yes | KWMessageBox::No, KWMessageBox::Question);
    return question.exec() == KWMessageBox::Yes;
}

// Without the one that signed, another may know the key.
static stOESInfo *providerToRevoke(const QString &name)
{
    IKWOESManager *manager = sealProviders();
    if (!manager || manager->loadProviders() != 0)
        return nullptr;
    // The signer's own provider comes first, then one with a fixed name, then the current one. No
    // question is asked about a substitute, and a null leaves the message to the caller.
    for (const QString &each : { name, QStringLiteral("ymarkcloud") }) {
        if (stOESInfo *provider = manager->providerByName(each))
            return provider;
    }
    return manager->currentProvider();
}

void revokeSignature(IKWDocViewScene *view, kwpw_sign *signature, const QString &provider)
{
    const QPointer<IKWDocument> document(view->document());
    const QPointer<IKWDocViewScene> alive(view);
    // The count is read before the question is put, so the view must have a document on entry.
    if (!wantsToRevoke(view, document->signatureManager()->getSignCount() - 1) || !alive || !document
        || view->document() != document)
        return;
    stOESInfo *signer = providerToRevoke(provider);
    if (!signer)
        return tell(view, "没有找到对应的签章插件，无法删除该签章！");
    const QString result = document->signatureManager()->deleteSignatureEx(
        signature, providerRecord(signer), true);
    sealProviders()->logoutProvider(signer); // the next one asks for the PIN again
    KW_INFO(KWLogSign, QStringLiteral("revoke a signature: %1").arg(result));
    if (alive)
        view->reloadPages(-1);
}

void showVerdicts(IKWDocViewScene *view, const QVector<stSignVerifyInfo> &reports)
{
    auto *dialog = new KWSignVerifyResultDlg(reports.size() > 1, view);
    if (!dialog->setSignatures(reports))
        return dialog->deleteLater();
    if (view->mainWindow() && view->mainWindow()->invoke(QStringLiteral("getModalType")).toInt()) {
        dialog->exec();
    } else {
        // show() returns at once, so the caller goes on while the dialog is open, whereas exec()
        // waits until it closes. Modality has to be set first, as it has no effect on a window
        // that is already visible.
        dialog->setModal(true);
        dialog->show();
    }
}
