#include "platform/softseal/ErrorText.h"

#include "platform/softseal/SoftStore.h"
#include "seal/format/eSeal.h"

// Callers take a text that begins with "12050_", "12051_" or "12053_" for "unknown, not bad".
static const struct {
    unsigned int code;
    const char *text;
    const char *trusted = nullptr; // the store's folder for the certificate that is missing
} texts[] = {
    { SoftBufferTooSmall, "缓冲区太小" },
    { SoftBadArgument, "参数错误" },
    { SoftNoSeal, "没有找到印章" },
    { SoftBadSeal, "印章或签章数据无效" },
    { SoftUnknownSeal, "所选印章不存在" },
    { SoftNoCertificate, "没有找到证书" },
    { SoftBadSignedValue, "签章数据格式错误" },
    { SoftUnsupported, "不支持该操作" },
    { SoftWrongPin, "密码错误" },
    { SoftLocked, "密码连续输错次数过多，钥匙已被锁定。请联系印章管理员解锁。" },
    { SoftKeysDamaged, "钥匙文件丢失或损坏，密码无法验证。请用备份恢复钥匙。" },
    { SoftNoWindow, "手写签名窗口无法打开或意外关闭，请重试。" },
    { SoftOtherData, "签章无效，原文已被修改" },
    { SoftOutsidePeriod, "签章时间不在印章有效期内" },
    { SoftCancelled, "使用者主动取消" },
    { SoftUntrusted, "12051_无法确认签章者的身份：颁发其证书的机构不在本机信任的名单中。", "/trust" },
    { SoftUnknownAuthority, "12051_无法确认证书的状态" },
    { SoftCertificateExpired, "12052_证书不在有效期内" },
    { SoftMayNotSign, "12052_证书不能用于签署文档" },
    { SoftCertificateRevoked, "12052_证书已被其颁发机构吊销" },
    { SoftFutureTime, "12053_" TRUST_FUTURE_TEXT },
    { SoftRevokedLater, "12053_证书后来被其颁发机构吊销，无法证明签章早于吊销。" },
    { SoftUnsureRevoked,
        "12053_"
        "证书可能已被吊销：本机有其颁发机构的吊销列表，但无法核实，列表已损坏或由本机没有的证书签发。" },
    { eSeal::MakerUnreadable, "制章者证书无效" },
    { eSeal::MakerRefused, "12051_无法确认印章的真伪：它的制章者不在本机信任的名单中。", "/trust/makers" },
    { eSeal::Forged, "印章已被篡改" },
    { eSeal::NotValidNow, "印章不在有效期内" },
    { SoftNotOwner, "只能撤销自己的签章" },
};

static thread_local struct {
    int code = SoftOk;
    QByteArray words;
} explained;

int softExplain(int code, const QByteArray &words)
{
    explained = { code, words };
    return code;
}

QByteArray softErrorText(unsigned int code)
{
    if (!explained.words.isEmpty() && int(code) == explained.code)
        return explained.words;
    for (const auto &each : texts) {
        if (each.code == code)
            return each.text
                + (each.trusted ? "如果您信任它，请把它的证书文件放进文件夹 "
                            + SoftStore::defaultPath().toUtf8() + each.trusted + "，然后重新验证。"
                                : QByteArray());
    }
    return "操作失败（错误码 " + QByteArray::number(code) + "）";
}
