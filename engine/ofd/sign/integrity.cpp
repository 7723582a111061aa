#include "engine/ofd/sign/integrity.h"

#include "crypto/algorithm.h"
#include "crypto/base64.h"
#include "engine/fitz/identifiers.h"
#include "engine/fitz/util.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/sign/known_parts.h"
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
    if (ofd_digest_part(ctx, doc, nullptr, sm3_oid, part, &digest))
        return {};
    return base64_standard_encode(reinterpret_cast<const unsigned char *>(digest.data()), digest.size());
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
    parts.push_back({ valuePath, nullptr });
    for (const ofd_saved_part &part : parts) {
        const std::string path = part.path();
        if (!known.insert(path).second)
            continue;
        ofd_xml *file = kw_xml_append_child(ctx, list, "File",
            kw_xml_new_attribute_list(
                ctx, 2, "ID", std::to_string(++number).c_str(), "FileLoc", path.c_str()));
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
    ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, listPath);
    const int state = ofd_entry_state(entry);
    ofd_xml *before = entry ? kw_xml_copy(ctx, nullptr, entry->xml) : nullptr;
    if (!entry)
        entry = ofd_put_xml_entry(ctx, doc, nullptr, listPath, ofd_new_filelist(ctx));
    ofd_fill_filelist(ctx, doc, entry->xml);
    ofd_set_entry_state(entry, ENTRY_CHANGED);

    const int code = ofd_sign_part(ctx, doc, provider, cert_id, entry, valuePath);
    if (code && before) {
        ofd_drop_entry(ctx, ofd_put_xml_entry(ctx, doc, nullptr, listPath, before));
        entry->state = state;
    } else if (code) {
        ofd_forget_entry(ctx, doc, entry);
    } else {
        kw_drop_xml_tree(ctx, before);
    }
    ofd_drop_entry(ctx, entry);
    return code;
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
        ++listed[folded(path)];
        // Lists of other programs name the parts alone.
        const std::string name = *path == '/' ? path : "/" + std::string(path);
        if (digest && digestOf(ctx, doc, ofd_find_saved_part(doc, name)) != digest) {
            fz_warn(ctx, "[ofd_verify_filelist] the file:%s has been changed", path);
            return OFD_ERROR_GENERIC;
        }
    }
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
    int code = ofd_verify_plain_signature(ctx, doc, provider, entry, sm3_oid);
    if (kw_is_wrong(code))
        fz_warn(ctx, "[ofd_verify_integrity]/OFDEntries.xml has been changed");
    else if (const int changed = ofd_verify_filelist(ctx, doc, entry->xml)) {
        code = changed;
        provider->message.clear(); // it speaks of the signer
    }
    ofd_drop_entry(ctx, entry);
    return code;
}
