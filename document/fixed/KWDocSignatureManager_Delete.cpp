/*
 * Withdraws seals and deletes signatures from the open document, singly or all at once. Single
 * deletions end in deleteSignatureEx, which notes the seal's name, deletes through the engine
 * inside askProviders, takes the annotation off the page and calls follow so that m_records
 * matches what is left. Success is signalled last, when records and document status are up to
 * date. This object may be gone when askProviders returns, so a QPointer is tested before members
 * are touched again.
 */
#include "document/fixed/KWDocSignatureManager.h"

#include <QPointer>

#include "base/KWLog.h"
#include "document/fixed/KWFixedDocument.h"
#include "document/fixed/SignatureProvider.h"
#include "document/model/KWEngine.h"
#include "engine/table/oes_entries.h"

static const QString revoking = QStringLiteral("正在撤销签章，请稍候");

// True only if the provider's entry answers 0. Without a document, signature or entry table it
// returns false silently, while an empty signed value also emits deleteSignatureFail.
bool KWDocSignatureManager::cancelSeal(kwpw_sign *signature, const QString &, const stSealData &provider)
{
    const ofd_sign_interface *entries = provider.oesEntries;
    if (!handle() || !signature || !entries)
        return false;
    const QByteArray value = signedValueOf(signature);
    if (value.isEmpty()) {
        emit deleteSignatureFail(QStringLiteral("获取印章失败！"));
        return false;
    }
    const auto bytes = reinterpret_cast<const unsigned char *>(value.constData());
    // Where the V4 entry exists its answer is final: a failure there does not fall back to the
    // older entry, which takes no session.
    if (entries->OESV4_CancelSeal)
        return entries->OESV4_CancelSeal(entries->session, bytes, value.size()) == 0;
    return entries->OES_CancelSeal && entries->OES_CancelSeal(bytes, value.size()) == 0;
}

QString KWDocSignatureManager::deleteSignature(
    int page, int x, int y, const stSealData &provider, bool useProvider)
{
    KW_DEBUG(KWLogSign, QStringLiteral("deleteSignature(%1,%2,%3) start").arg(page).arg(x).arg(y));
    return deleteSignatureEx(signatureAt(page, x, y, nullptr), provider, useProvider);
}

QString KWDocSignatureManager::deleteLastSignature(const stSealData &provider, bool useProvider)
{
    return deleteSignatureEx(kwEngine()->get_last_sign(handle()), provider, useProvider);
}

// The annotation that shows the signature. The engine knows those of loaded pages only.
kwpw_annot *KWDocSignatureManager::stampOf(kwpw_sign *signature)
{
    const kwpw_ops *engine = kwEngine();
    if (kwpw_stamp *place = engine->sign_first_stamp(handle(), signature))
        m_document->d->getPageData(engine->stamp_get_page_no(handle(), place));
    return engine->sign_get_annot(handle(), signature);
}

// Returns "true" on success, an empty string if sign is not in the document or this object has
// gone, and otherwise the reason. A refusal by the user is returned as a reason but not signalled
// as a failure.
QString KWDocSignatureManager::deleteSignatureEx(
    kwpw_sign *sign, const stSealData &provider, bool useProvider)
{
    const kwpw_ops *engine = kwEngine();
    if (!signatures().contains(sign))
        return QString();
    // Name and annotation are looked up while the signature still exists, because both are asked
    // of it.
    const QString name = sealNameOf(sign, provider.oesEntries);
    kwpw_annot *stamp = stampOf(sign);
    const QPointer<QObject> alive(this);
    // Counts as failed until remove has run and stored the engine's answer.
    kwpw_result result = KWPW_FAILED;
    const auto remove = [&] {
        result = engine->sign_delete(handle(), useProvider ? provider.oesEntries : nullptr, sign);
    };
    askProviders(m_document, revoking, remove);
    if (!alive)
        return QString();
    if (result != KWPW_OK) {
        const QString reason = result == KWPW_SIGN_REFUSED ? QStringLiteral("使用者主动取消")
                                                           : errorText(result);
        if (result != KWPW_SIGN_REFUSED)
            emit deleteSignatureFail(reason);
        return reason;
    }
    if (stamp)
        engine->page_delete_annot(stamp);
    follow();
    m_document->changeDocStatus(true);
    emit deleteSignatureSuccess(name);
    return QStringLiteral("true");
}

void KWDocSignatureManager::deleteAllSignature(const stOESRefs &providers)
{
    KW_DEBUG(KWLogSign, QStringLiteral("deleteAllSignature() start"));
    QStringList deleted;
    const QPointer<QObject> alive(this);
    askProviders(m_document, revoking, [&] { deleted = deleteEach(providers); });
    if (alive && !deleted.isEmpty()) {
        follow();
        m_document->changeDocStatus(true);
    }
    // A slot may destroy this object, so alive is tested again before each signal.
    for (const QString &name : qAsConst(deleted)) {
        if (alive)
            emit deleteSignatureSuccess(name);
    }
}

QStringList KWDocSignatureManager::deleteEach(const stOESRefs &providers)
{
    QStringList deleted;
    // Indexes refer to this list, taken once, and not to what the document holds after each
    // deletion. With three signatures and a refusal at index 1, index 2 is already deleted and
    // gets reported, while 1 and 0 stay. A missing provider or another failure skips just that
    // signature.
    const QVector<kwpw_sign *> all = signatures();
    // The latest first: it may cover those before it.
    for (int i = all.size() - 1; i >= 0; --i) {
        const ofd_sign_interface *provider = signingProvider(providers, company(all[i])).oesEntries;
        if (!provider)
            continue;
        const QString name = sealNameOf(all[i], provider);
        const kwpw_result result = kwEngine()->sign_delete(handle(), provider, all[i]);
        if (result == KWPW_OK)
            deleted.append(name);
        else if (result == KWPW_SIGN_REFUSED) // the user does not want to
            break;
    }
    return deleted;
}
