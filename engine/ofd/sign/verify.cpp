#include "engine/ofd/sign/verify.h"

#include "crypto/base64.h"
#include "crypto/signed_data.h"
#include "crypto/timestamp.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/sign/integrity.h"
#include "engine/ofd/sign/parts.h"

#include <algorithm>
#include <unordered_set>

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
        { PART_CHANGED, "验证<ofd:Reference>失败" },
        { NO_SIGNED_VALUE, "摘要值验证通过，但无签名值" },
        { SES_MALFORMED, "ASN.1 解析异常" },
        { SES_BAD_TIMESTAMP, "时间戳验证失败" },
        { SES_UNREADABLE_TIMESTAMP, "时间戳解析失败" },
        { 304, "证书验证失败" },
        { SES_BAD_SIGNATURE, "签名值验证失败" },
        { SES_UNSUPPORTED, "不支持的过滤器" },
        { SES_EXPIRED, "证书过期" },
        { SES_NOT_LISTED, "证书不匹配" },
        { SES_BAD_SEAL, "印章验证失败" },
        { SES_OUTSIDE_PERIOD, "签章时间过期" },
        { SES_OTHER_DATA, "签名值不属于该文档" },
    };
    for (const auto &row : texts)
        if (row.code == code)
            return row.text;
    return "";
}

// ---- what is covered ----

static int verifyReference(fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_xml *reference,
    const std::string &method, std::unordered_set<std::string> *covered)
{
    const char *file = fz_xml_att(reference, "FileRef");
    const char *value = fz_xml_get_text(fz_xml_find_down(reference, "CheckValue"));
    if (!file || !value)
        return OFD_ERROR_NO_NODE;
    if (("/" + std::string(file)).find("/../") != std::string::npos) {
        fz_warn(ctx, "[ofd_verify_reference] %s does not name a part", file);
        return PART_CHANGED;
    }
    const std::string path = ofd_part_path(ctx, doc, "/", file);
    if (!ofd_has_part(ctx, doc, path)) {
        fz_warn(ctx, "[ofd_verify_reference] %s is missing", file);
        return OFD_ERROR_NO_PART;
    }
    std::string digest;
    const int code = ofd_digest_part(ctx, doc, provider, method, path, &digest);
    if (code)
        return code;
    std::vector<unsigned char> stated;
    if (!base64_standard_decode(value, &stated)
        || !(der_bytes{ stated.data(), stated.size() } == der_from(digest))) {
        const auto bytes = reinterpret_cast<const unsigned char *>(digest.data());
        fz_warn(ctx, "[ofd_verify_reference] %s %s != %s", file, value,
            base64_standard_encode(bytes, digest.size()).c_str());
        return PART_CHANGED;
    }
    covered->insert(ofd_part_name(doc, path));
    return 0;
}

// A signature that leaves out what the pages are made of says nothing about what the reader sees.
static bool coversPages(fz_context *ctx, ofd_document *doc, const std::unordered_set<std::string> &covered)
{
    const std::vector<std::string> shown = ofd_parts_of_pages(ctx, doc);
    for (const std::string &name : shown)
        if (!covered.count(name) && ofd_has_part(ctx, doc, name)) {
            fz_warn(ctx, "the signature does not cover %s", name.c_str());
            return false;
        }
    // Whoever may change OFD.xml could have another of the covered documents shown in place of the signed
    // one.
    const std::unordered_set<std::string> isShown(shown.begin(), shown.end());
    const auto isOther = [&](const std::string &name) {
        const bool other = !isShown.count(name) && ofd_is_document_root(ctx, doc, name);
        if (other)
            fz_warn(ctx, "the signature covers another document: %s", name.c_str());
        return other;
    };
    return covered.count("/OFD.xml") || std::none_of(covered.begin(), covered.end(), isOther);
}

static int verifyReferences(fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_xml *references)
{
    const char *named = fz_xml_att(references, "CheckMethod");
    const std::string method = named ? named : "MD5";
    ofd_xml *reference = fz_xml_find_down(references, "Reference");
    if (!reference)
        return OFD_ERROR_NO_ENTRY;
    if (ofd_has_doubled_parts(ctx, doc)) {
        fz_warn(ctx, "the package has two parts of one name");
        return PART_CHANGED;
    }
    std::unordered_set<std::string> covered;
    for (; reference; reference = fz_xml_find_next(reference, "Reference"))
        if (const int code = verifyReference(ctx, doc, provider, reference, method, &covered))
            return code;
    return coversPages(ctx, doc, covered) ? 0 : int(PART_CHANGED);
}

// ---- the signed value ----

static int verifyValue(ofd_provider *provider, const ofd_signature &signature,
    const ofd_signature_files &files, ofd_xml *info, int online)
{
    ofd_xml *method = fz_xml_find_down(info, "SignatureMethod");
    ofd_xml *time = fz_xml_find_down(info, "SignatureDateTime");
    const char *digestMethod = fz_xml_att(fz_xml_find_down(info, "References"), "CheckMethod");
    if (!method || (!signature.plain && !time))
        return OFD_ERROR_NO_NODE;
    if (files.signed_value_path.empty())
        return NO_SIGNED_VALUE;
    if (files.signed_value.empty() || (!signature.plain && files.seal.empty()))
        return OFD_ERROR_NO_PART;
    std::string digest;
    int code = ofd_digest_bytes(
        provider, digestMethod ? digestMethod : "MD5", der_from(files.signature_xml), &digest);
    if (code)
        return code;
    if (signature.plain)
        return provider->verify_plain(digest, files.signed_value);

    const char *methodText = fz_xml_get_text(method);
    ses_signature value;
    ses_read_signature(der_from(files.signed_value), &value);
    code = provider->verify(files.seal, value.property.text(), digest, methodText ? methodText : sm2_with_sm3,
        ofd_text(fz_xml_get_text(time)), files.signed_value, online);
    if (code)
        return code;
    // A provider that overlooks these would let a signature pass for every document, or with another picture.
    // It may also read a value that ses_read_signature refuses, such as one with bytes behind it.
    const der_bytes sealed = ses_find_seal(der_from(files.signed_value)),
                    hash = ses_find_digest(der_from(files.signed_value));
    if (sealed.size && !(sealed == der_from(files.seal)))
        return SES_BAD_SEAL;
    return !hash || hash == der_from(digest) ? 0 : int(SES_OTHER_DATA);
}

static int verify(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const ofd_signature &signature,
    const ofd_signature_files &files, int online)
{
    ofd_entry *entry = ofd_read_entry(ctx, doc, signature.path.c_str());
    ofd_xml *info = entry ? fz_xml_find_down(entry->xml, "SignedInfo") : nullptr;
    ofd_xml *references = fz_xml_find_down(info, "References");
    int code = !entry ? OFD_ERROR_NO_PART : references ? 0 : OFD_ERROR_NO_ENTRY;
    code = code ? code : verifyReferences(ctx, doc, provider, references);
    code = code ? code : verifyValue(provider, signature, files, info, online);
    ofd_drop_entry(ctx, entry);
    return code;
}

// ---- what the value says ----

static void describe(const ofd_signature_files &files, ofd_signature *signature)
{
    const der_bytes bytes = der_from(files.signed_value);
    ses_signature value;
    signed_message message;
    signature->timestamp_state = 1;
    int64_t stated = 0; // plain signatures have no time of their own
    signature->time = der_parse_time(files.date_time, &stated) ? der_time_text(stated) : "";
    if (ses_read_signature(bytes, &value)) {
        signature->time = der_time_text(value.time);
        signature->signer = value.signer.text();
        timestamp_info stamp;
        if (value.timestamp.size)
            signature->timestamp_state = timestamp_verify(value.timestamp, value.signature, &stamp);
        signature->timestamp_authority = stamp.authority;
        signature->timestamp_time = stamp.time;
    } else if (signed_message_read(bytes, &message))
        signature->signer = x509_write(signed_message_certificate(message, message.signers.front()).get());
}

int ofd_verify_signature(
    fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_signature *signature, int online)
{
    signature->valid = false;
    signature->timestamp_state = -1;
    ofd_signature_files files;
    int code = doc->progressive ? int(OFD_ERROR_TRY_LATER)
                                : ofd_read_signature_files(ctx, doc, signature->path, &files);
    code = code ? code : verify(ctx, doc, provider, *signature, files, online);
    describe(files, signature);
    const std::string reason = provider->message; // of the check, not of what follows
    if (!signature->plain && signature->seal.id.empty() && !files.seal.empty())
        provider->seal_info(files.seal, &signature->seal);
    provider->message = reason;
    signature->valid = code == 0;
    if (code)
        fz_warn(ctx, "[OFD][ofd_do_verify] ... catch! code: %d, message: %s", code, reason.c_str());
    return code;
}

int ofd_verify_plain_signature(
    fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_entry *entry, const char *method)
{
    const std::string folder = ofd_path_folder(entry->path);
    const char *name = fz_xml_get_text(fz_xml_find_down(entry->xml, "SignedValue"));
    if (!name)
        name = fz_xml_get_text(fz_xml_find_down(entry->xml, "SignedValueLoc"));
    const std::string value = name ? ofd_read_part(ctx, doc, ofd_part_path(ctx, doc, folder, name))
                                   : std::string();
    if (value.empty())
        return OFD_ERROR_NO_PART;
    std::string digest;
    const int code = ofd_digest_bytes(
        provider, method, der_from(ofd_read_part(ctx, doc, entry->path)), &digest);
    return code ? code : provider->verify_plain(digest, value);
}
