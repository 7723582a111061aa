/*
 * Finds signature files in the archive that no document's list names, and tells whether a list or
 * a listed signature is missing. Counting gathers the names from the lists of all bodies, brings
 * them to one form with plainName and opens only those XML files that are not among them and have
 * "sign" in their file name. Each entry that is read must be dropped again, after the last use of
 * its nodes.
 */
#include "engine/ofd/sign/unlisted.h"

#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/sign/signatures.h"

#include <algorithm>
#include <unordered_set>

static std::string plainName(const std::string &path)
{
    // Brings "/Doc_0/A.xml" and "doc_0/a.xml" to one name. A path of nothing but slashes gives "",
    // as min turns npos into the size, past which substr would throw.
    std::string name = path.substr(std::min(path.find_first_not_of('/'), path.size()));
    std::transform(name.begin(), name.end(), name.begin(), [](unsigned char c) { return char(tolower(c)); });
    return name;
}

// Those of every document in the package.
static std::unordered_set<std::string> listedSignatures(fz_context *ctx, ofd_document *doc)
{
    std::unordered_set<std::string> listed;
    for (const pagewell *body : doc->bodies) {
        ofd_entry *list = body->signatures.empty() ? nullptr
                                                   : ofd_read_entry(ctx, doc, body->signatures.c_str());
        ofd_xml *node = list ? fz_xml_find_down(list->xml, "Signature") : nullptr;
        for (; node; node = fz_xml_find_next(node, "Signature"))
            listed.insert(plainName(ofd_listed_signature(ctx, doc, body, list, node)));
        ofd_drop_entry(ctx, list);
    }
    return listed;
}

bool ofd_lacks_signatures(fz_context *ctx, ofd_document *doc)
{
    bool lacks = false;
    for (const pagewell *body : doc->bodies) {
        ofd_entry *list = body->signatures.empty() ? nullptr
                                                   : ofd_read_entry(ctx, doc, body->signatures.c_str());
        // A list that is named but cannot be read counts as lacking; a body that names none does
        // not by that alone.
        lacks |= body->lacks_signatures || (!list && !body->signatures.empty());
        ofd_xml *node = list ? fz_xml_find_down(list->xml, "Signature") : nullptr;
        for (; node; node = fz_xml_find_next(node, "Signature"))
            lacks |= !ofd_has_part(ctx, doc, ofd_listed_signature(ctx, doc, body, list, node));
        ofd_drop_entry(ctx, list);
    }
    return lacks;
}

static bool isSignature(fz_context *ctx, ofd_document *doc, const char *path)
{
    ofd_entry *entry = ofd_read_entry(ctx, doc, path);
    ofd_signature_files files;
    const bool described = entry
        && fz_xml_find_down(fz_xml_find_down(entry->xml, "SignedInfo"), "References");
    if (described)
        ofd_read_signature_files(ctx, doc, entry, &files);
    ofd_drop_entry(ctx, entry);
    return !files.signed_value.empty();
}

int ofd_count_unlisted_signatures(fz_context *ctx, ofd_document *doc)
{
    if (doc->progressive || !doc->archive)
        return 0;
    const std::unordered_set<std::string> listed = listedSignatures(ctx, doc);
    int found = 0;
    for (int i = 0; i < fz_count_archive_entries(ctx, doc->archive); ++i) {
        const char *path = fz_list_archive_entry(ctx, doc->archive, i);
        const std::string name = plainName(path ? path : "");
        // Without a "/" rfind gives npos, and npos + 1 is 0: the whole name.
        const std::string file = name.substr(name.rfind('/') + 1);
        // A null path has an empty name, fails the first test and so never reaches
        // ofd_is_xml_name.
        if (file.find("sign") != std::string::npos && ofd_is_xml_name(path) && !listed.count(name)
            && isSignature(ctx, doc, path))
            ++found;
    }
    return found;
}
