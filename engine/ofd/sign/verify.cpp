/*
 * Checks signatures and the signed list of all parts, and keeps what it finds as codes.
 * ofd_verify_signature empties the findings, has the covered parts and then the signed value
 * judged, goes on to coverage and looks only while nothing but the signer is open, and ends in
 * ofd_conclude, which sets the flags. The provider says whom to trust; checkSealed and
 * verifyPlainValue see for themselves whether a value belongs to the document. ofd_do_integrity
 * writes /OFDEntries.xml and its value, which ofd_verify_integrity and ofd_verify_filelist compare
 * with the parts.
 */
#include "engine/ofd/sign/verify.h"

#include "crypto/algorithm.h"
#include "crypto/base64.h"
#include "crypto/digest.h"
#include "crypto/signed_data.h"
#include "engine/fitz/identifiers.h"
#include "engine/fitz/util.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/sign/parts.h"
#include "engine/ofd/sign/seen_pages.h"
#include "engine/ofd/write/deleted_page.h"
#include "engine/ofd/write/fonts_subset.h"
#include "engine/ofd/write/version_files.h"
#include "engine/table/kwpw_ops.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <unordered_map>
#include <unordered_set>

int ofd_conclude(fz_context *ctx, ofd_signature *signature)
{
    // One code stands for all findings, and the flags follow from it: a wrong one crosses the seal
    // out, and doubtful is left for a check that came to its end without a wrong one.
    const int code = kw_judge(&signature->findings, &signature->verdict);
    signature->judged = kw_is_known(code);
    signature->crossed = kw_is_wrong(code);
    signature->doubtful = signature->judged && !signature->crossed && kw_leaves_mark(signature->findings);
    if (code)
        fz_warn(ctx, "signature %d, code %d: %s", signature->id, code,
            kw_list_findings(signature->findings).c_str());
    return code;
}

// ---- who signed ----

int ofd_judge_timestamp(ofd_provider *provider, int state, const timestamp_info &stamp)
{
    if (state != SES_VALID)
        return state == SES_UNSUPPORTED ? int(KWPW_TIMESTAMP_UNCONFIRMED) : state;
    // Valid means so far that the stamp fits, not that its clock is known. So the authority is
    // judged for the very moment it states: a trusted one keeps SES_VALID, an unknown one leaves
    // the time unconfirmed, and any other answer makes it untrusted.
    const signing_time time(stamp.time, stamp.time);
    const int authority = provider->judge_certificate(stamp.authority, stamp.carried, time).code;
    return authority == SIGNER_TRUSTED     ? state
        : authority == SIGN_UNKNOWN_SIGNER ? int(KWPW_TIMESTAMP_UNCONFIRMED)
                                           : int(SES_UNTRUSTED);
}

void ofd_judge_signer(
    ofd_provider *provider, const kw_pdf_value_info &info, int64_t since, ofd_signature *signature)
{
    // The time in the value comes first, then signature->time, then the present, so that there is
    // a time to judge by in each case.
    int64_t stated = info.time;
    if (!stated && !der_parse_time(signature->time, &stated)) // that beside the value, which is signed, too
        stated = time(nullptr);
    const bool isStamped = info.timestamp.time
        && ofd_judge_timestamp(provider, info.timestamp_state, info.timestamp) == SES_VALID;
    const int64_t stamped = isStamped ? info.timestamp.time : 0;
    kw_findings found;
    provider->judge_signer(info.signer, info.carried,
        stamped ? signing_time(stamped, stamped) : signing_time(stated, since), stated, &found);
    for (kw_found &one : found) {
        if (kw_is_wrong(one.code) && trust_ended_between(der_from(info.signer), stated, stamped))
            one.rule += std::string("。") + trust_stamped_later;
        // For a value that is itself a time stamp the signer is a clock, so the two answers about
        // him become answers about it. The new finding replaces the code and the rule together.
        if (info.is_timestamp && one.code == SIGN_UNKNOWN_SIGNER) // that says nothing of who signed
            one = { UNKNOWN_CLOCK };
        if (info.is_timestamp && one.code == SIGNER_TRUSTED)
            one = { STAMPED };
        signature->findings.push_back(one);
    }
}

// ---- the signed value ----

static int readValue(const ofd_signature_files &files, const std::string &data, kw_pdf_value_info *info)
{
    // A seal inside makes it a GM.sm2seal, anything else is read as detached PKCS#7. describe and
    // verify pass "" as data to get info alone and ignore the code.
    const der_bytes value = der_from(files.signed_value);
    return kw_pdf_value_verify(ses_find_seal(value).size ? "GM.sm2seal" : "adbe.pkcs7.detached", value,
        source_of(der_from(data)), {}, info);
}

// What can be told of a seal's value without asking whom to trust: whether it belongs to its Signature.xml,
// whose digest is given, and to the seal beside it, and who has made it.
static int checkSealed(const ofd_signature_files &files, const std::string &digest)
{
    // Contradictions come first: a seal or digest other than the given one is told even where the
    // rest of the value cannot be read.
    const der_bytes bytes = der_from(files.signed_value), sealed = ses_find_seal(bytes),
                    hash = ses_find_digest(bytes);
    if (sealed.size && !(sealed == der_from(files.seal)))
        return SES_BAD_SEAL;
    if (hash && !(hash == der_from(digest)))
        return SES_OTHER_DATA;
    ses_signature value; // what cannot be read whole may say something else to others
    if (!sealed.size || !hash || !ses_read_signature(bytes, &value))
        return SES_MALFORMED;
    const int code = ses_verify(value, der_from(digest));
    // The value was read whole above, so malformed no longer counts against it here:
    // ofd_is_value_wrong lets SES_UNSUPPORTED pass.
    return code == SES_MALFORMED ? int(SES_UNSUPPORTED) : code; // certificates of an unknown kind
}

static bool isOfAnotherTime(int code) { return code == SES_EXPIRED || code == SES_OUTSIDE_PERIOD; }

// Whoever names a digest that nobody knows could have a published value vouch for anything: by one that is
// known.
static std::string digestAsStated(const std::string &xml, der_bytes stated)
{
    // Finds the method by trial: those without a key digest the XML in turn, and the first result
    // equal to the stated digest is taken. "" means that none fits.
    for (const algorithm &row : algorithms())
        if (std::string digest = row.key ? "" : digest_of(row.oid, der_from(xml)); der_from(digest) == stated)
            return digest;
    return {};
}

bool ofd_is_value_wrong(const ofd_signature_files &files, const std::string &digest)
{
    // Only a contradiction is wrong. What is unsupported stays open, and so do the two codes about
    // time, which are a question of dates and not of this document.
    const int code = checkSealed(files, digest);
    return code && code != SES_UNSUPPORTED && !isOfAnotherTime(code);
}

bool ofd_is_value_wrong(
    fz_context *ctx, ofd_document *doc, const ofd_signature &signature, const ofd_signature_files &files)
{
    // Does without the CheckMethod, so that judgeValue can ask even where that names a digest
    // nobody knows.
    const std::string digest = digestAsStated(
        ofd_read_part(ctx, doc, signature.path), ses_find_digest(der_from(files.signed_value)));
    return digest.empty() || ofd_is_value_wrong(files, digest);
}

// A provider that overlooks the digest would let a signature pass for every document.
static int verifyPlainValue(ofd_provider *provider, const std::string &digest, const std::string &value)
{
    signed_message message;
    const int code = provider->verify_plain(digest, value);
    // The value is read again only where the provider finds nothing wrong. If it denies this
    // digest, SES_OTHER_DATA replaces the provider's answer; if it cannot be read, that answer
    // stands.
    const bool other = !kw_is_wrong(code) && signed_message_read(der_from(value), &message)
        && signed_message_denies(message, der_from(digest));
    return other ? int(SES_OTHER_DATA) : code;
}

static void judgePlainValue(ofd_provider *provider, const std::string &digest, const std::string &file,
    const ofd_signature_files &files, ofd_signature *signature)
{
    const int code = verifyPlainValue(provider, digest, files.signed_value);
    const std::string words = provider->message;
    kw_pdf_value_info info;
    // Other programs sign the file itself, of which the provider knows the digest alone.
    const int own = readValue(files, file, &info);
    // If the value fits the file's bytes where the provider found it wrong for their digest, only
    // the signer is left to judge, and the provider's code is dropped. SES_UNTRUSTED will do, as
    // fitting and trust are two questions. A signer whom the provider refuses does not get in this
    // way.
    if (kw_is_wrong(code) && !provider->refuses_signer() && (own == SES_VALID || own == SES_UNTRUSTED)) {
        ofd_judge_signer(provider, info, 0, signature);
        return;
    }
    if (code)
        signature->findings.push_back({ code, words });
    provider->look_again(info.signer, info.time, &signature->findings);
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
    // A provider that overlooks the rest would let a signature pass for every document, or with another
    // picture. Of times it may know more.
    const int own = kw_is_wrong(code) ? int(SES_VALID) : checkSealed(files, digest);
    // SES_EXPIRED, for one, is left out when the provider has answered for the signer, and counts
    // when it does not know him.
    if (own != SES_VALID && own != SES_UNSUPPORTED && (!isOfAnotherTime(own) || code == SIGN_UNKNOWN_SIGNER))
        found->push_back({ own });
    provider->look_again(value.signer.text(), value.time, found);
}

static void judgeValue(fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_signature *signature,
    const ofd_signature_files &files, int online)
{
    kw_findings *found = &signature->findings;
    std::string digest;
    // Three cases are told apart before the value is judged: none is named, a named file or the
    // seal of a sealed signature has no data, or no digest can be made. Only code 0 leaves a
    // digest for the branches below.
    const int code = files.signed_value_path.empty() ? int(NO_SIGNED_VALUE)
        : files.signed_value.empty() || (!signature->plain && files.seal.empty())
        ? int(OFD_ERROR_NO_PART)
        : ofd_digest_part(
            ctx, doc, provider, files.check_method, ofd_find_saved_part(doc, signature->path), &digest);
    if (code) // the digest may be one that nobody here knows
        found->push_back({ code == SIGN_PROVIDER_FAILED ? int(SES_UNSUPPORTED) : code });
    else if (!signature->plain)
        judgeSealedValue(provider, digest, files, online, found);
    else
        judgePlainValue(provider, digest, ofd_read_part(ctx, doc, signature->path), files, signature);
    // No page shows a seal that is wrong in itself, whatever its provider says or nobody here knows.
    if (!signature->plain && code && code != NO_SIGNED_VALUE && !kw_any_wrong(*found)
        && ofd_is_value_wrong(ctx, doc, *signature, files))
        found->push_back({ SES_BAD_SIGNATURE });
}

// Nothing speaks against it but what the signer's check leaves open.
static bool isOpen(const kw_findings &found)
{
    // No findings at all count as open, too.
    return std::all_of(found.begin(), found.end(), [](const kw_found &each) {
        return each.code == SIGN_UNKNOWN_SIGNER || each.code == SIGN_IN_DOUBT || each.code == SIGNER_TRUSTED;
    });
}

static void verify(fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_signature *signature,
    const ofd_signature_files &files, int online)
{
    kw_findings *found = &signature->findings;
    ofd_covered_parts covered;
    ofd_check_references(ctx, doc, provider, signature->path, &covered, found);
    judgeValue(ctx, doc, provider, signature, files, online);
    std::string words;
    // Here only the signer can be the reason for a code. The words are thrown away: ofd_conclude
    // judges again once the later findings are in.
    signature->by_stranger = isOpen(*found) && kw_judge(found, &words);
    if (!isOpen(*found))
        return;
    ofd_judge_coverage(ctx, doc, covered, signature);
    if (!kw_any_wrong(*found))
        ofd_judge_looks(ctx, doc, signature);
    kw_pdf_value_info info;
    readValue(files, "", &info);
    // Added last: WEAK_DIGEST is not among the codes that isOpen lets pass and would have ended
    // the check above.
    if (info.weak_digest || covered.begin()->second.size() < strong_digest_size)
        found->push_back({ WEAK_DIGEST });
}

// ---- what the value says ----

void ofd_keep_value(ofd_provider *provider, const kw_pdf_value_info &info, ofd_signature *signature)
{
    // A value without a time leaves signature->time alone. describe relies on that and puts the
    // time from SignatureDateTime there first.
    if (info.time)
        signature->time = der_time_as_known(info.time, info.zoned);
    signature->signer = info.signer;
    signature->timestamp_state = ofd_judge_timestamp(provider, info.timestamp_state, info.timestamp);
    signature->timestamp_authority = info.timestamp.authority;
    signature->timestamp_time = info.timestamp.time;
}

static void describe(ofd_provider *provider, const ofd_signature_files &files, ofd_signature *signature)
{
    if (signature->plain) // else the seal tells it
        signature->seal.method = files.sign_method;
    int64_t stated = 0; // where the value has no time of its own
    bool zoned = true;
    // A date that cannot be read empties the time, so that none of an earlier check is left.
    signature->time = der_parse_time(files.date_time, &stated, &zoned) ? der_time_as_known(stated, zoned)
                                                                       : "";
    kw_pdf_value_info info;
    readValue(files, "", &info);
    ofd_keep_value(provider, info, signature);
}

int ofd_sign_load_info(fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_signature *signature)
{
    ofd_signature_files files;
    if (const int code = ofd_read_signature_files(ctx, doc, signature->path, &files))
        return code;
    describe(provider, files, signature);
    return files.seal.empty() ? int(OFD_ERROR_NO_PART) : provider->seal_info(files.seal, &signature->seal);
}

int ofd_verify_signature(
    fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_signature *signature, int online)
{
    // The steps below only append, so what the last check left must go first.
    signature->findings.clear();
    signature->open_parts = 0;
    signature->coverage_known = false;
    signature->open_annotations.clear();
    ofd_signature_files files;
    if (const int code = doc->progressive ? int(OFD_ERROR_TRY_LATER)
                                          : ofd_read_signature_files(ctx, doc, signature->path, &files))
        signature->findings.push_back({ code });
    else
        verify(ctx, doc, provider, signature, files, online);
    describe(provider, files, signature);
    if (!signature->plain && signature->seal.id.empty() && !files.seal.empty())
        provider->seal_info(files.seal, &signature->seal);
    return ofd_conclude(ctx, signature);
}

// ---- the signed list of all parts ----

static const char *const listPath = "/OFDEntries.xml";
static const char *const valuePath = "/signedvalue.dat";

// Paths are compared without case, with or without the first "/".
static std::string folded(const char *path) { return kw_ascii_lower(path + (*path == '/')); }

// Of the bytes that saving writes; empty for a part that is not there.
static std::string digestOf(fz_context *ctx, ofd_document *doc, const ofd_saved_part &part)
{
    std::string digest;
    // An empty result differs from the 44 characters that base64 makes of the 32 bytes of an SM3
    // digest, so a part listed with one that is gone shows as changed.
    if (ofd_digest_part(ctx, doc, nullptr, sm3_oid, part, &digest))
        return {};
    return base64_standard_encode(der_from(digest).data, digest.size());
}

ofd_xml *ofd_new_filelist(fz_context *ctx)
{
    ofd_xml *root = ofd_new_root(ctx, "DocEntries");
    kw_xml_add_attributes(ctx, root,
        kw_xml_new_attribute_list(ctx, 4, "ID", "1", "CreatorName", "QuorelPagewell", "Version", "2.1.0.20",
            "CreationDate", ofd_format_time(time(nullptr)).c_str()));
    kw_xml_set_text(ctx, kw_xml_append_child(ctx, root, "SignedValueLoc", nullptr), valuePath);
    return root;
}

void ofd_fill_filelist(fz_context *ctx, ofd_document *doc, ofd_xml *root)
{
    while (ofd_xml *old = fz_xml_find_down(root, "FileList"))
        kw_xml_remove(ctx, old);
    ofd_xml *list = kw_xml_append_child(ctx, root, "FileList", nullptr);
    const char *id = fz_xml_att(root, "ID");
    int number = id ? atoi(id) : 0;
    std::unordered_set<std::string> known;
    std::vector<ofd_saved_part> parts = ofd_list_parts(ctx, doc);
    // Named even when they are not in the package yet, as both will be once it is signed. If parts
    // has them already, known drops the second mention.
    for (const char *own : { listPath, valuePath })
        parts.push_back({ own, nullptr });
    for (const ofd_saved_part &part : parts) {
        const std::string path = part.path();
        if (!known.insert(path).second)
            continue;
        ofd_xml *file = kw_xml_append_child(ctx, list, "File",
            kw_xml_new_attribute_list(
                ctx, 2, "ID", std::to_string(++number).c_str(), "FileLoc", path.c_str()));
        // Neither can have one: the list would have to hold its own digest, and the value is made
        // from the finished list.
        if (folded(path.c_str()) != folded(listPath) && path != valuePath)
            kw_xml_set_attribute(ctx, file, "Digest", digestOf(ctx, doc, part).c_str());
    }
}

int ofd_do_integrity(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const std::string &cert_id)
{
    if (!doc)
        return OFD_ERROR_ARGUMENT;
    ofd_history_drop(ctx, doc);        // what is signed stays
    ofd_delete_unused_parts(ctx, doc); // saving would do it, behind the list's back
    // These calls, too, come before ofd_fill_filelist, whose digests are of the parts as they
    // stand at that moment.
    ofd_cut_for_good(ctx, doc);
    ofd_part_versions(ctx, doc);
    const ofd_tree list(ctx, doc, listPath);
    // A list that is there keeps its attributes and is changed in a copy, so a failed signing
    // leaves the old one as it was.
    ofd_xml *root = list.root ? kw_xml_copy(ctx, nullptr, list.root) : ofd_new_filelist(ctx);
    ofd_fill_filelist(ctx, doc, root);
    // The same bytes are digested and stored; a list written out in any other way would no longer
    // fit the value.
    const std::string xml = ofd_take_content(ctx, kw_xml_to_buffer(ctx, root));
    std::string digest, value;
    int code = ofd_digest_bytes(provider, sm3_oid, der_from(xml), &digest);
    code = code ? code : provider->raw_sign(cert_id, "", digest, &value);
    if (code) {
        kw_drop_xml_tree(ctx, root);
        return code;
    }
    ofd_drop_entry(ctx, ofd_add_signed_xml(ctx, doc, listPath, ofd_new_bytes(ctx, xml), root));
    ofd_drop_entry(ctx, ofd_put_entry(ctx, doc, nullptr, valuePath, ofd_new_bytes(ctx, value)));
    return 0;
}

int ofd_verify_filelist(fz_context *ctx, ofd_document *doc, ofd_xml *root)
{
    ofd_xml *list = fz_xml_find_down(root, "FileList");
    if (!list)
        return OFD_ERROR_NO_NODE;
    // Asked first: with twins, a name no longer tells whose bytes its digest is of.
    if (ofd_walk_archive(ctx, doc).twins)
        return OFD_ERROR_GENERIC;
    std::unordered_map<std::string, int> listed; // how many parts may have the name, whatever its letter case
    for (ofd_xml *file : kw_xml_children(list, "File")) {
        const char *path = fz_xml_att(file, "FileLoc"), *digest = fz_xml_att(file, "Digest");
        if (!path)
            continue;
        // Counted, not just noted: "/A.xml" and "/a.xml" make 2 for one name, so a third part of
        // that name in the package has none left.
        ++listed[folded(path)];
        // Lists of other programs name the parts alone.
        const std::string name = *path == '/' ? path : "/" + std::string(path);
        if (digest && digestOf(ctx, doc, ofd_find_saved_part(doc, name)) != digest) {
            fz_warn(ctx, "[ofd_verify_filelist] the file:%s has been changed", path);
            return OFD_ERROR_GENERIC;
        }
    }
    // Each part takes one off. A name that was not listed starts at 0 and so falls to -1 at once.
    for (const ofd_saved_part &part : ofd_list_parts(ctx, doc))
        if (--listed[folded(part.path().c_str())] < 0) {
            fz_warn(ctx, "[ofd_verify_filelist] the file:%s are sandwiched", part.path().c_str());
            return OFD_ERROR_GENERIC;
        }
    return 0;
}

int ofd_verify_integrity(fz_context *ctx, ofd_document *doc, ofd_provider *provider)
{
    if (!doc)
        return OFD_ERROR_ARGUMENT;
    const ofd_tree list(ctx, doc, listPath);
    const char *const location = kw_xml_get_text(fz_xml_find_down(list.root, "SignedValueLoc"));
    const std::string value = location ? ofd_read_part(ctx, doc, ofd_part_path(ctx, doc, "/", location)) : "";
    if (value.empty())
        return OFD_ERROR_NO_PART;
    std::string digest;
    int code = ofd_digest_bytes(provider, sm3_oid, der_from(ofd_read_part(ctx, doc, listPath)), &digest);
    // The value comes first, since the list proves something of the parts only once it is known to
    // be the signed one.
    code = code ? code : verifyPlainValue(provider, digest, value);
    if (kw_is_wrong(code))
        fz_warn(ctx, "[ofd_verify_integrity]/OFDEntries.xml has been changed");
    else if (const int changed = ofd_verify_filelist(ctx, doc, list.root)) {
        code = changed;
        provider->message.clear(); // it speaks of the signer
    }
    return code;
}

// ---- signatures that no list names ----

int ofd_count_unlisted_signatures(fz_context *ctx, ofd_document *doc)
{
    if (doc->progressive || !doc->archive)
        return 0;
    std::unordered_set<std::string> listed;
    // The lists of all bodies, not only of the active one, or another document's signatures would
    // count as unlisted.
    for (const pagewell *body : doc->bodies)
        for (const std::string &path : ofd_list_signatures(ctx, doc, body))
            listed.insert(folded(path.c_str()));
    int found = 0;
    for (const std::string &path : ofd_archive_parts(ctx, doc)) {
        const std::string name = folded(path.c_str());
        ofd_signature_files files;
        // From cheap to costly: the name, searched from its last "/" so that a folder's name does
        // not matter, then the lists, and last the files themselves. They go into a new
        // ofd_signature_files each round, as reading does not reset the paths in it.
        found += name.find("sign", name.rfind('/')) != name.npos && ofd_is_xml_name(path.c_str())
            && !listed.count(name) && !ofd_read_signature_files(ctx, doc, path, &files)
            && !files.signed_value.empty();
    }
    return found;
}
