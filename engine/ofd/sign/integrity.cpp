/*
 * Signs and checks a list of the parts of a package, and counts signatures that no list names.
 * ofd_do_integrity fills the list, signs its SM3 digest and stores list and value as two parts.
 * ofd_verify_integrity first checks the signature of the list and then compares list and package
 * both ways: listed digests must match, and parts that are there must be listed. Digests are of
 * the bytes that saving writes, so whatever changes parts has to happen before the list is filled.
 * The count of unlisted signatures works apart from this, on the entries of the archive.
 */
#include "engine/ofd/sign/integrity.h"

#include "crypto/algorithm.h"
#include "crypto/base64.h"
#include "engine/fitz/identifiers.h"
#include "engine/fitz/util.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/sign/parts.h"
#include "engine/ofd/sign/verify.h"
#include "engine/ofd/write/deleted_page.h"
#include "engine/ofd/write/version_files.h"

#include <cstdlib>
#include <ctime>
#include <unordered_map>
#include <unordered_set>

static const char *const listPath = "/OFDEntries.xml";
static const char *const valuePath = "/signedvalue.dat";

// Paths are compared without case, with or without the first "/".
static std::string folded(const char *path) { return kw_ascii_lower(path + (*path == '/')); }

// Of the bytes that saving writes; empty for a part that is not there.
static std::string digestOf(fz_context *ctx, ofd_document *doc, const ofd_saved_part &part)
{
    std::string digest;
    // A part that cannot be digested counts like one that is not there. A real digest is never
    // empty: the 32 bytes of SM3 make 44 characters of base64.
    if (ofd_digest_part(ctx, doc, nullptr, sm3_oid, part, &digest))
        return {};
    return base64_standard_encode(reinterpret_cast<const unsigned char *>(digest.data()), digest.size());
}

// Has no FileList yet; ofd_fill_filelist adds it and goes on counting from the ID given here.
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
    // A list from an earlier signing is thrown away whole, so digests of old parts cannot stay
    // behind.
    while (ofd_xml *old = fz_xml_find_down(root, "FileList"))
        kw_xml_remove(ctx, old);
    ofd_xml *list = kw_xml_append_child(ctx, root, "FileList", nullptr);
    const char *id = fz_xml_att(root, "ID");
    // The files go on from the ID of the root: "1" there gives 2, 3, 4 here. Without an ID, or
    // with one that is no number, they start at 1.
    int number = id ? atoi(id) : 0;
    std::unordered_set<std::string> known;
    std::vector<ofd_saved_part> parts = ofd_list_parts(ctx, doc);
    // At the first signing neither part exists yet, but both must be listed or they would count as
    // foreign when checked. If ofd_list_parts has them already, `known` drops the second mention.
    for (const char *own : { listPath, valuePath })
        parts.push_back({ own, nullptr });
    for (const ofd_saved_part &part : parts) {
        const std::string path = part.path();
        if (!known.insert(path).second)
            continue;
        ofd_xml *file = kw_xml_append_child(ctx, list, "File",
            kw_xml_new_attribute_list(
                ctx, 2, "ID", std::to_string(++number).c_str(), "FileLoc", path.c_str()));
        // The list cannot contain its own digest, and the value is made only from the finished
        // list, so these two are named without one.
        if (folded(path.c_str()) != folded(listPath) && path != valuePath)
            kw_xml_set_attribute(ctx, file, "Digest", digestOf(ctx, doc, part).c_str());
    }
}

int ofd_do_integrity(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const std::string &cert_id)
{
    if (!doc)
        return OFD_ERROR_ARGUMENT;
    ofd_delete_unused_parts(ctx, doc); // saving would do it, behind the list's back
    ofd_part_versions(ctx, doc);
    ofd_entry *entry = ofd_read_entry(ctx, doc, listPath);
    // Works on a copy, so a failed signing leaves the stored list as it was.
    ofd_xml *root = entry && entry->xml ? kw_xml_copy(ctx, nullptr, entry->xml) : ofd_new_filelist(ctx);
    ofd_drop_entry(ctx, entry);
    ofd_fill_filelist(ctx, doc, root);
    // The same bytes are digested and stored below. Writing the tree out again could give other
    // bytes, which the signature would not fit.
    const std::string xml = ofd_take_content(ctx, kw_xml_to_buffer(ctx, root));
    std::string digest, value;
    int code = ofd_digest_bytes(provider, sm3_oid, der_from(xml), &digest);
    code = code ? code : provider->raw_sign(cert_id, "", digest, &value);
    // Until here the tree is owned by this function; on success it is handed to ofd_add_signed_xml
    // and must not be dropped.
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
    if (ofd_walk_archive(ctx, doc).twins)
        return OFD_ERROR_GENERIC;
    std::unordered_map<std::string, int> listed; // how many parts may have the name, whatever its letter case
    for (ofd_xml *file = fz_xml_find_down(list, "File"); file; file = fz_xml_find_next(file, "File")) {
        const char *path = fz_xml_att(file, "FileLoc"), *digest = fz_xml_att(file, "Digest");
        if (!path)
            continue;
        // Counts by folded name: "/Doc.xml" and "doc.xml" in the list allow two parts called
        // "doc.xml" in any case, and a third brings the count to -1 below.
        ++listed[folded(path)];
        // Lists of other programs name the parts alone.
        const std::string name = *path == '/' ? path : "/" + std::string(path);
        // A listed part that is gone gives an empty digest and so fails like a changed one.
        if (digest && digestOf(ctx, doc, ofd_find_saved_part(doc, name)) != digest) {
            fz_warn(ctx, "[ofd_verify_filelist] the file:%s has been changed", path);
            return OFD_ERROR_GENERIC;
        }
    }
    // A name that the list lacks starts at 0 in the map, so its first part already gives -1.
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
    ofd_entry *entry = ofd_read_entry(ctx, doc, listPath);
    if (!entry)
        return OFD_ERROR_NO_PART;
    // The signature comes first, as the digests in the list prove something only when the list
    // itself is as it was signed.
    int code = ofd_verify_plain_signature(ctx, doc, provider, entry, sm3_oid);
    // Even a code other than 0 leads on to the list when it does not count as wrong. It is what
    // the caller gets unless the list shows a change.
    if (kw_is_wrong(code))
        fz_warn(ctx, "[ofd_verify_integrity]/OFDEntries.xml has been changed");
    else if (const int changed = ofd_verify_filelist(ctx, doc, entry->xml)) {
        code = changed;
        provider->message.clear(); // it speaks of the signer
    }
    ofd_drop_entry(ctx, entry);
    return code;
}

// ---- signatures that no list names ----

// Those of every document in the package.
static std::unordered_set<std::string> listedSignatures(fz_context *ctx, ofd_document *doc)
{
    std::unordered_set<std::string> listed;
    for (const pagewell *body : doc->bodies) {
        ofd_entry *list = body->signatures.empty() ? nullptr
                                                   : ofd_read_entry(ctx, doc, body->signatures.c_str());
        ofd_xml *node = list ? fz_xml_find_down(list->xml, "Signature") : nullptr;
        // Folded like the archive names in ofd_count_unlisted_signatures, or the two would not
        // meet.
        for (; node; node = fz_xml_find_next(node, "Signature"))
            listed.insert(folded(ofd_listed_signature(ctx, doc, body, list, node).c_str()));
        ofd_drop_entry(ctx, list);
    }
    return listed;
}

// The name only makes a file a candidate; it counts when it can be read as a signature and has a
// value.
static bool isSignature(fz_context *ctx, ofd_document *doc, const char *path)
{
    ofd_signature_files files;
    return ofd_read_signature_files(ctx, doc, path, &files) == 0 && !files.signed_value.empty();
}

int ofd_count_unlisted_signatures(fz_context *ctx, ofd_document *doc)
{
    if (doc->progressive || !doc->archive)
        return 0;
    const std::unordered_set<std::string> listed = listedSignatures(ctx, doc);
    int found = 0;
    for (int i = 0; i < fz_count_archive_entries(ctx, doc->archive); ++i) {
        const char *path = fz_list_archive_entry(ctx, doc->archive, i);
        // A null path becomes an empty name, which fails the first test below, so ofd_is_xml_name
        // does not get the null.
        const std::string name = folded(path ? path : "");
        // Only the file name is searched: "Doc_0/Signs/list.xml" gives "list.xml", and the folder
        // does not make it a candidate.
        const std::string file = name.substr(name.rfind('/') + 1);
        // The tests on names come first, so that files are read only for the few candidates left.
        if (file.find("sign") != std::string::npos && ofd_is_xml_name(path) && !listed.count(name)
            && isSignature(ctx, doc, path))
            ++found;
    }
    return found;
}
