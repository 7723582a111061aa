/*
 * Builds and maintains m_records, the list of signatures with their names, times and places. The
 * load methods fill it through describe, which asks the engine for the texts and locate for pages
 * and rectangles. loadAllSign also checks the signatures and joins each report to its record by
 * position, so both passes must see the signatures in the same order. After the document changes,
 * follow drops records whose signature has gone and locates the others again.
 */
#include "document/fixed/KWDocSignatureManager.h"

#include <QStringList>

#include "base/KWLog.h"
#include "document/fixed/KWFixedDocument.h"
#include "document/fixed/SignatureProvider.h"

// Also serves as a marker: loadAllSign compares displayName with it to find signatures that need a
// number instead.
static const QString unknownSeal = QStringLiteral("未知签章");

QString KWDocSignatureManager::sealNameOf(kwpw_sign *signature, const ofd_sign_interface *provider)
{
    KWDocumentUse use(m_document->d);
    if (!use || !signature)
        return QString();
    // The provider is bothered only if the engine has no name yet. Should loading fail, the second
    // query may still give null, which fromUtf8 turns into an empty string.
    if (!kwEngine()->sign_get_seal_name(handle(), signature))
        askBriefly([&] { kwEngine()->sign_load_info(handle(), provider, signature); });
    return QString::fromUtf8(kwEngine()->sign_get_seal_name(handle(), signature));
}

// Where its seal stands.
void KWDocSignatureManager::locate(stSignInfo *info)
{
    KWDocumentUse use(m_document->d);
    if (!use)
        return;
    const kwpw_ops *engine = kwEngine();
    QStringList pages;
    // follow calls this again on records already filled, so old places have to go first.
    info->places.clear();
    kwpw_stamp *stamp = engine->sign_first_stamp(handle(), info->signature);
    for (; stamp; stamp = engine->sign_next_stamp(handle(), stamp)) {
        const int page = engine->stamp_get_page_no(handle(), stamp);
        float rect[4] = {};
        if (page < 1) // it was deleted
            continue;
        // A stamp whose rectangle cannot be read still counts for the page list, though it adds no
        // place. The four numbers are two opposite corners, and the rounded rectangle is cut to
        // the page.
        if (engine->stamp_get_rect(handle(), stamp, rect) == KWPW_OK) {
            const QRectF seal = { QPointF{ double(rect[0]), double(rect[1]) },
                QPointF{ double(rect[2]), double(rect[3]) } };
            info->places.append({ page, seal.toRect() & QRect(QPoint(), m_document->pageSize(page)) });
        }
        pages.append(QString::number(page));
    }
    // Two stamps on page 1 and one on page 3 give "1,3".
    pages.removeDuplicates();
    info->pages = pages.join(QLatin1Char(','));
}

// After a change of the document: some signatures may have gone, others stand on other pages.
void KWDocSignatureManager::follow()
{
    const QVector<kwpw_sign *> present = signatures();
    // Backwards, so that removeAt shifts only records already visited. Going up, removing index 1
    // would move the old index 2 into its place and skip it.
    for (int i = m_records.size() - 1; i >= 0; --i) {
        if (present.contains(m_records[i].signature))
            locate(&m_records[i]);
        else
            m_records.removeAt(i);
    }
}

// What can be said of a signature whether it is checked or not. A broken one is listed, too.
stSignInfo KWDocSignatureManager::describe(kwpw_sign *signature, const stOESRefs &providers)
{
    KWDocumentUse use(m_document->d);
    stSignInfo info;
    if (!use)
        return info;
    const kwpw_ops *engine = kwEngine();
    const auto text = [&](auto get) { return QString::fromUtf8(get(handle(), signature)); };
    info.signature = signature;
    info.providerName = company(signature);
    const ofd_sign_interface *provider = checkingProvider(providers, info.providerName, cloudProvider)
                                             .oesEntries;
    // A missing signer name is taken as the sign that the details are not loaded yet. This must
    // come before the texts below are read.
    if (!engine->sign_get_signer_name(handle(), signature))
        askBriefly([&] { engine->sign_load_info(handle(), provider, signature); });
    info.sealName = text(engine->sign_get_seal_name);
    info.sealVersion = text(engine->sign_get_seal_version);
    info.sealId = text(engine->sign_get_seal_id);
    info.signKind = text(engine->sign_get_type);
    info.signerName = text(engine->sign_get_signer_name);
    info.signTime = signingTimeText(engine->sign_get_date_time(handle(), signature));
    info.closes = engine->sign_is_closing(handle(), signature) != 0;

    locate(&info);

    // The first name that is not empty wins, so the order in the list is the preference:
    // displayName favours the signer, ownerName the seal. If only the seal has a name, both show
    // that.
    const auto firstOf = [](const QStringList &names) {
        for (const QString &name : names)
            if (!name.isEmpty())
                return name;
        return unknownSeal;
    };
    info.displayName = firstOf({ info.signerName, info.sealName });
    info.ownerName = firstOf({ info.sealName, info.signerName });
    return info;
}

void KWDocSignatureManager::loadAllSign(const stOESRefs &providers)
{
    KW_DEBUG(KWLogSign, QStringLiteral("loadAllSign() start"));
    m_records.clear();
    const QVector<stSignVerifyInfo> reports = checkAll(providers, cloudProvider);
    for (kwpw_sign *signature : signatures()) {
        // The number of records so far is the index of the current signature. value gives a
        // default report when there is none, as when providers is empty and checkAll returns
        // nothing.
        const stSignVerifyInfo report = reports.value(m_records.size());
        stSignInfo info = describe(signature, providers); // the check has found out who signed
        info.status = report.status;
        // The first record becomes number 1, hence the one added before the record is appended.
        if (info.displayName == unknownSeal)
            info.displayName = QStringLiteral("签章%1").arg(m_records.size() + 1);
        m_records.append(info);
        emit updateProgress(m_records.size());
    }
    KW_DEBUG(KWLogSign, QStringLiteral("loadAllSign() end"));
}

// Lists without checking, so the status of each record keeps its default.
void KWDocSignatureManager::loadAllSignV2(const stOESRefs &providers)
{
    KW_DEBUG(KWLogSign, QStringLiteral("loadAllSignV2() start"));
    m_records.clear();
    for (kwpw_sign *signature : signatures())
        m_records.append(describe(signature, providers));
}

// Adds to the list without clearing it; a second call for the same signature gives a second
// record.
void KWDocSignatureManager::loadLastSign(const stOESRefs &providers)
{
    KW_DEBUG(KWLogSign, QStringLiteral("loadLastSign start"));
    if (kwpw_sign *signature = kwEngine()->get_last_sign(handle()))
        m_records.append(describe(signature, providers));
}

void KWDocSignatureManager::removeLastRecord()
{
    if (!m_records.isEmpty())
        m_records.removeLast();
}
