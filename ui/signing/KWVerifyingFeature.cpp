/*
 * Checks the signatures of the shown document and tells the user and the host the outcome.
 * checkAll() starts a run after opening, saving or decrypting, or by the button; the manager fills
 * m_reports, and onBatchVerifyEnded() hands the result to the host, the bar and, if the user
 * asked, the dialog. m_checking marks a run, m_again asks for another after it, and m_changed says
 * that the document was altered meanwhile. While m_checking is set, m_reports is being filled and
 * must be left alone. A later change of the document voids the verdicts through forgetVerdicts().
 */
#include "ui/signing/KWVerifyingFeature.h"

#include <memory>

#include <QBoxLayout>
#include <QMenu>

#include "base/KWLog.h"
#include "document/IKWDocEncryptManager.h"
#include "document/IKWDocSignatureManager.h"
#include "document/IKWDocument.h"
#include "seal/format/ESealGM.h"
#include "seal/format/eSeal.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/panel/KWNaviPanel.h"
#include "ui/signing/KWSealingFeature.h"
#include "ui/signing/SealProviders.h"
#include "ui/signing/SignatureActions.h"
#include "ui/signing/SignatureState.h"
#include "ui/signing/VerdictBar.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/KWTools.h"

using Feature = KWVerifyingFeature;

KWCommandTable KWVerifyingFeature::commands()
{
    return {
        { "autoVerifySign", command(KWRight::None, this, &Feature::autoVerifySign) },
        { "GetDocSignsCount",
            command(KWRight::None, [this] { return signatures() ? signatures()->getSignCount() : 0; }) },
        { "SignatureItem", command(KWRight::None, this, &Feature::signatureItems) },
    };
}

KWControlTable KWVerifyingFeature::controls()
{
    return { { "ribb_btn_stamp_batch_verify",
        control(this, &Feature::triggeredBatchVerify).switchedBy("VerifySignEnable") } };
}

IKWDocSignatureManager *KWVerifyingFeature::signatures() const
{
    return document() ? document()->signatureManager() : nullptr;
}

void KWVerifyingFeature::partsMade()
{
    // Made before the test for a manager, since documentEnds() hides the bar in any case.
    m_bar = new VerdictBar;
    if (auto *column = qobject_cast<QBoxLayout *>(frame()->centralWidget()->layout()))
        column->insertWidget(0, m_bar);
    connect(m_bar, &VerdictBar::leftWithKeys, view(), qOverload<>(&QWidget::setFocus));
    connect(m_bar, &VerdictBar::detailsWanted, this, [this] { showVerdicts(view(), m_reports); });
    connect(view(), &IKWDocViewScene::rightSignMenu, this, &Feature::onRightSignMenu);
    IKWDocSignatureManager *manager = signatures();
    if (!manager)
        return;
    connect(m_bar, &VerdictBar::stopped, manager, &IKWDocSignatureManager::stopBatchVerify);
    // Progress that arrives after the run is over would replace the result in the bar, so it is
    // dropped.
    connect(manager, &IKWDocSignatureManager::updateProgress, this, [this, manager](int done) {
        if (m_checking)
            m_bar->showProgress(done, manager->getSignCount());
    });
    connect(manager, &IKWDocSignatureManager::batchVerifyEnded, this, &Feature::onBatchVerifyEnded);
    connect(
        manager, &IKWDocSignatureManager::signatureVerified, this, [this](const QString &name, bool valid) {
            emit frame()->OnModSignature(
                placeOfSeal(name), isGood(valid ? SignatureValid : SignatureInvalid));
        });
    connect(manager, &IKWDocSignatureManager::signatureChecked, this, &Feature::onSignatureChecked);
    connect(document(), &IKWDocument::docModified, this, [this](bool modified) {
        if (modified)
            forgetVerdicts();
    });
    for (auto saved : { &IKWDocument::documentSave, &IKWDocument::documentSaveAs })
        connect(document(), saved, this, &Feature::documentShown);
    connect(document(), &IKWDocument::downloadCloudFileFinished, this, &Feature::documentComplete);
    if (IKWDocEncryptManager *protection = document()->encryptManager())
        connect(protection, &IKWDocEncryptManager::decryptFinished, this, [this] {
            if (view()->document()
                && !document()->isModified()) // what the password has opened is signed, too
                documentShown();
        });
}

void KWVerifyingFeature::documentShown()
{
    if (setting("CheckSignOnOpen").toBool())
        checkAll();
}

// What shows before its end has come has its signatures only now. A check that had begun ended with the part.
void KWVerifyingFeature::documentComplete()
{
    // Cleared first, or checkAll() would take the old run as still going and only note a repeat
    // that no end signal brings.
    m_checking = false;
    if (view()->document())
        documentShown();
}

void KWVerifyingFeature::documentEnds()
{
    if (IKWDocSignatureManager *manager = signatures()) {
        // Cut off before the run is stopped: an end signal sent by the stop could otherwise start
        // the next run on a document that is closing.
        disconnect(manager, nullptr, this, nullptr);
        disconnect(document(), nullptr, this, nullptr);
        if (m_checking)
            manager->stopBatchVerify();
    }
    m_bar->hide();
}

// Hosts hear only yes or no, and no for every doubt: anybody can sign in the name of somebody else, or lay a
// sheet with other text over what is signed.
bool KWVerifyingFeature::isGood(int status) const
{
    // The pages are those of the whole document: one annotation outside the signatures on page 7
    // turns the answer for each signature to no.
    return status == SignatureValid && signatures() && signatures()->openAnnotPages().isEmpty();
}

// A changed document is no longer the one that was checked.
void KWVerifyingFeature::forgetVerdicts()
{
    // Noted before the return, so that a run in progress finds it at its end and comes back here.
    m_changed = true;
    if (m_checking || m_reports.isEmpty())
        return;
    m_reports.clear();
    // The change may have removed the last signature. Then there is nothing to check again, and
    // only unlisted ones are told of.
    if (signatures()->getSignCount() > 0)
        m_bar->showNotice(-1, QStringLiteral("文档已修改，保存后重新验证签章。"));
    else
        tellNone();
    signatures()->loadAllSignV2(providerRefs());
    view()->viewport()->update();
}

void KWVerifyingFeature::triggeredBatchVerify()
{
    frame()->onMoveaction();
    if (!signatures() || signatures()->getSignCount() == 0)
        return frame()->tell(QStringLiteral("提示"), QStringLiteral("该文档没有电子签章！") + unlistedText());
    // During a run the click only marks that the dialog is wanted at its end; no second run is
    // started.
    m_asked = true;
    if (!m_checking)
        checkAll();
}

// Whoever changes a sealed document may take the seal out of the list, so that nobody checks it.
QString KWVerifyingFeature::unlistedText() const
{
    // A count of 0 gives an empty text, which callers can append or test without a case of their
    // own.
    const int count = signatures() ? signatures()->unlistedSignCount() : 0;
    return count > 0
        ? QStringLiteral("文件中留有 %1 个签章的数据，但签章列表中没有列出：它可能已被撤销或删除，"
                         "无法证明文档内容未被修改。")
              .arg(count)
        : QString();
}

// A sheet with other text may lie over a signed page as an annotation.
QString KWVerifyingFeature::uncoveredText() const
{
    QStringList pages;
    for (const int page : signatures()->openAnnotPages())
        pages.append(QString::number(page));
    return pages.isEmpty()
        ? QString()
        : QStringLiteral("第 %1 页有批注不受任何签章保护，可能是签章之后添加的，也可能遮盖原文。")
              .arg(pages.join(QStringLiteral("、")));
}

void KWVerifyingFeature::tellNone()
{
    const QString unlisted = unlistedText();
    unlisted.isEmpty() ? m_bar->hide() : m_bar->showNotice(SignatureDoubtful, unlisted);
}

void KWVerifyingFeature::checkAll()
{
    const int count = signatures() ? signatures()->getSignCount() : 0;
    // Set while a run is in progress and cleared on a fresh start. Three calls during one run set
    // it three times but bring just one more run.
    m_again = m_checking; // what runs has begun with the document as it was
    if (m_checking)
        return;
    if (count == 0)
        return tellNone();
    KW_INFO(KWLogSign, QStringLiteral("verify %1 signatures").arg(count));
    const stOESRefs providers = providerRefs();
    if (providers.isEmpty())
        return m_bar->showNotice(-1, QStringLiteral("文档有电子签章，但签章插件没有安装，无法验证。"));
    // Set before the queued call, so that a save in between asks for a repeat instead of starting
    // a second run.
    m_checking = true;
    m_changed = false;
    m_reports.clear();
    m_bar->showProgress(0, count);
    signatures()->loadAllSignV2(providers);
    // Later: the first page is drawn first, and both need the document.
    const auto check = [this] {
        // The document may have closed or the run been given up before this is called, so both are
        // asked again.
        if (m_checking && signatures())
            signatures()->batchVerifySign(setting("OESProviderName").toString(), providerRefs(), &m_reports);
    };
    QMetaObject::invokeMethod(this, check, Qt::QueuedConnection);
}

void KWVerifyingFeature::onBatchVerifyEnded()
{
    if (!m_checking)
        return;
    m_checking = false;
    // m_checking is already false, which lets checkAll() start and clear m_again. m_asked is still
    // set, so the dialog appears after the repeated run.
    if (m_again)
        return checkAll();
    const bool asked = m_asked;
    m_asked = false;
    redrawSeals();
    // The host gets the place in the provider's list, -1 for a seal that is not in it, and not the
    // order in the document.
    for (const stSignVerifyInfo &report : qAsConst(m_reports))
        emit frame()->OnModSignature(placeOfSeal(report.sealName), isGood(report.status));
    // Comes before tellVerdicts(), so that the bar does not show results for the earlier state.
    // With m_checking false by now, forgetVerdicts() can clear the reports.
    if (m_changed) // they speak of a document that is no longer shown
        return forgetVerdicts();
    tellVerdicts();
    if (asked && !m_reports.isEmpty())
        showVerdicts(view(), m_reports);
}

// The user has checked one again, perhaps because he trusts its authority by now.
void KWVerifyingFeature::onSignatureChecked(int index, const stSignVerifyInfo &report)
{
    redrawSeals();
    // The index comes from the manager and may lie beyond the reports once a change has cleared
    // them.
    if (m_checking || index < 0 || index >= m_reports.size())
        return;
    m_reports[index] = report;
    tellVerdicts();
}

// The pages strike wrong ones out, and what the check found is marked above them.
void KWVerifyingFeature::redrawSeals()
{
    view()->reloadPages(-1);
    view()->viewport()->update();
    panel()->refreshThumbnails();
}

void KWVerifyingFeature::tellVerdicts()
{
    QString remark;
    if (signatures()->hasOpenAttachments())
        remark = QStringLiteral("附件不受签章保护，可能是签章之后添加的。");
    if (m_reports.size() > 1 && signatures()->wasFilledIn()) // a single one says so itself
        remark += QStringLiteral("签章之后填写了表单。");
    m_bar->showVerdict(m_reports, signatures()->getSignCount(), unlistedText() + uncoveredText(), remark);
}

void KWVerifyingFeature::onRightSignMenu(QPoint global, const QString &provider, bool isLast)
{
    // The place is fixed now, in page coordinates, so scrolling while the menu is open does not
    // move it to another signature.
    const QPoint place = view()->viewport()->mapFromGlobal(global);
    const int page = view()->pageAt(place);
    const QPoint point = view()->viewportToPagePoint(page, place).toPoint();
    QMenu *menu = newMenu(view());
    const auto offer = [&](const char *text, const char *hostSwitch, auto act) {
        QAction *action = menu->addAction(QString::fromUtf8(text), this, [this, page, point, act] {
            // The signature of then may be gone.
            if (kwpw_sign *signature = signatures()
                    ? signatures()->signatureAt(page, point.x(), point.y(), nullptr)
                    : nullptr)
                act(signature);
        });
        action->setEnabled(setting(hostSwitch).toBool());
        return action;
    };
    offer("签章验证", "VerifySignEnable",
        [this, provider](kwpw_sign *signature) { checkSignature(view(), signature, provider); });
    if (document()->can(KWDocAbility::VerifyOnline))
        offer("在线验证", "VerifySignEnable",
            [this, provider](kwpw_sign *signature) { checkSignature(view(), signature, provider, true); });
    // setEnabled() replaces what offer() has set, so the host's switch is asked once more, beside
    // the order and the right to edit.
    if (setting("ShowDeleteSign").toBool())
        offer(isLast ? "撤销签章" : "撤销签章（请先撤销后面的签章）", "DeleteSignEnable",
            [this, provider](kwpw_sign *signature) { revokeSignature(view(), signature, provider); })
            ->setEnabled(isLast && setting("DeleteSignEnable").toBool() && frame()->hasRight(KWRight::Edits));
    menu->popup(global);
}

// For hosts: XML of one line an element. -1: all signatures.
QString KWVerifyingFeature::signatureItems(int index)
{
    if (!signatures())
        return QString();
    // A list of its own, so m_reports and the bar keep the state of the last run. It is filled
    // when the call without a thread returns, and it covers all signatures even when one index is
    // asked for.
    QVector<stSignVerifyInfo> reports;
    signatures()->batchVerifySignNoThread(setting("OESProviderName").toString(), providerRefs(), &reports);
    view()->reloadPages(-1);
    const bool strangers = document()->can(KWDocAbility::HoldSealsOfStrangers);
    const QString root = QStringLiteral("Signature_") + QLatin1String(document()->format().name);
    QString xml = QStringLiteral("<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<%1>\n").arg(root);
    QStringList doubts;
    const auto add = [&](const char *name, const QString &value) {
        // Quotes need no escape in element text and are put back. Both values go in with one arg()
        // call, so a %1 inside a value stays as it is.
        xml += QStringLiteral("<%1>%2</%1>\n")
                   .arg(QLatin1String(name),
                       value.toHtmlEscaped().replace(QLatin1String("&quot;"), QLatin1String("\"")));
    };
    for (int i = 0; i < reports.size(); ++i) {
        const stSignVerifyInfo &report = reports[i];
        const std::unique_ptr<eSeal> seal(ESealGM::createSealByData(report.sealData));
        // An index beyond the list leaves the root element without items. Signatures skipped here
        // are not told as doubts either.
        if ((index != -1 && index != i) || (!seal && !strangers))
            continue;
        // Other programs leave no more than a certificate in a PDF document.
        const QByteArray signer = seal ? QByteArray::fromStdString(seal->getSignerName())
                                       : signerOf(report).toUtf8();
        xml += QStringLiteral("<Item>\n");
        add("SignatureName", seal ? QString::fromStdString(seal->getName()) : QString());
        // Where seals of strangers are not held, the signer is given as Base64 of its UTF-8 bytes,
        // so "A" becomes "QQ=="; otherwise it is plain text.
        add("SignatureSigner", QString::fromUtf8(strangers ? signer : signer.toBase64()));
        add("SignatureSealId", seal ? QString::fromStdString(seal->getEsID()) : QString());
        add("SignatureDate", report.signTime);
        add("SignatureSealType", seal ? QString::number(seal->getType()) : QString());
        add("SignatureVerify", isGood(report.status) ? QStringLiteral("True") : QStringLiteral("False"));
        xml += QStringLiteral("</Item>\n");
        if (!isGood(report.status))
            doubts.append(report.message);
    }
    if (!doubts.isEmpty())
        tellHost(frame(), doubts.join(QLatin1Char('\n')));
    return xml + QStringLiteral("</%1>\n").arg(root);
}
