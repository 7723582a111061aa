#include "engine/ofd/sign/verify.h"

#include "crypto/algorithm.h"
#include "crypto/digest.h"
#include "crypto/signed_data.h"
#include "crypto/timestamp.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/sign/integrity.h"
#include "engine/ofd/sign/known_parts.h"
#include "engine/ofd/sign/seal_looks.h"
#include "engine/ofd/sign/seen_pages.h"
#include "engine/table/kwpw_ops.h"

#include <algorithm>

// The table hands them on under its own names.
static_assert(int(SES_UNSUPPORTED) == KWPW_UNKNOWN_FORMAT && int(SES_OTHER_DATA) == KWPW_OTHER_DATA);

std::string ofd_signer_doubt_too(int code, const std::string &words)
{
    return "另外，" + (code == SIGN_IN_DOUBT ? words : "无法在本机确认签章者的身份。");
}

const char *ofd_verify_text(int code)
{
    static const struct {
        int code;
        const char *text;
    } texts[] = {
        { 2, "文档页面被修改" },
        { OFD_ERROR_NO_NODE, "签名描述文件不完整" },
        { OFD_ERROR_NO_ENTRY, "签名没有保护任何文件" },
        { OFD_ERROR_NO_PART, "签名文件或被保护的文件缺失" },
        { KWPW_PART_CHANGED, "验证<ofd:Reference>失败" },
        { NO_SIGNED_VALUE, "摘要值验证通过，但无签名值" },
        { PARTLY_COVERED, "签章本身有效，但只保护了文档的一部分，当前显示的内容可能不是签章时的内容。" },
        { OTHER_DOCUMENT, "该签章保护的是另一份文档。" },
        { TEXT_COVERED, "签章有效，但不受该签章保护的批注遮盖了文档内容。" },
        { OTHER_PICTURE, "签章有效，但页面上的图案不是这枚印章的图样。" },
        { TWO_FACED, "签章有效，但有的内容打印出来或在其他程序中与屏幕上显示的不同。" },
        { OTHER_READING, "签章有效，但文件有两种读法，所显示的内容可能与签章时不同。" },
        { UNTOLD, "签章有效，但有的内容在本机无法检查。" },
        { PART_LOCKED, "签章保护的部分页面已加密，输入口令打开后才能验证。" },
        { WEAK_DIGEST,
            "签章本身有效，但它采用的摘要算法（MD5 或 SHA-1）已不安全，文档内容可能在签章之后被替换。" },
        { SES_MALFORMED, "ASN.1 解析异常" },
        { SES_BAD_TIMESTAMP, "时间戳验证失败" },
        { SES_UNREADABLE_TIMESTAMP, "时间戳解析失败" },
        { SES_UNTRUSTED, "证书验证失败" },
        { SES_BAD_SIGNATURE, "签名值验证失败" },
        { SES_UNSUPPORTED, "该签名采用了不支持的格式，无法验证，文档内容可能已被修改。" },
        { SES_EXPIRED, "证书过期" },
        { SES_NOT_LISTED, "证书不匹配" },
        { SES_BAD_SEAL, "印章验证失败" },
        { SES_OUTSIDE_PERIOD, "签章时间过期" },
        { SES_OTHER_DATA, "签名值不属于该文档" },
        { SIGN_UNKNOWN_SIGNER, "签章有效，证书有效性未知" },
    };
    for (const auto &row : texts)
        if (row.code == code)
            return row.text;
    return "";
}

bool ofd_is_wrong(int code)
{
    static const int others[] = { 0, PARTLY_COVERED, WEAK_DIGEST, TEXT_COVERED, OTHER_PICTURE, TWO_FACED,
        OTHER_READING, UNTOLD, PART_LOCKED, OFD_ERROR_TRY_LATER, SIGN_NO_ANSWER, SES_UNSUPPORTED,
        SIGN_UNKNOWN_SIGNER, SIGN_IN_DOUBT, NO_SIGNED_VALUE };
    return std::find(std::begin(others), std::end(others), code) == std::end(others);
}

void ofd_keep_answer(ofd_signature *signature, int code)
{
    signature->judged = code != OFD_ERROR_TRY_LATER && code != SIGN_NO_ANSWER;
    signature->crossed = ofd_is_wrong(code);
    signature->doubtful = code && signature->judged && !signature->crossed;
}

static std::string openPartsText(int open)
{
    std::vector<std::string> parts;
    if (open & KWPW_OPEN_ANNOTATIONS)
        parts.emplace_back("批注");
    if (open & KWPW_OPEN_ATTACHMENTS)
        parts.emplace_back("附件");
    if (open & KWPW_OPEN_TAGS)
        parts.emplace_back("语义标签");
    std::string text;
    for (size_t i = 0; i < parts.size(); ++i)
        text += (i == 0 ? "" : i + 1 < parts.size() ? "、" : "和") + parts[i];
    return text.empty() ? text : "签章有效。" + text + "不受该签章保护，可能是签章之后添加的。";
}

// ---- the signed value ----

int ofd_match_signed_value(const ofd_signature_files &files, const std::string &digest)
{
    const der_bytes bytes = der_from(files.signed_value), sealed = ses_find_seal(bytes),
                    hash = ses_find_digest(bytes);
    if (sealed.size && !(sealed == der_from(files.seal)))
        return SES_BAD_SEAL;
    if (hash && !(hash == der_from(digest)))
        return SES_OTHER_DATA;
    ses_signature value; // what cannot be read whole may say something else to others
    return sealed.size && hash && ses_read_signature(bytes, &value) ? 0 : int(SES_MALFORMED);
}

// Whoever names a digest that nobody knows could have a published value vouch for anything.
static std::string digestAsStated(const std::string &xml, der_bytes stated)
{
    for (const algorithm &row : algorithms()) {
        const std::string digest = row.key ? "" : digest_of(row.oid, der_from(xml));
        if (!digest.empty() && der_from(digest) == stated)
            return digest;
    }
    return {};
}

ofd_value_state ofd_judge_value(const ofd_signature_files &files, const std::string &digest)
{
    if (ofd_match_signed_value(files, digest))
        return VALUE_WRONG;
    ses_signature value;
    ses_read_signature(der_from(files.signed_value), &value);
    switch (ses_verify(value, der_from(digest))) {
    case SES_VALID:
    case SES_EXPIRED:
    case SES_OUTSIDE_PERIOD:
        return VALUE_SOUND;
    case SES_MALFORMED:
    case SES_UNSUPPORTED:
        return VALUE_UNKNOWN;
    default:
        return VALUE_WRONG;
    }
}

ofd_value_state ofd_judge_value(
    fz_context *ctx, ofd_document *doc, const ofd_signature &signature, const ofd_signature_files &files)
{
    if (files.signed_value_path.empty())
        return VALUE_MISSING;
    ofd_provider none(nullptr);
    std::string digest;
    const int code = ofd_digest_part(
        ctx, doc, &none, files.check_method, ofd_find_saved_part(doc, signature.path), &digest);
    if (code != SIGN_PROVIDER_FAILED)
        return code ? VALUE_WRONG : ofd_judge_value(files, digest);
    digest = digestAsStated(
        ofd_read_part(ctx, doc, signature.path), ses_find_digest(der_from(files.signed_value)));
    return digest.empty() || ofd_judge_value(files, digest) == VALUE_WRONG ? VALUE_WRONG : VALUE_UNKNOWN;
}

// A provider that overlooks the digest would let a signature pass for every document.
static int verifyPlainValue(ofd_provider *provider, const std::string &digest, const std::string &value)
{
    signed_message message;
    const int code = provider->verify_plain(digest, value);
    const bool other = !ofd_is_wrong(code) && signed_message_read(der_from(value), &message)
        && signed_message_denies(message, der_from(digest));
    return other ? int(SES_OTHER_DATA) : code;
}

// Other programs sign the file itself, of which the provider knows the digest alone. Without such a signature
// the answer stays what it was.
static int verifyPlainFile(
    ofd_provider *provider, const std::string &file, const std::string &value, int answer)
{
    signed_message message;
    if (provider->refuses_signer || !signed_message_read(der_from(value), &message)
        || message.signers.size() != 1
        || !signed_message_verify(message, message.signers.front(), source_of(der_from(file))))
        return answer;
    const message_signer &signer = message.signers.front();
    const x509_ptr certificate = signed_message_certificate(message, signer);
    const int64_t stated = message_signing_time(signer);
    provider->message.clear();
    if (!x509_is_for_signing(certificate.get()))
        return SES_UNTRUSTED;
    timestamp_info stamp;
    const der_bytes token = message_timestamp(signer);
    const int state = token ? timestamp_verify(token, signer.signature, &stamp, stated) : 1;
    const bool proven = ofd_judge_timestamp(provider, state, stamp) == SES_VALID;
    std::string words;
    const int code = provider->check_certificate(x509_write(certificate.get()),
        signed_message_certificates(message),
        proven ? signing_time(stamp.time, stamp.time) : signing_time(stated ? stated : ::time(nullptr)),
        &words);
    if (code && code != SIGN_UNKNOWN_SIGNER)
        provider->message = words;
    return code;
}

static int verifyValue(fz_context *ctx, ofd_document *doc, ofd_provider *provider,
    const ofd_signature &signature, const ofd_signature_files &files, ofd_xml *info, int online)
{
    if (!info)
        return OFD_ERROR_NO_NODE;
    if (files.signed_value_path.empty())
        return NO_SIGNED_VALUE;
    if (files.signed_value.empty() || (!signature.plain && files.seal.empty()))
        return OFD_ERROR_NO_PART;
    std::string digest;
    int code = ofd_digest_part(
        ctx, doc, provider, files.check_method, ofd_find_saved_part(doc, signature.path), &digest);
    if (code)
        return code;
    if (signature.plain && !provider->table)
        return SIGN_UNKNOWN_SIGNER;
    if (signature.plain) {
        signed_message message;
        code = verifyPlainValue(provider, digest, files.signed_value);
        if (ofd_is_wrong(code))
            code = verifyPlainFile(
                provider, ofd_read_part(ctx, doc, signature.path), files.signed_value, code);
        if (ofd_is_wrong(code) || !signed_message_read(der_from(files.signed_value), &message))
            return code;
        const message_signer &signer = message.signers.front();
        return provider->look_again(code, x509_write(signed_message_certificate(message, signer).get()),
            message_signing_time(signer));
    }

    ses_signature value; // it has the method and the time, too, which need not be told beside it
    ses_read_signature(der_from(files.signed_value), &value);
    const std::string method = files.sign_method.empty() ? der_oid_text(value.method) : files.sign_method;
    const std::string time = files.date_time.empty() ? der_time_text(value.time) : files.date_time;
    code = provider->table // else nobody says whom to trust
        ? provider->verify(files.seal, value.property.text(), digest, method.empty() ? sm2_with_sm3 : method,
            time, files.signed_value, online)
        : int(SIGN_UNKNOWN_SIGNER);
    if (ofd_is_wrong(code))
        return code;
    // A provider that overlooks the rest would let a signature pass for every document, or with another
    // picture.
    const int other = ofd_match_signed_value(files, digest),
              fault = code == SIGN_UNKNOWN_SIGNER ? ses_verify(value, der_from(digest)) : int(SES_VALID);
    return other ? other
        : fault == SES_EXPIRED || fault == SES_OUTSIDE_PERIOD
        ? fault
        : provider->look_again(code, value.signer.text(), value.time);
}

static bool isWeak(const ofd_signature_files &files, const ofd_covered_parts &covered)
{
    ses_signature value;
    signed_message message;
    const der_bytes bytes = der_from(files.signed_value);
    return covered.begin()->second.size() < strong_digest_size
        || (ses_read_signature(bytes, &value) ? ses_is_weak(value)
                                              : signed_message_read(bytes, &message)
                    && signed_message_is_weak(message, message.signers.front()));
}

static int judgeLooks(
    fz_context *ctx, ofd_document *doc, ofd_signature *signature, const ofd_signature_files &files)
{
    const auto judge = [signature](bool found, const char *untold, int code, const char *question) {
        if (untold)
            signature->untold = kw_untold_text(untold, question);
        return untold ? int(UNTOLD) : found ? code : 0;
    };
    const ofd_found_page covered = ofd_find_covered_page(ctx, doc, signature);
    int code = judge(covered.number, covered.untold, TEXT_COVERED, "批注是否遮盖了文档内容");
    if (!code && !signature->plain) {
        const kw_finding<bool> seal = ofd_shows_seal(ctx, doc, signature, files);
        code = judge(!seal.value, seal.untold, OTHER_PICTURE, "页面上的图案是不是这枚印章的图样");
    }
    if (code)
        return code;
    const ofd_found_page other = ofd_find_two_faced_page(ctx, doc, signature);
    return judge(other.number, other.untold, TWO_FACED, "打印的内容与屏幕上显示的是否相同");
}

static int verify(fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_signature *signature,
    const ofd_signature_files &files, ofd_xml *signature_xml, int online)
{
    ofd_xml *info = fz_xml_find_down(signature_xml, "SignedInfo");
    ofd_covered_parts covered;
    int parts = ofd_check_references(
        ctx, doc, provider, signature->path, fz_xml_find_down(info, "References"), &covered);
    int value = verifyValue(ctx, doc, provider, *signature, files, info, online);
    // No page shows a seal that is wrong in itself, whatever its provider says or nobody here knows.
    const bool isFalse = !signature->plain && ofd_judge_value(ctx, doc, *signature, files) == VALUE_WRONG;
    if (isFalse && !ofd_is_wrong(value)) {
        value = SES_BAD_SIGNATURE;
        provider->message.clear();
    }
    if (parts == SIGN_PROVIDER_FAILED) // the digest is one that nobody here knows
        parts = isFalse ? SES_BAD_SIGNATURE : SES_UNSUPPORTED;
    if (parts == PART_LOCKED && ofd_is_wrong(value))
        parts = 0;
    const bool isOpen = !parts && (!value || value == SIGN_UNKNOWN_SIGNER || value == SIGN_IN_DOUBT);
    int code = isOpen ? ofd_judge_coverage(ctx, doc, covered, signature) : parts;
    if (isOpen && !code)
        code = judgeLooks(ctx, doc, signature, files);
    signature->by_stranger = isOpen && value;
    if ((!code || code == PARTLY_COVERED) && isOpen && isWeak(files, covered))
        code = WEAK_DIGEST;
    const bool isContinued = code == PARTLY_COVERED && ofd_covers_continued_version(ctx, doc, covered);
    const std::string text = isContinued ? "该签章保护的是文件中页数不同的另一个版本，可在“多文档”中打开它。"
                                           "只在当前版本中的页面不受该签章保护。"
        : code == UNTOLD ? signature->untold
                         : ofd_verify_text(code);
    if (code) // the provider spoke of the value
        provider->message = isOpen && value ? text + ofd_signer_doubt_too(value, provider->message)
            : isContinued                   ? text
                                            : "";
    if (code == OTHER_DOCUMENT && ofd_covers_other_version(ctx, doc, covered))
        provider->message = "该签章保护的是文件中的另一个版本或另一份文档，可在“多文档”中打开它。";
    return code ? code : value;
}

// ---- what the value says ----

int ofd_judge_timestamp(ofd_provider *provider, int state, const timestamp_info &stamp)
{
    std::string words;
    const int authority = state == SES_VALID ? provider->check_certificate(
                              stamp.authority, stamp.carried, signing_time(stamp.time, stamp.time), &words)
                                             : 0;
    if (state == SES_UNSUPPORTED || authority == SIGN_UNKNOWN_SIGNER)
        return KWPW_TIMESTAMP_UNCONFIRMED;
    return authority ? int(SES_UNTRUSTED) : state;
}

static void readTimestamp(ofd_provider *provider, der_bytes token, der_bytes signature_value,
    int64_t signed_at, ofd_signature *signature)
{
    timestamp_info stamp;
    const int state = token.size ? timestamp_verify(token, signature_value, &stamp, signed_at) : 1;
    signature->timestamp_state = ofd_judge_timestamp(provider, state, stamp);
    signature->timestamp_authority = stamp.authority;
    signature->timestamp_time = stamp.time;
}

void ofd_describe_signature(
    ofd_provider *provider, const ofd_signature_files &files, ofd_signature *signature)
{
    const der_bytes bytes = der_from(files.signed_value);
    ses_signature value;
    signed_message message;
    signature->timestamp_state = 1;
    if (signature->plain) // else the seal tells it
        signature->seal.method = files.sign_method;
    int64_t stated = 0; // where the value has no time of its own
    bool zoned = true;
    signature->time = der_parse_time(files.date_time, &stated, &zoned) ? der_time_as_known(stated, zoned)
                                                                       : "";
    if (ses_read_signature(bytes, &value)) {
        signature->time = der_time_as_known(value.time, value.zoned);
        signature->signer = value.signer.text();
        readTimestamp(provider, value.timestamp, value.signature, value.time, signature);
    } else if (signed_message_read(bytes, &message)) {
        const message_signer &signer = message.signers.front();
        int64_t time = message_signing_time(signer);
        if (time || timestamp_read_time(bytes, &time)) // a PDF document may be stamped itself
            signature->time = der_time_text(time);
        signature->signer = x509_write(signed_message_certificate(message, signer).get());
    }
}

int ofd_sign_load_info(fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_signature *signature)
{
    ofd_signature_files files;
    const int code = ofd_read_signature_files(ctx, doc, signature->path, &files);
    if (code)
        return code;
    ofd_describe_signature(provider, files, signature);
    return files.seal.empty() ? int(OFD_ERROR_NO_PART) : provider->seal_info(files.seal, &signature->seal);
}

int ofd_verify_signature(
    fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_signature *signature, int online)
{
    signature->open_parts = 0;
    signature->coverage_known = false;
    signature->open_annotations.clear();
    signature->timestamp_state = -1;
    ofd_signature_files files;
    ofd_entry *entry = doc->progressive ? nullptr : ofd_read_entry(ctx, doc, signature->path.c_str());
    int code = doc->progressive ? int(OFD_ERROR_TRY_LATER)
                                : ofd_read_signature_files(ctx, doc, entry, &files);
    code = code ? code : verify(ctx, doc, provider, signature, files, entry->xml, online);
    ofd_drop_entry(ctx, entry);
    ofd_describe_signature(provider, files, signature);
    const std::string reason = provider->message; // of the check, not of what follows
    if (!signature->plain && signature->seal.id.empty() && !files.seal.empty())
        provider->seal_info(files.seal, &signature->seal);
    provider->message = reason;
    ofd_keep_answer(signature, code);
    signature->verdict = !reason.empty() ? reason
        : code == UNTOLD                 ? signature->untold
        : code                           ? ofd_verify_text(code)
                                         : openPartsText(signature->open_parts);
    if (code)
        fz_warn(ctx, "[OFD][ofd_do_verify] ... catch! code: %d, message: %s", code, reason.c_str());
    return code;
}

int ofd_verify_plain_signature(
    fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_entry *entry, const char *method)
{
    const std::string folder = ofd_path_folder(entry->path);
    const char *name = kw_xml_get_text(fz_xml_find_down(entry->xml, "SignedValue"));
    if (!name)
        name = kw_xml_get_text(fz_xml_find_down(entry->xml, "SignedValueLoc"));
    const std::string value = name ? ofd_read_part(ctx, doc, ofd_part_path(ctx, doc, folder, name))
                                   : std::string();
    if (value.empty())
        return OFD_ERROR_NO_PART;
    std::string digest;
    const int code = ofd_digest_bytes(
        provider, method, der_from(ofd_read_part(ctx, doc, entry->path)), &digest);
    return code ? code : verifyPlainValue(provider, digest, value);
}
