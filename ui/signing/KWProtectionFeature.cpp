/*
 * Puts a protection on the open document, by password or bound to the machine, or takes it off,
 * through the document's encrypt manager. Both controls lead to one slot: it has an existing
 * protection opened, runs the dialog, applies the chosen mode and then updates the tab's mark and
 * the status tip. The document may be closed while a dialog is up, so it is looked up again after
 * each one.
 */
#include "ui/signing/KWProtectionFeature.h"

#include <QPointer>

#include "document/IKWDocEncryptManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/EditGate.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/signing/KWEncryptDlg.h"
#include "ui/signing/OpenProtection.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/KWNavigationBar.h"
#include "ui/widgets/KWTitleBar.h"
#include "ui/widgets/KWTitleBarTabItem.h"
#include "ui/widgets/KWTools.h"

KWControlTable KWProtectionFeature::controls()
{
    const KWControl protects = control(this, &KWProtectionFeature::on_appmenu_docEncrypt_clicked)
                                   .needs(KWRight::Protects);
    return { { "ribb_menu_encrypt", protects }, { "ribb_btn_stamp_encrypt", protects } };
}

void KWProtectionFeature::on_appmenu_docEncrypt_clicked()
{
    const QString user = QStringLiteral("admin");
    const QPointer<KWProtectionFeature> alive(this);
    IKWDocEncryptManager *protection = document() ? document()->encryptManager() : nullptr;
    if (!protection)
        return;
    // Who changes a protection opens it first.
    if (protection->docEncryptArea() != 0 && !protection->isOpened(user)) {
        if (!openProtection(frame(), document()) || !alive || !document())
            return;
        // The pages are drawn again now that the protection is open, before the dialog comes up
        // over them.
        view()->reloadPages(-1);
    }
    KWEncryptDlg dialog(frame(), document());
    // The right is checked after the dialog, at the moment of the change. That check can take time
    // as well, hence the second look at the document.
    if (dialog.exec() != QDialog::Accepted || !alive || !document()
        || !mayEdit(window(), document(), KWRight::Protects) || !alive || !document())
        return;
    const bool removes = dialog.encryptMode() == KWEncryptDlg::Remove;
    const bool binds = dialog.encryptMode() == KWEncryptDlg::ThisMachine;
    // One field of the dialog carries either the password or the machine code; binds tells the
    // manager which of them it gets.
    const bool done = removes
        ? protection->decryptDocByPwd(user)
        : protection->encryptDocByPwd(user, dialog.passwordOrMachineCode(), binds, dialog.pageRange());
    if (!done)
        return frame()->tell(QStringLiteral("提示"),
            removes     ? QStringLiteral("文档解密失败！")
                : binds ? QStringLiteral("绑定机器失败！")
                        : QStringLiteral("文档口令加密失败！"));
    const int protectedMark = 2;
    // A frame without a tab gets no mark, but the tip still appears.
    if (KWTitleBarTabItem *tab = window()->titleBar()->navigationBar()->findItem(frame()))
        removes ? tab->removeFlags(protectedMark) : tab->addFlags(protectedMark);
    showStatusTip(
        removes ? QStringLiteral("已解除加密，保存后生效") : QStringLiteral("已加密，保存后生效"), frame());
}
