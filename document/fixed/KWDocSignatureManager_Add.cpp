/*
 * Puts seals and certificate signatures on the document through the engine and the provider's
 * entries. addSignature() picks an engine call by mode, addSignatureWithAnnot() passes an
 * annotation along; both take the seal from sealOf(), test it against the bound id and hand
 * signBy() a lambda that sets the provider's parameters for one pass. digitalSign() goes to
 * signBy() directly. signBy() runs the pass through askProviders(), may repeat it once the caller
 * agreed, and ends in addSignatureSuccess, addSignatureFail or, if the doubt was declined or this
 * object is gone, a plain false.
 */
#include "document/fixed/KWDocSignatureManager.h"

#include <QPointer>

#include "base/KWLog.h"
#include "base/KWProgress.h"
#include "document/fixed/KWFixedDocument.h"
#include "document/fixed/SignatureProvider.h"
#include "document/model/KWEngine.h"
#include "engine/table/oes_entries.h"

namespace {

// What the provider and the engine may read of the seal while they sign.
class SigningParams {
public:
    // A null provider or null params turns this into a no-op. The pointers lead into the record's
    // own arrays, so the record must outlive this object.
    SigningParams(const ofd_sign_interface *provider, const stSealData &record, bool soundOnly = false)
        : m_params(provider ? provider->params : nullptr)
    {
        if (!m_params)
            return;
        // The whole struct is copied, so the destructor puts back every field written below and no
        // pointer into the record stays behind.
        m_before = *m_params;
        m_params->picture = reinterpret_cast<const unsigned char *>(record.sealImage.constData());
        m_params->picture_len = record.sealImage.size();
        m_params->extra_data = record.extraData.isEmpty()
            ? nullptr
            : reinterpret_cast<const unsigned char *>(record.extraData.constData());
        m_params->closed_seal = record.closedSeal;
        m_params->sound_only = soundOnly;
    }
    ~SigningParams()
    {
        if (m_params)
            *m_params = m_before;
    }
    SigningParams(const SigningParams &) = delete;
    SigningParams &operator=(const SigningParams &) = delete;

private:
    // The star belongs to the first name only: m_before is a full struct, not a pointer.
    oes_params *m_params, m_before = {};
};

} // namespace

KWDocSignatureManager::Seal KWDocSignatureManager::sealOf(const stSealData &record)
{
    // Base64 counts only when there is no raw data, and then the id comes from sealIdBytes instead
    // of sealId.
    if (record.sealData.isEmpty() && !record.sealDataBase64.isEmpty())
        return { QByteArray::fromBase64(record.sealDataBase64.toLatin1()), record.sealIdBytes, record.widthMM,
            record.heightMM };
    return { record.sealData, record.sealId, record.widthMM, record.heightMM };
}

QString KWDocSignatureManager::sealingDoubt(bool *stopped)
{
    QString doubt;
    KWProgress progress;
    progress.inTab = true;
    const auto search = [&] {
        KWDocumentUse use(m_document->d);
        // Negative means undecided, a positive value is the page to name, as 3 for page 3, and
        // only 0 leads on to the engine's other doubts.
        const int page = use ? kwEngine()->find_two_faced_page(handle()) : 0;
        if (page < 0)
            doubt = QStringLiteral("无法确定文档打印出来是否与屏幕上显示的相同");
        else if (page > 0)
            doubt = QStringLiteral("第%1页的内容打印出来或在其他程序中与屏幕上显示的不同").arg(page);
        else if (use)
            doubt = QString::fromUtf8(kwEngine()->get_sealing_doubt(handle()));
    };
    m_document->work(QStringLiteral("正在检查文档..."), search, &progress);
    *stopped = progress.stopped;
    return *stopped ? QString() : doubt;
}

QString KWDocSignatureManager::signingRefusal()
{
    return QString::fromUtf8(kwEngine()->get_signing_refusal(handle()));
}

// A document may be bound to one seal.
bool KWDocSignatureManager::mayUse(const Seal &seal)
{
    const bool may = m_boundSealId.isEmpty() || m_boundSealId == QString::fromUtf8(seal.id);
    if (!may)
        emit addSignatureFail(QStringLiteral("不能对当前文档应用该印章！"));
    return may;
}

bool KWDocSignatureManager::addSignature(int page, double x, double y, const stSealData &record, int mode)
{
    KW_DEBUG(KWLogSign, QStringLiteral("addSignature() mode %1, %2").arg(mode).arg(record.placementMode));
    const kwpw_ops *engine = kwEngine();
    // Mode and placement select one kind of signing. Mode 2 on a document that is not a PDF leaves
    // all four false and is refused below, so the last return in signOnce can take the cross-page
    // case for granted.
    const bool onPage = mode == 0
        && (record.placementMode == PlacedOnce || record.placementMode == PlacedAgain),
               onPages = mode == 0 && record.placementMode == PlacedOnPages, across = mode == 1,
               onKeyword = mode == 2 && m_document->docType() == PdfDocument;
    if (!handle() || !(onPage || onPages || across || onKeyword))
        return false;
    const Seal seal = sealOf(record);
    if (!mayUse(seal))
        return false;
    const auto signOnce = [&](bool soundOnly) {
        const SigningParams params(record.oesEntries, record, soundOnly);
        // The engine's calls begin with the same arguments and differ in the place. Temporaries
        // such as the UTF-8 page range live until sign() returns.
        const auto sign = [&](auto operation, auto... place) {
            return operation(handle(), record.oesEntries, seal.data.constData(), seal.data.size(),
                seal.id.constData(), seal.id.size(), place...);
        };
        // x and y lose their fraction here, so 10.7 becomes 10, while sign_pages gets them with
        // it.
        if (onPage)
            return sign(engine->sign_page, float(int(x)), float(int(y)), seal.widthMM, seal.heightMM, page);
        if (onPages)
            return sign(engine->sign_pages, float(x), float(y), seal.widthMM, seal.heightMM,
                record.pageRange.toUtf8().constData());
        if (onKeyword)
            return sign(engine->sign_keyword, seal.widthMM, seal.heightMM,
                record.keyword.toUtf8().constData(), record.keywordPages.toUtf8().constData(),
                record.firstOnly);
        // The scale is a percentage: 30 is passed on as 0.3.
        return sign(engine->sign_cross_page, float(y), seal.widthMM, seal.heightMM, record.oddOrEven,
            record.oneSide, float(record.firstSideScale) / 100, record.reservedCross,
            record.oneSideSplit.constData());
    };
    return signBy(record.oesEntries, signOnce, record.mayBeDoubtful);
}

bool KWDocSignatureManager::addSignatureWithAnnot(
    int page, double x, double y, const stSealData &record, kwpw_annot *annot, int widthMM, int heightMM)
{
    KW_DEBUG(KWLogSign, QStringLiteral("addSignatureWithAnnot() start"));
    if (!handle())
        return false;
    const Seal seal = sealOf(record);
    if (!mayUse(seal))
        return false;
    const auto signOnce = [&](bool soundOnly) {
        const SigningParams params(record.oesEntries, record, soundOnly);
        return kwEngine()->sign_page_with_annot(handle(), record.oesEntries, seal.data.constData(),
            seal.data.size(), seal.id.constData(), seal.id.size(), float(int(x)), float(int(y)),
            float(widthMM), float(heightMM), page, annot);
    };
    return signBy(record.oesEntries, signOnce, record.mayBeDoubtful);
}

bool KWDocSignatureManager::digitalSign(ofd_sign_interface *oesEntries, const QString &certificateId)
{
    KW_DEBUG(KWLogSign, QStringLiteral("digitalSign() start"));
    if (!handle())
        return false;
    const QByteArray id = certificateId.toUtf8();
    return signBy(oesEntries,
        [&](bool) { return kwEngine()->sign_certificate(handle(), oesEntries, id.constData(), id.size()); });
}

// The provider may ask the user, or hang: the window lives on meanwhile, and he can give up.
bool KWDocSignatureManager::signBy(const ofd_sign_interface *provider,
    const std::function<kwpw_result(bool soundOnly)> &operation, const std::function<bool()> &mayBeDoubtful)
{
    // Events run while the provider works, so this object may be destroyed meanwhile; run() then
    // returns false and no member may be touched.
    const QPointer<QObject> alive(this);
    kwpw_result result = KWPW_FAILED;
    std::atomic<bool> stopped{ false }; // the engine first reads all pages, which may take long
    const auto run = [&](bool soundOnly) {
        askProviders(
            m_document, QStringLiteral("正在签章，请稍候"), [&] { result = operation(soundOnly); }, &stopped);
        // Giving up turns a failure into a refusal; a signature already made stays a success.
        if (stopped && result != KWPW_OK)
            result = KWPW_SIGN_REFUSED;
        return bool(alive);
    };
    if (!run(bool(mayBeDoubtful)))
        return false;
    // On KWPW_SEAL_UNSEEN after a soundOnly pass the caller decides, and a yes repeats the signing
    // with soundOnly false. This object may be gone when the callback returns, hence the second
    // look at alive. A no returns without a signal.
    if (result == KWPW_SEAL_UNSEEN && (!mayBeDoubtful() || !alive || !run(false)))
        return false;
    if (result != KWPW_OK) {
        emit addSignatureFail(
            result == KWPW_SIGN_REFUSED ? QStringLiteral("使用者主动取消") : errorText(result));
        return false;
    }
    // The signature just made is looked up as the last one, and changeDocStatus() comes before the
    // signal that announces it.
    const QString name = sealNameOf(kwEngine()->get_last_sign(handle()), provider);
    m_document->changeDocStatus(true);
    emit addSignatureSuccess(name);
    return true;
}
