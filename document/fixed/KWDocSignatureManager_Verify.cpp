/*
 * Checks signatures and turns the engine's results into reports. checkNow makes the report for one
 * signature; the check overloads choose a provider and run it inside askBriefly, and checkAll goes
 * through the whole document inside askProviders. A batch runs on a thread of its own instead, its
 * progress coming back by signal to update the records. m_batch and m_reports belong to the
 * running batch: batchVerifySign sets them and endBatch clears them, so one batch runs at a time.
 */
#include "document/fixed/KWDocSignatureManager.h"

#include <QPointer>

#include "base/KWLog.h"
#include "document/fixed/KWDocBatchVerifyThread.h"
#include "document/fixed/KWFixedDocument.h"
#include "document/fixed/SignatureProvider.h"

static const QString checking = QStringLiteral("正在验证签章，请稍候");

// Doubt is asked first and outranks the cases below. A result not named here counts as invalid, so
// a new engine code is never taken for valid by accident.
static int statusOf(kwpw_result result)
{
    if (kwpw_is_doubt(result))
        return SignatureDoubtful;
    switch (result) {
    case KWPW_OK:
        return SignatureValid;
    case KWPW_PAGES_CHANGED:
    case KWPW_PART_CHANGED:
    case KWPW_OTHER_DATA:
        return SignedContentChanged;
    case KWPW_TRY_LATER:
        return NotVerified; // the document is still on its way
    default:
        return SignatureInvalid;
    }
}

// checkNow stores the engine's timestamp state as it comes and compares it with
// TimestampUnconfirmed, so the two numbers must agree.
static_assert(int(TimestampUnconfirmed) == KWPW_TIMESTAMP_UNCONFIRMED);

// What anybody could change without the signature telling.
static QString openParts(int parts)
{
    // The parts are bits, and the order of the rows is the order in the text. Annotations and form
    // together give "批注、表单中填写的内容"; no bit set gives an empty string.
    static const struct {
        int part;
        const char *name;
    } names[] = { { KWPW_OPEN_ANNOTATIONS, "批注" }, { KWPW_OPEN_ATTACHMENTS, "附件" },
        { KWPW_OPEN_FORM, "表单中填写的内容" }, { KWPW_OPEN_TAGS, "语义标签" },
        { KWPW_OPEN_INFORMATION, "文档信息（标题、作者等）" },
        { KWPW_OPEN_DATA, "文档附带的数据（如发票的号码和金额）" } };
    QStringList open;
    for (const auto &row : names)
        if (parts & row.part)
            open.append(QString::fromUtf8(row.name));
    return open.join(QStringLiteral("、"));
}

// The engine hands them out in two calls: the first tells the length.
static QByteArray fetch(
    kwpw_result (*get)(kwpw_document *, kwpw_sign *, int *, void *), kwpw_document *doc, kwpw_sign *signature)
{
    int length = 0;
    if (get(doc, signature, &length, nullptr) != KWPW_OK || length <= 0)
        return QByteArray();
    QByteArray bytes(length, '\0');
    // The second call may report fewer bytes than the first announced, so the buffer is cut to
    // what was really written. Failure of either call gives an empty array.
    return get(doc, signature, &length, bytes.data()) == KWPW_OK ? bytes.left(length) : QByteArray();
}

// Empty also when the engine fails; cancelSeal and checkNow both take that as having no value.
QByteArray KWDocSignatureManager::signedValueOf(kwpw_sign *signature) const
{
    return fetch(kwEngine()->sign_get_signed_value, handle(), signature);
}

void KWDocSignatureManager::digestAhead(kwpw_sign *signature)
{
    KWDocumentUse use(m_document->d);
    kwpw_document *document = use ? handle() : nullptr;
    // The handle is fetched under the lock, which is released before digesting so that it is not
    // held during that work.
    use.unlock();
    if (document)
        kwEngine()->sign_digest_ahead(document, signature);
}

// If askBriefly does not get to run the check, the caller receives a default report.
stSignVerifyInfo KWDocSignatureManager::check(kwpw_sign *signature, const stOESRef &provider, bool online)
{
    stSignVerifyInfo report;
    askBriefly([&] { report = checkNow(signature, provider, online); });
    return report;
}

// Fills the report in one go under a single use of the document. A document that cannot be used
// gives a default report, without a message.
stSignVerifyInfo KWDocSignatureManager::checkNow(kwpw_sign *signature, const stOESRef &provider, bool online)
{
    stSignVerifyInfo report;
    KWDocumentUse use(m_document->d); // also for the texts, which the next check replaces
    if (!use)
        return report;
    const kwpw_ops *engine = kwEngine();
    const auto text = [&](auto get) { return QString::fromUtf8(get(handle(), signature)); };
    // Masks only hide, though they change parts of the package.
    kwpw_result result = m_document->isJudgedBelowMasks() ? engine->verdict_below_masks(handle(), signature)
                                                          : KWPW_TRY_LATER;
    // KWPW_TRY_LATER doubles as "no verdict yet": it is set when masks play no part, and may also
    // come from verdict_below_masks. Either way the full verification follows. If that answers the
    // same, statusOf makes it NotVerified.
    if (result == KWPW_TRY_LATER)
        result = engine->verify_signature(handle(), provider.oesEntries, signature, online);
    report.status = statusOf(result);
    report.isUnconfirmed = result == KWPW_UNKNOWN_SIGNER;
    report.message = text(engine->sign_get_verdict);
    report.findings = text(engine->sign_get_findings);
    // The engine's own wording has priority; errorText fills in only for a result other than
    // KWPW_OK.
    if (report.message.isEmpty() && result != KWPW_OK)
        report.message = errorText(result);

    report.sealData = fetch(engine->sign_get_seal_data, handle(), signature);
    report.signedValue = signedValueOf(signature);
    void *certificate = nullptr;
    int length = 0;
    // What nobody can check proves nobody's part in it.
    if (result != KWPW_UNKNOWN_FORMAT
        && engine->sign_get_cert(handle(), signature, &certificate, &length) == KWPW_OK)
        report.certData = takeBytes(certificate, length);
    report.docId = QString::fromUtf8(engine->get_doc_id(handle()));
    report.sealName = text(engine->sign_get_seal_name);
    report.signTime = signingTimeText(engine->sign_get_date_time(handle(), signature), &report.signZone);
    report.providerName = company(signature);
    report.usedProvider = provider.name;
    report.signKind = text(engine->sign_get_type);
    report.signMethod = text(engine->sign_get_method);
    report.signReason = text(engine->sign_get_reason);
    report.closes = engine->sign_is_closing(handle(), signature) != 0;
    report.openParts = openParts(engine->sign_get_open_parts(handle(), signature));
    report.hasAnnot = engine->sign_get_annot(handle(), signature) != nullptr;
    report.timestampState = engine->sign_get_timestamp_state(handle(), signature);
    // Token and time are fetched just for these two states; in others the report keeps its
    // defaults. If the engine supplies no time, seconds stays 0.
    if (report.timestampState == 0 || report.timestampState == TimestampUnconfirmed) {
        void *token = nullptr;
        int64_t seconds = 0;
        if (engine->sign_get_timestamp(handle(), signature, &token, &length) == KWPW_OK)
            report.timestampToken = takeBytes(token, length);
        engine->sign_get_timestamp_time(handle(), signature, &seconds);
        report.timestampTime = seconds;
    }

    // The last resort for the wording, so it has to follow the fetching of signedValue: an empty
    // value means the seal could not be read, otherwise the value itself did not verify.
    if (report.status == SignatureInvalid && report.message.isEmpty())
        report.message = report.signedValue.isEmpty() ? QStringLiteral("获取印章失败！")
                                                      : QStringLiteral("签名值验证失败");
    if (report.status == SignatureValid && report.message.isEmpty())
        report.message = QStringLiteral("该签章有效，受该签章保护的文档内容未被修改");
    return report;
}

// Picks the provider by the signature's own company, with otherwise as the alternative, and always
// checks offline.
stSignVerifyInfo KWDocSignatureManager::check(
    kwpw_sign *signature, const stOESRefs &providers, const QString &otherwise)
{
    QString signer;
    {
        // This use ends with the block, so it is not held while the provider is chosen and the
        // check runs.
        KWDocumentUse use(m_document->d);
        signer = use ? company(signature) : QString();
    }
    return check(signature, checkingProvider(providers, signer, otherwise), false);
}

// Once the pass runs, it gives one report for each signature in the order of signatures(), even if
// stopped, because loadAllSign matches them by position. Without providers the result is empty.
QVector<stSignVerifyInfo> KWDocSignatureManager::checkAll(
    const stOESRefs &providers, const QString &otherwise)
{
    QVector<stSignVerifyInfo> reports;
    if (providers.isEmpty())
        return reports;
    // Atomic, since it is read in the loop while askProviders holds a pointer to it and may set
    // it.
    std::atomic<bool> stopped{ false };
    const auto check = [&] {
        for (kwpw_sign *signature : signatures()) {
            // Stopped during the second of three signatures, the list holds one real report and
            // two default ones. The loop still runs to its end to keep the positions.
            const stSignVerifyInfo report = stopped ? stSignVerifyInfo()
                                                    : this->check(signature, providers, otherwise);
            reports.append(stopped ? stSignVerifyInfo() : report); // it may have ended in the middle
        }
    };
    askProviders(m_document, checking, check, &stopped);
    return reports;
}

// The signal carries the index in m_records. A signature without a record is passed over silently.
void KWDocSignatureManager::setRecordStatus(kwpw_sign *signature, int status)
{
    for (int i = 0; i < m_records.size(); ++i) {
        if (m_records[i].signature != signature)
            continue;
        m_records[i].status = status;
        emit recordStatusChanged(i);
        return;
    }
}

// True means that the check was completed, not that the signature is valid; that is in the report.
// If it was stopped or this object has gone, report is left untouched and no signal is sent.
bool KWDocSignatureManager::verifySignatureEx(
    kwpw_sign *signature, const stSealData &provider, bool online, stSignVerifyInfo *report)
{
    // The position in the document, which signatureChecked passes on. It need not equal the index
    // in m_records that recordStatusChanged sends.
    const int index = signatures().indexOf(signature);
    if (index < 0 || !provider.oesEntries)
        return false;
    const QPointer<QObject> alive(this);
    stSignVerifyInfo result;
    const stOESRef checker = { provider.oesEntries, provider.providerName };
    std::atomic<bool> stopped{ false };
    askProviders(
        m_document, checking, [&] { result = check(signature, checker, online); }, &stopped);
    // alive comes first: everything after this line uses members.
    if (!alive || stopped)
        return false;
    if (report)
        *report = result;
    setRecordStatus(signature, result.status);
    emit signatureChecked(index, result);
    // Sent for valid signatures only, unlike autoVerifySign, which signals each report with true
    // or false.
    if (result.status == SignatureValid)
        emit signatureVerified(result.sealName, true);
    return true;
}

bool KWDocSignatureManager::verifySignature(
    int page, int x, int y, const stSealData &provider, bool online, stSignVerifyInfo *report)
{
    KW_DEBUG(KWLogSign, QStringLiteral("verifySignature(%1,%2) start").arg(x).arg(y));
    return verifySignatureEx(signatureAt(page, x, y, nullptr), provider, online, report);
}

void KWDocSignatureManager::autoVerifySign(const stOESRefs &providers)
{
    KW_DEBUG(KWLogSign, QStringLiteral("autoVerifySign() start"));
    const QPointer<QObject> alive(this);
    for (const stSignVerifyInfo &report : checkAll(providers, QStringLiteral("QuorelReader"))) {
        if (alive)
            emit signatureVerified(report.sealName, report.status == SignatureValid);
    }
}

// Reports are added behind those already in the vector. Without a vector nothing is checked.
void KWDocSignatureManager::batchVerifySignNoThread(
    const QString &providerName, const stOESRefs &providers, QVector<stSignVerifyInfo> *reports)
{
    KW_DEBUG(KWLogSign, QStringLiteral("batchVerifySignNoThread() start"));
    if (reports)
        *reports += checkAll(providers, providerName);
}

void KWDocSignatureManager::batchVerifySign(
    const QString &providerName, const stOESRefs &providers, QVector<stSignVerifyInfo> *reports)
{
    KW_DEBUG(KWLogSign, QStringLiteral("batchVerifySign() start"));
    if (!handle() || providers.isEmpty() || m_batch)
        return;
    // The pointer is kept until endBatch writes through it, so the caller's vector must live until
    // batchVerifyEnded.
    m_reports = reports;
    m_batch = std::make_unique<KWDocBatchVerifyThread>(this, providers, providerName);
    // Connected before start, so that no early signal is lost.
    connect(m_batch.get(), &KWDocBatchVerifyThread::ThreadUpdateProgress, this,
        [this](int done, kwpw_sign *signature, int status) {
            if (!m_batch)
                return; // broken off
            setRecordStatus(signature, status);
            emit updateProgress(done);
        });
    connect(m_batch.get(), &KWDocBatchVerifyThread::finished, this, &KWDocSignatureManager::endBatch);
    m_batch->start();
}

// Only asks the thread to stop. m_batch stays set until finished arrives, and until then
// batchVerifySign refuses a new batch.
void KWDocSignatureManager::stopBatchVerify()
{
    if (m_batch)
        m_batch->requestInterruption();
}

void KWDocSignatureManager::endBatch()
{
    // Ignores a finished signal that does not come from the current thread object.
    if (!m_batch || sender() != m_batch.get())
        return;
    if (m_reports)
        *m_reports += m_batch->reports();
    m_reports = nullptr;
    // Deleting the sender inside its own signal would be fatal, hence deleteLater. release also
    // empties m_batch before batchVerifyEnded, so a slot of that signal can start the next batch.
    m_batch.release()->deleteLater(); // its signal is being delivered
    emit batchVerifyEnded();
}
