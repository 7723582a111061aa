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

int ofd_conclude(fz_context *ctx, ofd_signature *signature)
{
    const int code = kw_judge(&signature->findings, &signature->verdict);
    signature->judged = kw_is_known(code);
    signature->crossed = kw_is_wrong(code);
    signature->doubtful = code && signature->judged && !signature->crossed;
    if (code)
        fz_warn(ctx, "signature %d, code %d: %s", signature->id, code,
            kw_list_findings(signature->findings).c_str());
    return code;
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
    const bool other = !kw_is_wrong(code) && signed_message_read(der_from(value), &message)
        && signed_message_denies(message, der_from(digest));
    return other ? int(SES_OTHER_DATA) : code;
}

// Other programs sign the file itself, of which the provider knows the digest alone.
static bool signsFile(const signed_message &message, const std::string &file)
{
    return message.signers.size() == 1
        && signed_message_verify(message, message.signers.front(), source_of(der_from(file)));
}

static void judgePlainValue(ofd_provider *provider, const std::string &digest, const std::string &file,
    const std::string &value, kw_findings *found)
{
    const int code = verifyPlainValue(provider, digest, value);
    signed_message message;
    if (!signed_message_read(der_from(value), &message)) {
        found->push_back({ code, provider->message });
        return;
    }
    const message_signer &signer = message.signers.front();
    const x509_ptr certificate = signed_message_certificate(message, signer);
    const int64_t stated = message_signing_time(signer);
    if (!kw_is_wrong(code) || provider->refuses_signer || !signsFile(message, file)) {
        if (code)
            found->push_back({ code, provider->message });
        provider->look_again(x509_write(certificate.get()), stated, found);
        return;
    }
    if (!x509_is_for_signing(certificate.get()))
        found->push_back({ SES_UNTRUSTED });
    timestamp_info stamp;
    const der_bytes token = message_timestamp(signer);
    const int state = token ? timestamp_verify(token, signer.signature, &stamp, stated) : 1;
    const bool proven = ofd_judge_timestamp(provider, state, stamp) == SES_VALID;
    provider->judge_signer(x509_write(certificate.get()), signed_message_certificates(message),
        proven ? signing_time(stamp.time, stamp.time) : signing_time(stated ? stated : ::time(nullptr)),
        stated, found);
}

static void judgeSealedValue(ofd_provider *provider, const std::string &digest,
    const ofd_signature_files &files, int online, kw_findings *found)
{
    ses_signature value; // it has the method and the time, too, which need not be told beside it
    ses_read_signature(der_from(files.signed_value), &value);
    const std::string method = files.sign_method.empty() ? der_oid_text(value.method) : files.sign_method;
    const std::string time = files.date_time.empty() ? der_time_text(value.time) : files.date_time;
    const int code = provider->verify(files.seal, value.property.text(), digest,
        method.empty() ? sm2_with_sm3 : method, time, files.signed_value, online);
    if (code)
        found->push_back({ code, provider->message });
    if (kw_is_wrong(code))
        return;
    // A provider that overlooks the rest would let a signature pass for every document, or with another
    // picture.
    const int other = ofd_match_signed_value(files, digest),
              fault = code == SIGN_UNKNOWN_SIGNER ? ses_verify(value, der_from(digest)) : int(SES_VALID);
    if (other || fault == SES_EXPIRED || fault == SES_OUTSIDE_PERIOD)
        found->push_back({ other ? other : fault });
    provider->look_again(value.signer.text(), value.time, found);
}

static void judgeValue(fz_context *ctx, ofd_document *doc, ofd_provider *provider,
    const ofd_signature &signature, const ofd_signature_files &files, int online, kw_findings *found)
{
    std::string digest;
    const int code = files.signed_value_path.empty() ? int(NO_SIGNED_VALUE)
        : files.signed_value.empty() || (!signature.plain && files.seal.empty())
        ? int(OFD_ERROR_NO_PART)
        : ofd_digest_part(
            ctx, doc, provider, files.check_method, ofd_find_saved_part(doc, signature.path), &digest);
    if (code) // the digest may be one that nobody here knows
        found->push_back({ code == SIGN_PROVIDER_FAILED ? int(SES_UNSUPPORTED) : code });
    else if (!signature.plain)
        judgeSealedValue(provider, digest, files, online, found);
    else
        judgePlainValue(provider, digest, ofd_read_part(ctx, doc, signature.path), files.signed_value, found);
    // No page shows a seal that is wrong in itself, whatever its provider says or nobody here knows.
    if (!signature.plain && !kw_any_wrong(*found)
        && ofd_judge_value(ctx, doc, signature, files) == VALUE_WRONG)
        found->push_back({ SES_BAD_SIGNATURE });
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

static void judgeLooks(
    fz_context *ctx, ofd_document *doc, ofd_signature *signature, const ofd_signature_files &files)
{
    kw_findings *found = &signature->findings;
    const auto judge = [found](const ofd_found_page &page, int code, const char *question) {
        if (page.untold)
            found->push_back(kw_untold(page.untold, question));
        else if (page.number)
            found->push_back({ code, "", kw_page_place(page.number) });
    };
    judge(ofd_find_covered_page(ctx, doc, signature), TEXT_COVERED, "批注是否遮盖了文档内容");
    if (!signature->plain) {
        const kw_finding<bool> seal = ofd_shows_seal(ctx, doc, signature, files);
        if (seal.untold)
            found->push_back(kw_untold(seal.untold, "页面上的图案是不是这枚印章的图样"));
        else if (!seal.value)
            found->push_back({ OTHER_PICTURE });
    }
    judge(ofd_find_two_faced_page(ctx, doc, signature), TWO_FACED, "打印的内容与屏幕上显示的是否相同");
}

// Nothing speaks against it but what the signer's check leaves open.
static bool isOpen(const kw_findings &found)
{
    return std::all_of(found.begin(), found.end(),
        [](const kw_found &each) { return each.code == SIGN_UNKNOWN_SIGNER || each.code == SIGN_IN_DOUBT; });
}

static void verify(fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_signature *signature,
    const ofd_signature_files &files, ofd_xml *signature_xml, int online)
{
    kw_findings *found = &signature->findings;
    ofd_covered_parts covered;
    ofd_check_references(ctx, doc, provider, signature->path,
        fz_xml_find_down(fz_xml_find_down(signature_xml, "SignedInfo"), "References"), &covered, found);
    judgeValue(ctx, doc, provider, *signature, files, online, found);
    signature->by_stranger = isOpen(*found) && !found->empty();
    if (!isOpen(*found))
        return;
    ofd_judge_coverage(ctx, doc, covered, signature);
    if (!kw_any_wrong(*found))
        judgeLooks(ctx, doc, signature, files);
    if (isWeak(files, covered))
        found->push_back({ WEAK_DIGEST });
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
    signature->findings.clear();
    signature->open_parts = 0;
    signature->coverage_known = false;
    signature->open_annotations.clear();
    ofd_signature_files files;
    ofd_entry *entry = doc->progressive ? nullptr : ofd_read_entry(ctx, doc, signature->path.c_str());
    if (const int code = doc->progressive ? int(OFD_ERROR_TRY_LATER)
                                          : ofd_read_signature_files(ctx, doc, entry, &files))
        signature->findings.push_back({ code });
    else
        verify(ctx, doc, provider, signature, files, entry->xml, online);
    ofd_drop_entry(ctx, entry);
    ofd_describe_signature(provider, files, signature);
    if (!signature->plain && signature->seal.id.empty() && !files.seal.empty())
        provider->seal_info(files.seal, &signature->seal);
    return ofd_conclude(ctx, signature);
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
