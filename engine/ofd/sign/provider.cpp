#include "engine/ofd/sign/provider.h"

#include "crypto/algorithm.h"
#include "crypto/base64.h"
#include "crypto/ses.h"
#include "engine/fitz/util.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <functional>

#define IN(text) reinterpret_cast<const unsigned char *>((text).data()), int((text).size())

// Providers have entries of two generations. Those of the later one, OESV4_..., stand in where one has no
// other, and take a session.
#define ENTRY(name) (table ? table->name : nullptr)

static const char unknownSigner[] = "签章有效，证书有效性未知";
static const int answerLimit = 256 << 20;
static const unsigned unsupported = 0x0D003011, cancelledByUser = 0x0D003021, untrusted = 0x0D003023;

// Their words may begin with a number, as in "12051_words": it says what the code leaves open.
enum {
    STATUS_UNKNOWN = 0,
    STATUS_GOOD = 12050,
    STATUS_NO_AUTHORITY = 12051,
    STATUS_REFUSED = 12052,
    STATUS_OPEN = 12053
};

// Takes the number off; -1 without one.
static long takeStatus(std::string *words)
{
    const size_t line = words->find('_');
    const long number = line == std::string::npos ? -1 : strtol(words->c_str(), nullptr, 10);
    if (line != std::string::npos)
        words->erase(0, line + 1);
    return number;
}

// Nothing speaks against the certificate, but nobody here can vouch for it.
static bool isOpenStatus(long status)
{
    return status == STATUS_UNKNOWN || status == STATUS_NO_AUTHORITY || status == STATUS_OPEN;
}

std::string ofd_provider::text_of(int code)
{
    int length = 0;
    const auto number = (unsigned long)(unsigned(code));
    const auto words = [&](unsigned char *out) {
        return ENTRY(OES_GetErrMessage)  ? table->OES_GetErrMessage(number, out, &length)
            : ENTRY(OESV4_GetErrMessage) ? table->OESV4_GetErrMessage(table->session, number, out, &length)
                                         : -1;
    };
    // Without a code the provider gave no answer, and its words for that would tell of success.
    if (!code || words(nullptr) != 0 || length <= 0 || length >= answerLimit)
        return {};
    std::string text(size_t(length) + 1, '\0');
    return words(reinterpret_cast<unsigned char *>(text.data())) == 0 ? kw_utf8_or_gbk(text.c_str())
                                                                      : std::string();
}

int ofd_provider::failed(int code, long *status)
{
    message.clear();
    if ((unsigned(code) & 0x0fffffff) == cancelledByUser)
        return SIGN_CANCELLED;
    if (code == OES_NO_ANSWER) {
        message = OES_NO_ANSWER_TEXT;
        return SIGN_NO_ANSWER;
    }
    message = text_of(code);
    const size_t digits = std::min(message.find_first_not_of("0123456789"), message.size());
    const long number = digits && message[digits] == '_' ? takeStatus(&message) : -1;
    if (status)
        *status = number;
    if (message.empty())
        message = "签章组件操作失败！";
    return SIGN_PROVIDER_FAILED;
}

// Of a check. What the provider only could not find out speaks against nobody.
int ofd_provider::refused(int code)
{
    long status = -1;
    const int result = failed(code, &status);
    refuses_signer = status == STATUS_REFUSED;
    if ((unsigned(code) & 0x0fffffff) == unsupported) { // a kind of key or digest that it doesn't know
        message.clear();
        return SES_UNSUPPORTED;
    }
    return status == STATUS_OPEN                                 ? int(SIGN_IN_DOUBT)
        : status == STATUS_GOOD || status == STATUS_NO_AUTHORITY ? int(SIGN_UNKNOWN_SIGNER)
                                                                 : result;
}

int ofd_provider::missing()
{
    message = table ? "签章组件不支持该操作" : "没有签章组件";
    return SIGN_PROVIDER_FAILED;
}

// That speaks against no seal.
int ofd_provider::cannot_verify()
{
    refuses_signer = false;
    missing();
    if (!table) // nobody says whom to trust
        message = unknownSigner;
    return table ? int(SES_UNSUPPORTED) : int(SIGN_UNKNOWN_SIGNER);
}

// Asks for the length, then for the bytes.
template <class Entry, class Call> int ofd_provider::ask(Entry entry, std::string *answer, const Call &call)
{
    answer->clear();
    if (!entry)
        return missing();
    int length = 0;
    int code = call(nullptr, &length);
    if (code || length < 1 || length > answerLimit)
        return failed(code);
    std::string bytes(size_t(length) + 1, '\0');
    code = call(reinterpret_cast<unsigned char *>(bytes.data()), &length);
    if (code || length < 1)
        return failed(code);
    bytes.resize(std::min(size_t(length), bytes.size() - 1));
    answer->swap(bytes);
    return 0;
}

// The same for an entry with several answers, which may be empty.
static int askAll(
    std::string **answers, int count, const std::function<int(unsigned char **out, int *lengths)> &call)
{
    unsigned char *out[11] = {};
    int lengths[11] = {};
    int code = call(out, lengths);
    for (int i = 0; !code && i < count; ++i) {
        answers[i]->assign(size_t(std::clamp(lengths[i], 0, answerLimit)) + 16, '\0');
        out[i] = reinterpret_cast<unsigned char *>(answers[i]->data());
    }
    code = code ? code : call(out, lengths);
    for (int i = 0; i < count; ++i)
        answers[i]->resize(code ? 0 : std::min(size_t(std::max(lengths[i], 0)), answers[i]->size()));
    return code;
}

int ofd_provider::info(ofd_provider_info *info)
{
    const auto entry = ENTRY(OES_GetProviderInfo) ? table->OES_GetProviderInfo : ENTRY(OESV4_GetProviderInfo);
    if (!entry)
        return missing();
    std::string extend;
    std::string *answers[] = { &info->name, &info->company, &info->version, &extend };
    const int code = askAll(answers, 4, [&](unsigned char **out, int *n) {
        return entry(out[0], &n[0], out[1], &n[1], out[2], &n[2], out[3], &n[3]);
    });
    return code ? failed(code) : 0;
}

int ofd_provider::seal_info(const std::string &seal, ofd_seal_info *info)
{
    if (!table || !table->OES_GetSealInfo)
        return missing();
    std::string *answers[] = { &info->id, &info->version, &info->vendor, &info->type, &info->name,
        &info->certificate, &info->from, &info->to, &info->made, &info->maker, &info->method };
    const int code = askAll(answers, 11, [&](unsigned char **out, int *n) {
        return table->OES_GetSealInfo(IN(seal), out[0], &n[0], out[1], &n[1], out[2], &n[2], out[3], &n[3],
            out[4], &n[4], out[5], &n[5], out[6], &n[6], out[7], &n[7], out[8], &n[8], out[9], &n[9], out[10],
            &n[10]);
    });
    return code ? failed(code) : 0;
}

int ofd_provider::digest_method(std::string *oid)
{
    if (!ENTRY(OES_GetDigestMethod))
        return ask(ENTRY(OESV4_GetDigestMethod), oid, [&](unsigned char *out, int *length) {
            return table->OESV4_GetDigestMethod(table->session, out, length);
        });
    return ask(ENTRY(OES_GetDigestMethod), oid,
        [&](unsigned char *out, int *length) { return table->OES_GetDigestMethod(out, length); });
}

int ofd_provider::sign_method(std::string *oid)
{
    if (!ENTRY(OES_GetSignMethod) && ENTRY(OESV4_Sign)) {
        *oid = sm2_with_sm3; // its standard has no other
        return 0;
    }
    return ask(ENTRY(OES_GetSignMethod), oid,
        [&](unsigned char *out, int *length) { return table->OES_GetSignMethod(out, length); });
}

int ofd_provider::sign_time(std::string *time)
{
    return ask(ENTRY(OES_GetSignDateTime), time,
        [&](unsigned char *out, int *length) { return table->OES_GetSignDateTime(out, length); });
}

int ofd_provider::digest(const std::string &method, const std::string &data, std::string *digest)
{
    if (!ENTRY(OES_Digest))
        return ask(ENTRY(OESV4_Digest), digest, [&](unsigned char *out, int *length) {
            return table->OESV4_Digest(table->session, IN(data), IN(method), out, length);
        });
    return ask(ENTRY(OES_Digest), digest, [&](unsigned char *out, int *length) {
        return table->OES_Digest(IN(data), IN(method), out, length);
    });
}

int ofd_provider::sign(const std::string &seal_id, const std::string &property, const std::string &digest,
    const std::string &method, const std::string &time, std::string *signed_value)
{
    if (!ENTRY(OES_Sign))
        return ask(ENTRY(OESV4_Sign), signed_value, [&](unsigned char *out, int *length) {
            return table->OESV4_Sign(table->session, IN(seal_id), IN(property), IN(digest), out, length);
        });
    return ask(ENTRY(OES_Sign), signed_value, [&](unsigned char *out, int *length) {
        return table->OES_Sign(IN(seal_id), IN(property), IN(digest), IN(method), IN(time), out, length);
    });
}

int ofd_provider::raw_sign(const std::string &certificate_id, const std::string &property,
    const std::string &digest, std::string *signed_value)
{
    return ask(ENTRY(OESV4_RawSign), signed_value, [&](unsigned char *out, int *length) {
        return table->OESV4_RawSign(nullptr, IN(certificate_id), IN(property), IN(digest), out, length);
    });
}

int ofd_provider::verify(const std::string &seal, const std::string &property, const std::string &digest,
    const std::string &method, const std::string &time, const std::string &signed_value, int online)
{
    if (!ENTRY(OES_Verify) && !ENTRY(OESV4_Verify))
        return cannot_verify();
    const int code = table->OES_Verify
        ? table->OES_Verify(
            IN(seal), IN(property), IN(digest), IN(method), IN(time), IN(signed_value), online)
        : table->OESV4_Verify(table->session, IN(digest), IN(signed_value), online);
    return code ? refused(code) : 0;
}

int ofd_provider::verify_plain(const std::string &digest, const std::string &signed_value)
{
    if (!ENTRY(OESV4_Verify))
        return cannot_verify();
    refuses_signer = false;
    const int code = table->OESV4_Verify(nullptr, IN(digest), IN(signed_value), 0);
    return code ? refused(code) : 0;
}

int ofd_provider::cancel(const std::string &signed_value)
{
    if (!ENTRY(OESV4_CancelSeal) && !ENTRY(OES_CancelSeal))
        return missing();
    const int code = table->OESV4_CancelSeal ? table->OESV4_CancelSeal(table->session, IN(signed_value))
                                             : table->OES_CancelSeal(IN(signed_value));
    return code ? failed(code) : 0;
}

// What is said of a certificate: one of the numbers above, or the code.
long ofd_provider::ask_status(const trust_question &question, std::string *words)
{
    char text[32] = ""; // providers read local time
    const time_t time = question.seconds;
    tm parts = {};
    if (!ENTRY(OES_CheckCertStatus) || !question.certificate.size || !localtime_r(&time, &parts)
        || !strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &parts))
        return STATUS_UNKNOWN;
    const std::string asked = question.certificate.text() + question.issuer.text();
    const int code = table->OES_CheckCertStatus(
        base64_standard_encode(der_from(asked).data, asked.size()).c_str(), text);
    if (!code)
        return STATUS_GOOD;
    *words = code != OES_NO_ANSWER ? text_of(code) : std::string();
    if (words->empty())
        return STATUS_UNKNOWN;
    const long number = takeStatus(words);
    return number >= 0 ? number : long(unsigned(code) & 0x0fffffff);
}

int ofd_provider::check_certificate(
    const std::string &certificate, const certificate_list &carried, signing_time time, std::string *words)
{
    *words = !table                   ? "OES加载失败,证书有效性未知"
        : !table->OES_CheckCertStatus ? "OES接口加载失败,证书有效性未知"
                                      : unknownSigner;
    std::string refusal, doubt;
    const auto ask = [&](const trust_question &question) {
        std::string said;
        const long status = ask_status(question, &said);
        if (status == STATUS_GOOD || status == STATUS_NO_AUTHORITY)
            return status == STATUS_GOOD ? TRUST_GOOD : TRUST_NO_AUTHORITY;
        if (status == STATUS_OPEN && !said.empty()) {
            doubt = said;
            return TRUST_UNSURE_REVOKED;
        }
        // Not every provider understands the question with an issuer.
        if (isOpenStatus(status) || status == untrusted || (question.issuer.size && status != STATUS_REFUSED))
            return TRUST_OPEN;
        refusal = said;
        return TRUST_REVOKED;
    };
    const trust_answer answer = trust_judge(der_from(certificate), carried, time, ask);
    if (answer == TRUST_GOOD) {
        *words = "签章有效，文档未被修改。签章证书由可信任的颁发机构签发。";
        return 0;
    }
    if (answer == TRUST_REVOKED_LATER || answer == TRUST_UNSURE_REVOKED) {
        *words = answer == TRUST_UNSURE_REVOKED ? doubt : refusal + "。" + trust_unproven_time;
        return SIGN_IN_DOUBT;
    }
    if (answer == TRUST_NOT_FOR_SIGNING)
        refusal = "证书不能用于签署文档";
    const x509_ptr read = x509_read(der_from(certificate));
    const bool isOpen = !trust_is_refused(answer);
    if (isOpen && (!read || x509_valid_at(read.get(), time.stated)))
        return SIGN_UNKNOWN_SIGNER;
    *words = isOpen ? "证书不在有效期内" : refusal; // whoever has issued it
    return SIGN_PROVIDER_FAILED;
}

std::string ofd_name_text(const certificate_attribute &entry)
{
    std::string text = entry.value.content.text();
    if (entry.value.tag == DER_BMP_STRING)
        kw_to_utf8("UTF-16BE", text.data(), text.size(), &text);
    return kw_utf8_or_gbk(text);
}

static bool hidesName(const std::string &certificate)
{
    certificate_fields fields;
    certificate_read_fields(der_from(certificate), &fields);
    return std::any_of(fields.subject.begin(), fields.subject.end(), [](const certificate_attribute &entry) {
        const std::string text = ofd_name_text(entry);
        return text_as_seen(text) != text;
    });
}

void ofd_provider::look_again(const std::string &certificate, int64_t stated, kw_findings *found)
{
    if (ses_is_future(stated))
        found->push_back({ SIGN_IN_DOUBT, TRUST_FUTURE_TEXT });
    if (hidesName(certificate))
        found->push_back({ SIGN_IN_DOUBT,
            "签章有效，但签章者证书的名称含有不可见的字符，签章者可能不是看上去的那个人。" });
}

void ofd_provider::judge_signer(const std::string &certificate, const certificate_list &carried,
    signing_time time, int64_t stated, kw_findings *found)
{
    std::string words;
    const int code = check_certificate(certificate, carried, time, &words);
    found->push_back({ code ? code : int(SIGNER_TRUSTED), code ? words : "" });
    look_again(certificate, stated, found);
}
