#include "document/pdf/KWDocSignatureManager_Pdf.h"

#include <QDateTime>

#include "base/IKWGlobalManager.h"
#include "base/IKWOESManager.h"
#include "base/KWText.h"
#include "document/model/KWEngine.h"
#include "engine/table/oes_entries.h"

KWDocSignatureManager::Seal KWDocSignatureManager_Pdf::sealOf(const stSealData &record)
{
    Seal seal = KWDocSignatureManager::sealOf(record);
    IKWOESManager *manager = kwGlobal() ? kwGlobal()->oesManager() : nullptr;
    stOESInfo *provider = manager ? manager->providerByName(record.providerName) : nullptr;
    KWOESTexts texts;
    // The shares of a cross-page seal were chosen for its own size.
    if (provider && manager->convertSeal(provider, seal.id, &texts)) {
        const bool across = record.kind == 1;
        seal = { QByteArray::fromBase64(texts[12]), texts[0], across ? seal.widthMM : texts[5].toFloat(),
            across ? seal.heightMM : texts[6].toFloat() };
    }
    return seal;
}

namespace {

struct Answer {
    int number; // 0: the provider has no words for it
    QString text;
};

// Messages may read "12051_words".
Answer messageOf(ofd_sign_interface *entries, int code)
{
    IKWOESManager *manager = kwGlobal() ? kwGlobal()->oesManager() : nullptr;
    const QString text = manager ? manager->errorMessage(code, entries) : QString();
    const int underscore = text.indexOf(QLatin1Char('_'));
    if (text.isEmpty())
        return { 0, text };
    if (underscore >= 0)
        return { text.left(underscore).toInt(), text.mid(underscore + 1) };
    return { code >= 0x10000000 ? code - 0x10000000 : code, text };
}

} // namespace

// The engine has found it good, or doubtful.
void KWDocSignatureManager_Pdf::checkFurther(
    const stOESRef &provider, kwpw_sign *signature, stSignVerifyInfo *report)
{
    checkCertificate(provider, signature, report);
    const int open = kwEngine()->sign_get_open_parts(handle(), signature);
    if (report->status != SignatureInvalid && (open & KWPW_OPEN_LATER_STATE))
        report->message += QStringLiteral("（签章之后文件又保存过新的版本，页面内容没有改变。）");
}

void KWDocSignatureManager_Pdf::checkCertificate(
    const stOESRef &provider, kwpw_sign *signature, stSignVerifyInfo *report)
{
    const bool good = report->status == 1; // else there is a doubt already, which has its words
    const auto judge = [&](int status, const QString &message) {
        if (!good && status != 0)
            return;
        report->status = status;
        report->message = message;
        kwEngine()->sign_set_verify_status(handle(), signature, status);
    };
    ofd_sign_interface *entries = provider.oesEntries;
    const QString unknown = QStringLiteral("签章有效，证书有效性未知");
    if (report->certData.isEmpty())
        return judge(SignatureInvalid, QStringLiteral("签章无效，电子签章数据格式错误"));
    if (!entries)
        return judge(SignatureDoubtful, QStringLiteral("OES加载失败,证书有效性未知"));
    if (!entries->OES_CheckCertStatus)
        return judge(SignatureDoubtful, QStringLiteral("OES接口加载失败,证书有效性未知"));
    const QString time = report->timestampState == 0
        ? timeToText(QDateTime::fromSecsSinceEpoch(report->timestampTime))
        : report->signTime;
    const int code = entries->OES_CheckCertStatus(
        report->certData.toBase64().constData(), time.toUtf8().constData());
    if (code == OES_NO_ANSWER)
        return judge(SignatureDoubtful, unknown);
    const int passed = 12050;
    const Answer answer = code == 0 ? Answer{ passed, QString() } : messageOf(entries, code);
    switch (answer.number) {
    case passed:
        if (good)
            report->message = QStringLiteral("签章有效，文档未被修改。签章证书由可信任的颁发机构签发。");
        return;
    case 0:
    case 12051:
    case 12053:
    case 0x0D003023:
        return judge(SignatureDoubtful, unknown);
    default:
        judge(SignatureInvalid, answer.text);
    }
}
