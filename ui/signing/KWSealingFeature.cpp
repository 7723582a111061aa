/*
 * Seals and signs the open document, started by buttons, by a host's commands, or by a stamp or
 * kept place on the page. The button ways pass mayBegin(), get a seal from a dialog or a provider
 * and hand it to place(), which arms the tool; a stamp or kept place goes straight to the
 * signature manager. lockKey() ends the session with the provider. Once a signature is in,
 * storeSigned() saves the document and tellSealed() reports it, held back while a save or a host's
 * step runs. Dialogs and providers may outlast the document, so the steps after them look for it
 * again.
 */
#include "ui/signing/KWSealingFeature.h"

#include <QMenu>
#include <QEvent>
#include <QPointer>
#include <QProcess>

#include <algorithm>

#include "base/KWLog.h"
#include "base/KWPaths.h"
#include "base/PictureFile.h"
#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocSignatureManager.h"
#include "document/IKWDocument.h"
#include "engine/table/oes_entries.h"
#include "ui/annot/KWDocViewModAnnot.h"
#include "ui/annot/KWAnnotFeature.h"
#include "ui/annot/KWMaskFeature.h"
#include "ui/frame/EditGate.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/signing/KWDigitalSignDlg.h"
#include "ui/signing/KWDocViewSignature.h"
#include "ui/signing/KWPlatformSignatureDlg.h"
#include "ui/signing/KWSignatureDlg.h"
#include "ui/signing/KWVerifyingFeature.h"
#include "ui/signing/SealProviders.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

using Feature = KWSealingFeature;

static const QString title = QStringLiteral("提示");

KWCommandTable KWSealingFeature::commands()
{
    return {
        { "setSealId",
            command(KWRight::None,
                [this](const QString &id) {
                    if (IKWDocSignatureManager *manager = document() ? document()->signatureManager()
                                                                     : nullptr)
                        manager->setBoundSealId(id);
                }) },
        { "ShowSignDlg",
            command(KWRight::None,
                [this](int kind) {
                    // The command itself asks for no right, so the two kinds that seal are checked
                    // here. Kind 2 verifies and needs none.
                    const bool seals = kind == 0 || kind == 1;
                    if (seals && !(document() && isPermitted(document(), KWRight::Signs)))
                        return false;
                    // True means that the kind is known and was started. A user who then cancels
                    // does not turn it into false.
                    switch (kind) {
                    case 0:
                        triggeredCrossSignStamp();
                        return true;
                    case 1:
                        triggeredSignStamp();
                        return true;
                    case 2:
                        frame()->feature<KWVerifyingFeature>()->triggeredBatchVerify();
                        return true;
                    }
                    return false;
                }) },
    };
}

KWControlTable KWSealingFeature::controls()
{
    // The tools 5, 6 and 7 are the numbers that sealByDialog() and triggeredHandWritingSign() give
    // to place(); change them in both spots. The digital signature is built without this helper
    // because it arms no tool.
    const auto signs = [this](void (Feature::*slot)(), int tool, const char *setting) {
        return control(this, slot).isTool(tool).needs(KWRight::Signs).switchedBy(setting);
    };
    return {
        { "ribb_btn_stamp_sign", signs(&Feature::triggeredSignStamp, 5, "SealSignEnable") },
        { "ribb_btn_stamp_ukey_sign", signs(&Feature::triggeredSignStamp, 5, "SealSignEnable") },
        { "ribb_btn_stamp_cross_page_sign", signs(&Feature::triggeredCrossSignStamp, 6, "CrossSignEnable") },
        { "ribb_btn_stamp_handwriting_sign",
            signs(&Feature::triggeredHandWritingSign, 7, "HandWriteSignEnable") },
        { "ribb_btn_stamp_tlkey_sign", signs(&Feature::triggeredTlKeySign, -1, "TlKeySignEnable") },
        { "ribb_btn_stamp_tlscan_sign", signs(&Feature::triggeredTlScanSign, 8, "TlScanSignEnable") },
        { "ribb_btn_stamp_digital_sign",
            control(this, &Feature::triggeredDigitalSign)
                .needs(KWRight::Signs)
                .switchedBy("SealSignEnable") },
        { "ribb_btn_stamp_cfg_set", control(this, &Feature::triggeredSetCfg) },
    };
}

void KWSealingFeature::updateControls(int parts)
{
    // The same ability that triggeredDigitalSign() tests, so the button is off where the click
    // would be refused.
    if (parts & Controls::Rights)
        frame()->updateControlProp(QStringLiteral("ribb_btn_stamp_digital_sign"),
            QStringLiteral("enabled_format"), document()->can(KWDocAbility::SignWithoutSeal),
            QStringLiteral("enabled"));
}

void KWSealingFeature::partsMade()
{
    connect(view(), &IKWDocViewScene::startUseSign, this, &Feature::onStartUseSign);
    connect(view(), &IKWDocViewScene::rightAnnotMenu, this, &Feature::onRightAnnotMenu);
    auto *placing = view()->findChild<KWDocViewSignature *>();
    // However the placing ends, the provider is logged out.
    connect(placing, &KWDocViewSignature::placingEnded, this, &Feature::lockKey);
    // A seal set by hand is stored at once, while addSignatureSuccess arrives later through the
    // queue. m_stored counts the seals that are already taken care of: it goes from 0 to 1 here,
    // and onAddSignatureSuccess() takes it back to 0 instead of saving a second time.
    connect(placing, &KWDocViewSignature::sealed, this, [this] {
        ++m_stored;
        storeSigned();
    });
    IKWDocSignatureManager *signatures = document()->signatureManager();
    if (!signatures)
        return;
    // Queued: the manager is in the middle of its work when it tells.
    connect(signatures, &IKWDocSignatureManager::addSignatureSuccess, this, &Feature::onAddSignatureSuccess,
        Qt::QueuedConnection);
    for (auto failed :
        { &IKWDocSignatureManager::addSignatureFail, &IKWDocSignatureManager::deleteSignatureFail })
        connect(signatures, failed, this, &Feature::onFailure, Qt::QueuedConnection);
    // Not queued, unlike the others. The host gets the seal's index, not its name.
    connect(signatures, &IKWDocSignatureManager::deleteSignatureSuccess, this,
        [this](const QString &name) { emit frame()->OnDelSignature(placeOfSeal(name)); });
}

// The index of the seal in the current provider's list, which is what the host is told. The second
// part of each entry is compared with the name. If two seals share a name the first one counts;
// without a provider or a match it is -1.
int placeOfSeal(const QString &name)
{
    const stOESInfo *provider = sealProviders() ? sealProviders()->currentProvider() : nullptr;
    for (int i = 0; provider && i < provider->seals.size(); ++i) {
        if (QString::fromUtf8(provider->seals[i].second) == name)
            return i;
    }
    return -1;
}

// Logs out of the provider and takes back the "ScanSign" mark that sealByPlatform() sets. Paths
// that end without a seal on the page call it too, so that the next sealing starts with a new
// login.
void KWSealingFeature::lockKey()
{
    sealProviders()->logoutProvider();
    sealProviders()->setCustomField(QStringLiteral("ScanSign"), QStringLiteral("false"));
}

// The next customer of a host must not find the last one's name on the pad.
void KWSealingFeature::documentEnds()
{
    if (m_isWriting)
        sealProviders()->giveUp();
}

// It may also call him before the last one has finished.
bool KWSealingFeature::eventFilter(QObject *watched, QEvent *event)
{
    // The filter sits on the frame just while handWrite() waits. A frame that hides while no host
    // is calling leaves the writing alone, and the event is passed on in either case.
    if (event->type() == QEvent::Hide && m_isWriting && isHostCalling())
        sealProviders()->giveUp();
    return KWFrameFeature::eventFilter(watched, event);
}

// What the signatures that are there say to one more. Nobody types a PIN for a document that takes no seal.
bool KWSealingFeature::mayFollowOthers()
{
    IKWDocSignatureManager *signatures = document()->signatureManager();
    // A refusal is final and is told without a question. The records are looked at only if there
    // is none.
    const QString refusal = signatures->signingRefusal();
    if (!refusal.isEmpty()) {
        frame()->tell(title, refusal);
        return false;
    }
    // One question at most: the first signature that failed is named, and the answer holds for the
    // rest. With the states valid, invalid and changed, the user is asked about the second and not
    // about the third.
    for (int i = 0; i < signatures->recordCount(); ++i) {
        const stSignInfo record = signatures->recordAt(i);
        if (record.status != SignatureInvalid && record.status != SignedContentChanged)
            continue;
        KWMessageBox question(frame(), title,
            QStringLiteral("文档已有的签章“%1”没有通过验证。\n仍要在这个文档上盖章吗？")
                .arg(record.ownerName),
            KWMessageBox::Yes | KWMessageBox::No, KWMessageBox::Warning);
        return question.exec() == KWMessageBox::Yes;
    }
    return true;
}

// Asked later, the user would give up a seal that already stands on the page.
bool KWSealingFeature::mayShowMasked()
{
    // Without the mask feature there is nothing to object. The document is looked up between the
    // two questions, because the first may stay open long enough for it to be closed.
    auto *masks = frame()->feature<KWMaskFeature>();
    const QPointer<Feature> alive(this);
    return (!masks || masks->maySeal()) && alive && document()
        && frame()->feature<KWAnnotFeature>()->maySeal() && alive && document();
}

// A signature covers what is saved.
bool KWSealingFeature::isSaved()
{
    if (!document()->isModified())
        return true;
    const QPointer<Feature> alive(this);
    KWMessageBox question(frame(), title, QStringLiteral("文档已经修改，请先保存然后签章"),
        KWMessageBox::Yes | KWMessageBox::No, KWMessageBox::Question);
    question.setButtonText(KWMessageBox::Yes, QStringLiteral("立即保存"));
    question.setButtonText(KWMessageBox::No, QStringLiteral("稍后保存"));
    question.setDefaultButton(KWMessageBox::Yes);
    // The user's yes is not enough: he needs the right to save, the save must succeed, and the
    // document must be unmodified afterwards. A yes from here also means that a document is still
    // open, which mayBegin() relies on.
    return question.exec() == KWMessageBox::Yes && alive && document() && frame()->SaveRight()
        && frame()->save() && alive && document() && !document()->isModified();
}

// Nobody shall sign what he has not seen.
bool KWSealingFeature::maySealAsShown()
{
    const QPointer<Feature> alive(this);
    bool stopped = false;
    const QString doubt = document()->signatureManager()->sealingDoubt(&stopped);
    // A stopped check counts as a no, even if it left no doubt in words.
    if (stopped || !alive || !document())
        return false;
    if (doubt.isEmpty())
        return true;
    KWMessageBox question(frame(), title,
        doubt + QStringLiteral("，盖章后验证会提示“签章存疑”。\n仍要盖章吗？"),
        KWMessageBox::Yes | KWMessageBox::No, KWMessageBox::Warning);
    return question.exec() == KWMessageBox::Yes && alive && document();
}

// The hand tool, the right, a saved document and a provider.
bool KWSealingFeature::mayBegin(bool byHand)
{
    // The hand tool comes back before the first check, so a refused start also drops the tool that
    // was in use.
    frame()->onMoveaction();
    if (!document() || !document()->signatureManager()
        || !isPermitted(document(), KWRight::Signs)) // hosts begin it, too
        return false;
    // Handwriting is refused for remote files even where SealRemoteFile is granted; that ability
    // opens the way for the other seals alone.
    if (document()->isCloudFile() && (byHand || !document()->can(KWDocAbility::SealRemoteFile))) {
        frame()->tell(title, QStringLiteral("远程文档不支持签章！"));
        return false;
    }
    const QPointer<Feature> alive(this);
    // The questions come before the providers are loaded, so a no costs no login. mayShowMasked()
    // says yes only while a document is open, which lets isSaved() use it unchecked.
    if (!mayFollowOthers() || !alive || !mayShowMasked() || !alive)
        return false;
    if (!isSaved() || !maySealAsShown())
        return false;
    // Kept in a variable because the document must be checked before the failure can be told.
    const bool loaded = sealProviders()->loadProviders() == 0;
    if (!alive || !document()) // closed while a provider was waited for, here and below
        return false;
    if (!loaded) {
        frame()->tell(title, QStringLiteral("签章插件没有安装或安装失败！"));
        return false;
    }
    sealProviders()->setFileType(document()->docType());
    return alive && document();
}

// The given word names what was not found and is filled in twice, since arg() replaces each %1 in
// the text. The hint about test seals is added if the program for them is installed.
void KWSealingFeature::tellNoSeal(const QString &missing)
{
    if (sealProviders()->lastErrorCode() == OES_NO_ANSWER)
        return; // the user knows
    const QString maker = getProgramPath(QStringLiteral("softseal"));
    QString text = QStringLiteral("没有找到可用的%1。\n如果您的%1在 UKey 中，请插入后再试。").arg(missing);
    if (!maker.isEmpty())
        text += QStringLiteral("\n\n只想先试一试？在终端中运行下面的程序并设置钥匙密码，就会得到测试印章。"
                               "它仅供试用，没有法律效力。\n%1")
                    .arg(maker);
    frame()->tell(title, text);
}

void KWSealingFeature::sealByDialog(bool crossPage)
{
    const QPointer<Feature> alive(this);
    if (!mayBegin())
        return;
    // Checked before the dialog is built, so a document of one page does not reach the provider
    // for a seal that cannot be split.
    if (crossPage && document()->pageCount() < 2)
        return frame()->tell(title, QStringLiteral("签盖骑缝章的文档页数不能小于2页!"));
    // Building the dialog may already wait for the provider, so the document is checked before the
    // dialog is asked anything.
    KWSignatureDlg dialog(crossPage, true, document()->can(KWDocAbility::ChooseSealProvider), frame());
    if (!alive || !document())
        return;
    if (dialog.isReady() == 0)
        return tellNoSeal();
    dialog.setSignDocument(document()->pageCount());
    if (dialog.exec() != QDialog::Accepted || !alive || !document())
        return;
    place(dialog.selectedSeal(), crossPage ? CrossPageSealTool : SealTool, crossPage ? 6 : 5);
}

// Arms the tool with a seal. A picture in one of the two forms is enough; with neither the seal is
// refused, and the key is locked here because no placing will begin whose end would do it.
void KWSealingFeature::place(const stSealData &seal, int mouseMode, int tool)
{
    if (seal.sealImage.isEmpty() && seal.sealImageBase64.isEmpty()) {
        const QPointer<Feature> alive(this);
        lockKey();
        if (alive)
            frame()->tell(title, QStringLiteral("印章图片无法读取，不能盖章。"));
        return;
    }
    // The layer gets the seal first, so that the tool does not start with the one before.
    view()->layer<KWDocViewSignature>()->setSealData(seal);
    frame()->setTool(mouseMode, tool);
}

void KWSealingFeature::triggeredHandWritingSign()
{
    const QPointer<Feature> alive(this);
    IKWOESManager *manager = sealProviders();
    KWOESTexts texts;
    if (!mayBegin(true))
        return;
    // From here to the reset below, documentEnds() and eventFilter() may call giveUp() on the pad.
    m_isWriting = true;
    frame()->installEventFilter(this);
    const bool written = manager->handWrite(manager->currentProvider(), &texts);
    // If the feature is gone, neither the frame nor the flag may be touched.
    if (!alive)
        return;
    frame()->removeEventFilter(this);
    // Reset before the result is looked at, so that a cancelled writing also ends this state.
    m_isWriting = false;
    if (!written || !document())
        return;
    // Positions in the provider's texts. Height has no number of its own and follows Width as 6.
    enum { Id, Name, Picture = 3, Width = 5, Height, Seal = 12 };
    // Reads up to the first zero byte. The id is therefore also kept as raw bytes below.
    const auto text = [&](int index) { return QString::fromUtf8(texts[size_t(index)].constData()); };
    stSealData seal;
    seal.oesEntries = manager->currentProvider()->oesEntries;
    seal.providerName = manager->currentProvider()->name;
    seal.sealIdBytes = texts[Id];
    seal.sealIdText = text(Id);
    seal.sealName = text(Name);
    seal.sealImageBase64 = text(Picture);
    seal.sealDataBase64 = text(Seal);
    // A text that is no number gives 0.
    seal.widthMM = seal.widthMMCopy = text(Width).toFloat();
    seal.heightMM = seal.heightMMCopy = text(Height).toFloat();
    seal.placementMode = PlacedAgain;
    place(seal, SealTool, 7);
}

void KWSealingFeature::sealByPlatform(bool byKey)
{
    const QPointer<Feature> alive(this);
    if (!mayBegin())
        return;
    // A reference to the member, so the new dialog is kept there. Each way has one dialog, which
    // is made at its first use and then reused.
    KWPlatformSignatureDlg *&dialog = byKey ? m_byKey : m_byPerson;
    if (!dialog) {
        dialog = new KWPlatformSignatureDlg(
            frame(), document()->can(KWDocAbility::ChooseSealProvider), byKey); // as the dialog for seals
        // Connected where the dialog is made. Connected at each call, the second sealing would run
        // placeByPlatform() twice.
        connect(dialog, &KWPlatformSignatureDlg::InitDataFinish, this,
            [this, made = dialog] { placeByPlatform(made); });
    }
    sealProviders()->setCustomField(QStringLiteral("ScanSign"), QStringLiteral("true"));
    if (!alive || !document())
        return;
    // Set at each call, since the kept dialog may still hold an older page count. prepare() then
    // emits InitDataFinish, and the sealing goes on in placeByPlatform().
    dialog->setPageCount(document()->pageCount());
    dialog->prepare();
}

// Runs when the platform has answered. With no seals the dialog is not shown at all, and the
// cross-page settings are tested after it was accepted. Each outcome but a chosen seal ends in
// lockKey(); a chosen one keeps the login, because the placing still needs it.
void KWSealingFeature::placeByPlatform(KWPlatformSignatureDlg *dialog)
{
    const QPointer<Feature> alive(this);
    const bool chosen = document() && dialog->sealCount() > 0 && dialog->exec() == QDialog::Accepted && alive
        && document() && dialog->crossSignParams(frame());
    if (chosen && alive && document())
        place(dialog->selectedSeal(), dialog->isCrossPage() ? CrossPageSealTool : SealTool,
            dialog->isCrossPage() ? 6 : 5);
    else if (alive)
        lockKey();
}

void KWSealingFeature::triggeredDigitalSign()
{
    const QPointer<Feature> alive(this);
    if (!mayBegin())
        return;
    // Providers sign the digest of a package there, which PDF has no sound form for.
    if (!document()->can(KWDocAbility::SignWithoutSeal))
        return frame()->tell(title, QStringLiteral("本软件不能对 PDF 文档进行数字签名，请使用电子签章。"));
    // Asking for certificates may wait for a provider, so the answer is kept until the document
    // has been checked.
    const bool mayChoose = sealProviders()->hasCertificates();
    if (!alive || !document())
        return;
    if (!mayChoose)
        return tellNoSeal(QStringLiteral("签名证书"));
    KWDigitalSignDlg dialog(frame());
    if (!alive || !document() || dialog.exec() != QDialog::Accepted || !alive || !document())
        return;
    QString certificate;
    // Without a selected provider nothing is signed, but the key is locked all the same.
    if (ofd_sign_interface *provider = dialog.selectedProvider(&certificate))
        document()->signatureManager()->digitalSign(provider, certificate);
    lockKey();
}

void KWSealingFeature::triggeredSetCfg()
{
    frame()->onMoveaction();
    const QString tools = getProgramPath(QStringLiteral("yPlatformTools"));
    // Started detached, so the program goes on when this one ends. A program that is not found and
    // one that does not start give the same message.
    if (tools.isEmpty() || !QProcess::startDetached(tools, { QStringLiteral("ymaincfg") }))
        frame()->tell(title, QStringLiteral("管理中心没有安装或无法启动。"));
}

// A stamp that was just set down becomes a seal: made of its picture, or one that the user chooses. One that
// stays unsigned goes again: nobody wanted it so.
void KWSealingFeature::onStartUseSign(
    int page, QPoint place, kwpw_annot *annotation, const stMakeSealData &picture)
{
    const QPointer<Feature> alive(this);
    IKWDocSignatureManager *signatures = document() ? document()->signatureManager() : nullptr;
    if (!signatures)
        return;
    stSealData seal;
    // The refused branches do not return: they fall through to the end, where the stamp is removed
    // and the key locked. Just a closed document returns at once, as there is nothing left to
    // tidy.
    if (!mayShowMasked()) { // he goes another way
    } else if (sealProviders()->loadProviders() != 0) {
        if (alive)
            frame()->tell(title, QStringLiteral("签章插件没有安装或安装失败！"));
    } else if (!alive || !document()) {
        return;
    } else if (picture.makeFromPicture) {
        if (sealProviders()->makeSealData(picture, &seal) && alive && document()) {
            // Handed over as a function, so the question is put when the signing gets to it and
            // not now.
            seal.mayBeDoubtful = [this] { return view()->layer<KWDocViewSignature>()->mayBeDoubtful(); };
            signatures->addSignature(page, place.x(), place.y(), seal, 0);
        }
    } else if (signStamp(page, place, annotation)) {
        // The stamp is now part of the signature. The null keeps it from being deleted below.
        annotation = nullptr;
    }
    if (!alive || !document())
        return;
    const QList<stAnnotProp> there = document()->annotManager()->loadAnnot(
        page); // a host may have deleted it
    // Compares handles with the page's present annotations. The old pointer itself may no longer
    // be valid and is not followed.
    const auto isStamp = [annotation](const stAnnotProp &each) { return each.handle == annotation; };
    if (annotation && std::any_of(there.begin(), there.end(), isStamp)
        && document()->annotManager()->deleteAnnot(annotation))
        document()->changeDocStatus(false); // as it was: only a saved document gets such a stamp
    lockKey();
    view()->reloadPages(page);
}

// Lets the user choose a seal for a stamp that is already on the page. True means that the
// signature took over the annotation; on each false the caller still has to remove it.
bool KWSealingFeature::signStamp(int page, QPoint place, kwpw_annot *annotation)
{
    const QPointer<Feature> alive(this);
    KWSignatureDlg dialog(false, true, document()->can(KWDocAbility::ChooseSealProvider), frame());
    if (!alive || !document())
        return false;
    if (dialog.isReady() == 0) {
        tellNoSeal();
        return false;
    }
    // The stamp has fixed the place already, so the dialog does not ask for one.
    dialog.leaveOutPlaces();
    if (dialog.exec() != QDialog::Accepted || !alive || !document())
        return false;
    // The seal takes the size of the stamp. It is converted to millimetres and cut to whole ones,
    // so 41.8 becomes 41.
    const QRectF rect = document()
                            ->annotManager()
                            ->getAnnotProperty(annotation, AnnotProperty::Rect)
                            .toRectF();
    stSealData seal = dialog.selectedSeal();
    return document()->signatureManager()->addSignatureWithAnnot(page, place.x(), place.y(), seal, annotation,
        int(document()->pxConvertToMM(rect.width())), int(document()->pxConvertToMM(rect.height())));
}

// The place that was kept for a seal has a menu of its own.
void KWSealingFeature::onRightAnnotMenu(QPoint global, int type)
{
    if (type != AnnotPreSeal)
        return;
    // The place is worked out now and copied into the actions. By the time one is chosen, the view
    // may have been scrolled.
    const QPoint place = view()->viewport()->mapFromGlobal(global);
    const int page = view()->pageAt(place);
    const QPointF point = view()->viewportToPagePoint(page, place);
    QMenu *menu = newMenu(view());
    // Stays visible but greyed out for a user who may not sign.
    menu->addAction(QStringLiteral("应用签名"), this, [this, page, point] { usePreSeal(page, point); })
        ->setEnabled(frame()->hasRight(KWRight::Signs));
    menu->addAction(QStringLiteral("删除"), this, [this, page, point] {
        // popup() below does not wait, so the document and the right are checked when the entry is
        // chosen, not when the menu opens.
        const QPointer<Feature> alive(this);
        if (document() && mayEdit(window(), document(), KWRight::Annotates) && alive && document()
            && document()->annotManager()->deleteAnnot(point.x(), point.y(), page))
            view()->reloadPages(page);
    });
    menu->popup(global);
}

void KWSealingFeature::usePreSeal(int page, QPointF point)
{
    const QPointer<Feature> alive(this);
    if (!mayBegin() || !alive)
        return;
    IKWDocAnnotManager *annots = document()->annotManager();
    QRectF rect;
    int type = 0;
    // Looked up after the questions of mayBegin(), during which the page may have changed. Another
    // type at this point means that the kept place is gone.
    kwpw_annot *placeholder = annots->annotAt(point.x(), point.y(), page, &rect, &type);
    if (!placeholder || type != AnnotPreSeal)
        return;
    // The place names its seal by id, so the user is not asked for one; the provider's list must
    // hold it.
    const QString id = annots->getAnnotParam(placeholder, QStringLiteral("sealID"));
    sealProviders()->loadSealList(sealProviders()->currentProvider());
    stSealData seal;
    const bool found = takeSeal(id.toUtf8(), &seal);
    if (!alive || !document())
        return;
    if (!found)
        return frame()->tell(
            title, QStringLiteral("未找到指定印章，应用签名失败\n这里要盖编号（ID）为“%1”的印章。").arg(id));
    // Up to here nothing on the page has changed, so a refused seal leaves the place as it was.
    if (const QString wrong = whyNotToday(seal); !wrong.isEmpty())
        return frame()->tell(title, wrong);
    if (!annots->deleteAnnot(placeholder)) // later it would break the signature
        return;
    // The annotation that may be selected has just been deleted.
    view()->layer<KWDocViewModAnnot>()->clearSelection();
    seal.mayBeDoubtful = [this] { return view()->layer<KWDocViewSignature>()->mayBeDoubtful(); };
    const bool done = document()->signatureManager()->addSignature(page, rect.left(), rect.top(), seal, 0);
    if (!alive || !document())
        return;
    // The place was removed before the signing, so after a failure it is built again at the same
    // rectangle and with the same id. The user can then simply try once more.
    if (!done) { // the place stays kept
        PreSealPlacement kept;
        kept.id = seal.sealIdText;
        kept.name = seal.sealName;
        kept.widthMM = int(seal.widthMM);
        kept.heightMM = int(seal.heightMM);
        kept.seal = QPixmap::fromImage(pictureOf(seal.sealImage));
        if (annots->addPreSealAnnot(
                rect.topLeft().toPoint(), page, kept, int(rect.width()), int(rect.height())))
            document()->changeDocStatus(false); // the next try needs no saving
    }
    lockKey();
    view()->reloadPages(page);
}

// Runs one step of a host with storing and telling held back. The flag falls before the queued
// call runs, and if the host starts another step first, tellSealed() finds it set again and waits
// for the end of that one.
bool KWSealingFeature::signForHost(const std::function<bool()> &step)
{
    const QPointer<Feature> alive(this);
    m_signsForHost = true;
    const bool done = step();
    if (alive) {
        m_signsForHost = false;
        QMetaObject::invokeMethod(
            this, &Feature::tellSealed, Qt::QueuedConnection); // another step may follow
    }
    return done;
}

// Signed is what is stored.
void KWSealingFeature::storeSigned()
{
    // Nothing is saved during a host's step, for an unmodified document, or for a remote one that
    // has no address to save to.
    if (m_signsForHost || !document() || !document()->isModified()
        || (document()->isCloudFile() && !frame()->hasSaveAddress()))
        return;
    const QPointer<Feature> alive(this);
    // A count and not a flag: saving may let events through, and a second seal can start a save of
    // its own inside this one. tellSealed() stays silent until the outer save has ended too.
    ++m_storing;
    frame()->save(); // tells what went wrong; the document then stays modified
    if (!alive)
        return;
    --m_storing;
    tellSealed();
}

// A host that hears of a seal goes on with the document at once: by then it is stored.
void KWSealingFeature::tellSealed()
{
    const QPointer<Feature> alive(this);
    // The conditions are tested before each name, because the host may close the document or begin
    // a new step while it handles the signal. The name leaves the list before the signal goes out,
    // so a nested call does not report it twice.
    while (alive && document() && m_storing == 0 && !m_signsForHost && !m_sealed.isEmpty())
        emit frame()->OnAddSignature(placeOfSeal(m_sealed.takeFirst()));
}

void KWSealingFeature::onAddSignatureSuccess(const QString &sealName)
{
    const QPointer<Feature> alive(this);
    m_sealed.append(sealName);
    // A count above 0 means that the sealed signal has already stored this one. A seal that came
    // without that signal, such as one for a kept place, is stored here.
    if (m_stored > 0)
        --m_stored;
    else
        storeSigned();
    if (alive)
        tellSealed();
}

void KWSealingFeature::onFailure(const QString &reason)
{
    // The manager reports a user's own cancelling as a failure with exactly this text, and he need
    // not be told of it. If the wording changes there, it has to change here.
    if (document() && reason != QStringLiteral("使用者主动取消"))
        frame()->tell(title, reason);
}
