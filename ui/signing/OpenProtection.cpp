/*
 * Unlocks a protected document by the route its binding calls for: the codes of this machine, a
 * certificate, or else a dialog. The binding is looked up for one fixed user name, and the same
 * name goes into the attempt to open.
 */
#include "ui/signing/OpenProtection.h"

#include <algorithm>

#include "base/IKWGlobalManager.h"
#include "base/IKWOESManager.h"
#include "document/IKWDocEncryptManager.h"
#include "document/IKWDocument.h"
#include "ui/signing/KWComputerInfo.h"
#include "ui/signing/KWDecryptDlg.h"
#include "ui/widgets/KWMessageBox.h"

bool openProtection(QWidget *parent, IKWDocument *document)
{
    // Returns false so that, behind an ||, one expression both explains a failure and returns it;
    // after a success it isn't run.
    const auto tell = [parent](const char *text) {
        KWMessageBox::showMessage(
            parent, QStringLiteral("提示"), QString::fromUtf8(text), KWMessageBox::Ok, KWMessageBox::Warning);
        return false;
    };
    enum { ByMachine = 1, ByCertificate };
    const QString user = QStringLiteral("admin");
    IKWDocEncryptManager *protection = document ? document->encryptManager() : nullptr;
    // Without a document or manager this is 0 and leads to the dialog, so both branches below can
    // use the manager unchecked.
    const int kind = protection ? protection->machineBindState(user) : 0;
    if (kind == ByMachine) {
        const QStringList codes = KWComputerInfo::instance()->machineCodes();
        const auto opens = [&](const QString &code) { return protection->openEncryptDoc(user, code); };
        // Stops at the first code that opens the document; an empty list counts as a failure.
        return std::any_of(codes.begin(), codes.end(), opens) || tell("该文档只能在指定的机器上打开！");
    }
    if (kind == ByCertificate) {
        IKWOESManager *providers = kwGlobal() ? kwGlobal()->oesManager() : nullptr;
        const stOESInfo *provider = providers ? providers->providerByName(QStringLiteral("Quorel")) : nullptr;
        if (!provider || !provider->oesEntries)
            return tell("文档已经进行证书加密，没有找到可用的签章组件！");
        return protection->openEncryptDoc(user, QString(), provider->oesEntries)
            || tell("文档解密失败，没有打开该文档所需的证书！");
    }
    return KWDecryptDlg(parent, document).exec() == QDialog::Accepted;
}
