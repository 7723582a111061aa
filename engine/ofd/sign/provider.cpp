/*
 * Calls the provider's C entries for the engine and turns their integer answers into the engine's
 * codes. A text request runs through ask or directly through askAll, which asks for the lengths,
 * makes room and fetches the bytes. A failure goes to failed, which refills message and status
 * from the provider's words by way of explain, and refused then reads status to tell doubt or an
 * unknown maker from a refusal. A success leaves message and status as they were, so they count
 * only after a failing code. Certificate questions take another path: judge_certificate lends
 * ask_status to trust_judge as a callback and words the outcome, without touching either field.
 */
#include "engine/ofd/sign/provider.h"

#include "crypto/algorithm.h"
#include "crypto/base64.h"
#include "crypto/ses.h"
#include "engine/fitz/util.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <map>
#include <tuple>

// Providers have entries of two generations. Those of the later one, OESV4_..., stand in where one has no
// other, and take a session.
#define ENTRY(name) (table ? table->name : nullptr)

static const char unknownSigner[] = "签章有效，证书有效性未知", unsupportedText[] = "签章组件不支持该操作";
// Caps the length a provider may ask for, before memory is taken: 256 MiB, which with the 16 spare
// bytes still fits an int.
static const int answerLimit = 256 << 20;
// Compared with the low 28 bits of a code alone, so 0x8D003021 counts as cancelled just as
// 0x0D003021 does.
static const unsigned unsupported = 0x0D003011, cancelledByUser = 0x0D003021, untrusted = 0x0D003023;

// Their words may begin with a number, as in "12051_words": it says what the code leaves open.
enum {
    // Words that begin with "0_" give this; words without a number give -1, which ask_status
    // treats differently.
    STATUS_UNKNOWN = 0,
    STATUS_GOOD = 12050,
    STATUS_NO_AUTHORITY = 12051,
    STATUS_REFUSED = 12052,
    STATUS_OPEN = 12053
};

// Entries take texts as pointer and length.
static auto given(const std::string &text)
{
    // The pointer leads into the caller's string, which has to outlive the call; the length leaves
    // out the closing zero.
    return std::make_tuple(reinterpret_cast<const unsigned char *>(text.data()), int(text.size()));
}
// Numbers and handles pass as one argument. So would a character array, without its length, so
// texts must come as std::string.
template <class Plain> static auto given(const Plain &plain) { return std::make_tuple(plain); }

template <class Entry, class... Inputs> static int call(Entry entry, const Inputs &...inputs)
{
    // Flattens the inputs into one argument list: a text followed by a number becomes pointer,
    // length, number. Their order must be that of the entry's parameters.
    return std::apply(entry, std::tuple_cat(given(inputs)...));
}

// The first call asks for the lengths, the second one for the bytes.
template <size_t... Places, class Entry, class... Inputs>
static int askAll(
    std::string *const *answers, std::index_sequence<Places...>, Entry entry, const Inputs &...inputs)
{
    // Zero at first, so a length that the entry doesn't set counts as an empty answer. The second
    // call gets the same array, still holding what the first one reported.
    int lengths[sizeof...(Places)] = {};
    const auto call = [&](auto... out) {
        // After the inputs each answer adds a pair, its buffer and the address of its length, in
        // the order of the answers.
        return std::apply(entry, std::tuple_cat(given(inputs)..., std::make_tuple(out, &lengths[Places])...));
    };
    const auto none = [](size_t) -> unsigned char * { return nullptr; };
    int code = call(none(Places)...);
    // A negative length counts as 0 and one above the limit as the limit; 16 bytes are added, so a
    // reported 20 makes room for 36.
    for (size_t i = 0; i < sizeof...(Places); ++i)
        answers[i]->assign(code ? 0 : size_t(std::clamp(lengths[i], 0, answerLimit)) + 16, '\0');
    // When the first call fails the second is left out, and its code is the result.
    code = code ? code : call(reinterpret_cast<unsigned char *>(answers[Places]->data())...);
    // Cuts to what the second call reported, but never beyond the buffer: with room for 36, a
    // reported 18 leaves 18 bytes and a reported 50 leaves 36. A failure leaves all answers empty.
    for (size_t i = 0; i < sizeof...(Places); ++i)
        answers[i]->resize(code ? 0 : std::min(size_t(std::max(lengths[i], 0)), answers[i]->size()));
    return code;
}

// The number; -1 without one. Without a code the provider gave no answer, and its words for that would tell
// of success.
long ofd_provider::explain(int code, std::string *words)
{
    // Made unsigned before it is widened: where long has 64 bits, -1 would otherwise arrive with
    // its upper half filled, too.
    const auto number = (unsigned long)(unsigned(code));
    words->clear();
    if (!code || code == OES_NO_ANSWER || !(ENTRY(OES_GetErrMessage) || ENTRY(OESV4_GetErrMessage)))
        return -1;
    const std::index_sequence<0> one;
    const int failed = table->OES_GetErrMessage
        ? askAll(&words, one, table->OES_GetErrMessage, number)
        : askAll(&words, one, table->OESV4_GetErrMessage, table->session, number);
    *words = failed ? "" : kw_utf8_or_gbk(words->c_str());
    // "12051_words" gives 5 here, so the number is 12051 and "words" remains. "_words", "12051"
    // alone and empty words have no such beginning and stay as they are.
    const size_t digits = words->find_first_not_of("0123456789");
    if (!digits || digits == std::string::npos || (*words)[digits] != '_')
        return -1;
    const long status = strtol(words->c_str(), nullptr, 10);
    words->erase(0, digits + 1);
    return status;
}

int ofd_provider::failed(int code)
{
    // Cleared before anything else, so that nothing of an earlier failure shows through when this
    // one brings no words.
    message.clear();
    status = -1;
    // Returns with an empty message and doesn't ask the provider for words.
    if ((unsigned(code) & 0x0fffffff) == cancelledByUser)
        return SIGN_CANCELLED;
    if (code == OES_NO_ANSWER) {
        message = OES_NO_ANSWER_TEXT;
        return SIGN_NO_ANSWER;
    }
    // explain empties message itself, so the general text can only be filled in after it.
    status = explain(code, &message);
    if (message.empty())
        message = "签章组件操作失败！";
    return SIGN_PROVIDER_FAILED;
}

// Of a check. What the provider only could not find out speaks against nobody.
int ofd_provider::refused(int code)
{
    // Has to come first: it sets the status that the choice below reads.
    const int result = failed(code);
    if ((unsigned(code) & 0x0fffffff) == unsupported) { // a kind of key or digest that it doesn't know
        message.clear();
        return SES_UNSUPPORTED;
    }
    // 12053 gives doubt, 12050 and 12051 an unknown signer. Any other number, or none, keeps what
    // failed has returned, so a cancellation or a missing answer comes through unchanged.
    return status == STATUS_OPEN                                 ? int(SIGN_IN_DOUBT)
        : status == STATUS_GOOD || status == STATUS_NO_AUTHORITY ? int(SIGN_UNKNOWN_SIGNER)
                                                                 : result;
}

// Holds for the last failure that went through failed, since only there is status set.
bool ofd_provider::refuses_signer() const { return status == STATUS_REFUSED; }

int ofd_provider::missing()
{
    // Tells a provider without this entry from no provider at all; the code is the same for both.
    message = table ? unsupportedText : "没有签章组件";
    return SIGN_PROVIDER_FAILED;
}

// That speaks against no seal.
int ofd_provider::cannot_verify()
{
    message = table ? unsupportedText : unknownSigner; // without one nobody says whom to trust
    return table ? int(SES_UNSUPPORTED) : int(SIGN_UNKNOWN_SIGNER);
}

template <class Entry, class... Inputs>
int ofd_provider::ask(std::string *answer, Entry entry, const Inputs &...inputs)
{
    // Emptied before the entry is checked, so a missing entry leaves no old text with the caller
    // either.
    answer->clear();
    if (!entry)
        return missing();
    const int code = askAll(&answer, std::index_sequence<0>(), entry, inputs...);
    // An empty answer is a failure even with code 0. Then explain finds no words for 0, and the
    // user gets the general text.
    return code || answer->empty() ? failed(code) : 0;
}

int ofd_provider::info(ofd_provider_info *info)
{
    const auto entry = ENTRY(OES_GetProviderInfo) ? table->OES_GetProviderInfo : ENTRY(OESV4_GetProviderInfo);
    // The entry fills four texts; the fourth has to be taken but is dropped. Unlike in ask, empty
    // ones are no failure.
    std::string extend, *const answers[] = { &info->name, &info->company, &info->version, &extend };
    const int code = entry ? askAll(answers, std::make_index_sequence<4>(), entry) : 0;
    return !entry ? missing() : code ? failed(code) : 0;
}

int ofd_provider::seal_info(const std::string &seal, ofd_seal_info *info)
{
    const auto entry = ENTRY(OES_GetSealInfo);
    // Eleven places, in the order of the entry's outputs. The number in the index sequence below
    // must match, for it decides how many are read from this array.
    std::string *const answers[] = { &info->id, &info->version, &info->vendor, &info->type, &info->name,
        &info->certificate, &info->from, &info->to, &info->made, &info->maker, &info->method };
    const int code = entry ? askAll(answers, std::make_index_sequence<11>(), entry, seal) : 0;
    return !entry ? missing() : code ? failed(code) : 0;
}

int ofd_provider::digest_method(std::string *oid)
{
    // With neither entry, ask gets a null one and answers through missing; ENTRY(session) keeps a
    // null table from being read.
    return ENTRY(OES_GetDigestMethod) ? ask(oid, table->OES_GetDigestMethod)
                                      : ask(oid, ENTRY(OESV4_GetDigestMethod), ENTRY(session));
}

int ofd_provider::sign_method(std::string *oid)
{
    // Also taken when there is neither entry, so that ask reports the lack. Only a provider that
    // has just the later signing entry gets the fixed method.
    if (ENTRY(OES_GetSignMethod) || !ENTRY(OESV4_Sign))
        return ask(oid, ENTRY(OES_GetSignMethod));
    *oid = sm2_with_sm3; // its standard has no other
    return 0;
}

int ofd_provider::sign_time(std::string *time) { return ask(time, ENTRY(OES_GetSignDateTime)); }

int ofd_provider::digest(const std::string &method, const std::string &data, std::string *digest)
{
    // Both entries want the data before the method, the reverse of this function's parameters.
    // Both are strings, so the compiler would not notice a swap.
    return ENTRY(OES_Digest) ? ask(digest, table->OES_Digest, data, method)
                             : ask(digest, ENTRY(OESV4_Digest), ENTRY(session), data, method);
}

int ofd_provider::sign(const std::string &seal_id, const std::string &property, const std::string &digest,
    const std::string &method, const std::string &time, std::string *signed_value)
{
    // The later entry takes neither method nor time, so what the caller passes for them has no
    // effect there.
    return ENTRY(OES_Sign) ? ask(signed_value, table->OES_Sign, seal_id, property, digest, method, time)
                           : ask(signed_value, ENTRY(OESV4_Sign), ENTRY(session), seal_id, property, digest);
}

int ofd_provider::raw_sign(const std::string &certificate_id, const std::string &property,
    const std::string &digest, std::string *signed_value)
{
    // Passed in place of the table's session, as verify_plain does too.
    void *const none = nullptr;
    return ask(signed_value, ENTRY(OESV4_RawSign), none, certificate_id, property, digest);
}

int ofd_provider::verify(const std::string &seal, const std::string &property, const std::string &digest,
    const std::string &method, const std::string &time, const std::string &signed_value, int online)
{
    // Must precede the lines below, which read the table without asking whether there is one.
    if (!ENTRY(OES_Verify) && !ENTRY(OESV4_Verify))
        return cannot_verify();
    // The later entry gets only digest, value and online; seal, property, method and time don't
    // reach it.
    const int code = table->OES_Verify
        ? call(table->OES_Verify, seal, property, digest, method, time, signed_value, online)
        : call(table->OESV4_Verify, table->session, digest, signed_value, online);
    return code ? refused(code) : 0;
}

int ofd_provider::verify_plain(const std::string &digest, const std::string &signed_value)
{
    if (!ENTRY(OESV4_Verify))
        return cannot_verify();
    const int code = call(table->OESV4_Verify, static_cast<void *>(nullptr), digest, signed_value, 0);
    return code ? refused(code) : 0;
}

int ofd_provider::cancel(const std::string &signed_value)
{
    if (!ENTRY(OESV4_CancelSeal) && !ENTRY(OES_CancelSeal))
        return missing();
    // Prefers the later entry when both exist, while the other functions prefer the earlier one.
    const int code = table->OESV4_CancelSeal ? call(table->OESV4_CancelSeal, table->session, signed_value)
                                             : call(table->OES_CancelSeal, signed_value);
    return code ? failed(code) : 0;
}

// In words, too, when that speaks against the certificate.
trust_answer ofd_provider::ask_status(const trust_question &question, std::string *words)
{
    char text[32] = ""; // providers read local time
    const time_t time = question.seconds;
    tm parts = {};
    // Without the entry, a certificate or a time that can be written out, the question stays open
    // and words is left alone.
    if (!ENTRY(OES_CheckCertStatus) || !question.certificate.size || !localtime_r(&time, &parts)
        || !strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &parts))
        return TRUST_OPEN;
    const int code = table->OES_CheckCertStatus(
        base64_standard_encode(question.certificate.data, question.certificate.size).c_str(), text);
    // Code 0 is good without asking for words. Else their number decides, and a code without words
    // leaves the matter open, even if it had a number.
    const long status = code ? explain(code, words) : long(STATUS_GOOD);
    if (code && words->empty())
        return TRUST_OPEN;
    // "12052_words" is a refusal, and so are words without a number, unless the code's low 28 bits
    // are those of untrusted.
    return status == STATUS_GOOD        ? TRUST_GOOD
        : status == STATUS_NO_AUTHORITY ? TRUST_NO_AUTHORITY
        : status == STATUS_OPEN         ? TRUST_UNSURE_REVOKED
        : status == STATUS_UNKNOWN || (status < 0 && (unsigned(code) & 0x0fffffff) == untrusted)
        ? TRUST_OPEN
        : TRUST_REVOKED;
}

kw_found ofd_provider::judge_certificate(
    const std::string &certificate, const certificate_list &carried, signing_time time)
{
    // Kept by answer, since trust_judge may ask more than once; a later question with the same
    // answer replaces the words.
    std::map<trust_answer, std::string> words;
    const auto ask = [&](const trust_question &question) {
        std::string said;
        const trust_answer answer = ask_status(question, &said);
        words[answer] = said;
        return answer;
    };
    switch (trust_judge(der_from(certificate), carried, time, ask)) {
    case TRUST_GOOD:
        return { SIGNER_TRUSTED, "签章证书由可信任的颁发机构签发" };
    case TRUST_UNSURE_REVOKED:
        return { SIGN_IN_DOUBT, words[TRUST_UNSURE_REVOKED] };
    case TRUST_REVOKED_LATER:
        // ask_status never answers "revoked later"; trust_judge concludes it, so the words lie
        // under TRUST_REVOKED.
        return { SIGN_IN_DOUBT, words[TRUST_REVOKED] + "。" + trust_unproven_time };
    case TRUST_REVOKED:
        return { SIGN_PROVIDER_FAILED, words[TRUST_REVOKED] };
    case TRUST_NOT_FOR_SIGNING:
        return { SIGN_PROVIDER_FAILED, "证书不能用于签署文档" };
    default:
        break;
    }
    // Reached when the trust question has not been settled. A certificate that cannot be read
    // skips the check and ends as an unknown signer.
    const x509_ptr read = x509_read(der_from(certificate));
    if (read && !x509_valid_at(read.get(), time.stated)) // whoever has issued it
        return { SIGN_PROVIDER_FAILED, "证书不在有效期内" };
    return { SIGN_UNKNOWN_SIGNER,
        !table                            ? "OES加载失败,证书有效性未知"
            : !table->OES_CheckCertStatus ? "OES接口加载失败,证书有效性未知"
                                          : unknownSigner };
}

std::string ofd_name_text(const certificate_attribute &entry)
{
    std::string text = entry.value.content.text();
    // Such a string holds two bytes for each character, high byte first, and would be garbled if
    // read as UTF-8 or GBK.
    if (entry.value.tag == DER_BMP_STRING)
        kw_to_utf8("UTF-16BE", text.data(), text.size(), &text);
    return kw_utf8_or_gbk(text);
}

static bool hidesName(const std::string &certificate)
{
    certificate_fields fields;
    certificate_read_fields(der_from(certificate), &fields);
    // One part of the subject that reads differently from how it looks is enough.
    return std::any_of(fields.subject.begin(), fields.subject.end(), [](const certificate_attribute &entry) {
        const std::string text = ofd_name_text(entry);
        return text_as_seen(text) != text;
    });
}

void ofd_provider::look_again(const std::string &certificate, int64_t stated, kw_findings *found)
{
    // Both checks only add to the list, so each may leave a finding of its own beside the verdict
    // on the certificate.
    if (ses_is_future(stated))
        found->push_back({ SIGN_IN_DOUBT, TRUST_FUTURE_TEXT });
    if (hidesName(certificate))
        found->push_back({ SIGN_IN_DOUBT,
            "签章有效，但签章者证书的名称含有不可见的字符，签章者可能不是看上去的那个人。" });
}

void ofd_provider::judge_signer(const std::string &certificate, const certificate_list &carried,
    signing_time time, int64_t stated, kw_findings *found)
{
    // The verdict on the certificate is put in first, whatever it is; the further doubts follow
    // it.
    found->push_back(judge_certificate(certificate, carried, time));
    look_again(certificate, stated, found);
}
