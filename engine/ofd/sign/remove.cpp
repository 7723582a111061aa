/*
 * Removes one signature or all of them: first from the list in the package, then their files, last
 * the objects in memory. That order matters, as a failure at the list returns before a file is
 * deleted, and the paths of the files come from the objects. When the last signature goes, the
 * list itself goes with its node in OFD.xml.
 */
#include "engine/ofd/sign/remove.h"

#include "engine/ofd/read/bodies.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"

#include <algorithm>

static void deleteFiles(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    ofd_signature_files files;
    // When the description cannot be read, nothing is deleted, not even the description.
    if (ofd_read_signature_files(ctx, doc, path, &files))
        return;
    // A description that names no seal may still have one beside it, under this name.
    const std::string seal = files.seal_path.empty() ? ofd_path_folder(path) + "Seal.esl" : files.seal_path;
    // A broken description may name parts of the document.
    const std::string folder = ofd_path_folder(path);
    // For a description in /Doc_0/Signs/Sign_0/, a seal path of /Doc_0/Document.xml lies outside
    // that folder and is kept.
    for (const std::string &file : { seal, files.signed_value_path })
        if (file.compare(0, folder.size(), folder) == 0)
            ofd_delete_entry(ctx, doc, file.c_str());
    ofd_delete_entry(ctx, doc, path.c_str());
}

// Signatures.xml and its place in OFD.xml.
static int removeList(fz_context *ctx, ofd_document *doc)
{
    ofd_entry *root = ofd_read_entry_push(ctx, doc, nullptr, "/OFD.xml");
    ofd_xml *node = fz_xml_find_down(ofd_get_doc_body(ctx, doc, root ? root->xml : nullptr), "Signatures");
    if (node) {
        kw_xml_remove(ctx, node);
        ofd_set_entry_state(root, ENTRY_CHANGED);
        // Deleted before the path is cleared, which is still needed here.
        ofd_delete_entry(ctx, doc, doc->active->signatures.c_str());
        doc->active->signatures.clear();
    }
    ofd_drop_entry(ctx, root);
    return node ? 0 : int(OFD_ERROR_NO_NODE);
}

static ofd_xml *findNode(fz_context *ctx, ofd_document *doc, const ofd_entry *list, const std::string &path)
{
    ofd_xml *node = fz_xml_find_down(list->xml, "Signature");
    while (node && ofd_listed_signature(ctx, doc, doc->active, list, node) != path)
        node = fz_xml_find_next(node, "Signature");
    return node;
}

static int removeFromList(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    // Counts the signatures in memory, so the caller may take its own out of doc->signatures only
    // afterwards.
    if (doc->signatures.size() == 1)
        return removeList(ctx, doc);
    ofd_entry *list = ofd_read_entry_push(ctx, doc, nullptr, doc->active->signatures.c_str());
    int code = OFD_ERROR_NO_NODE;
    // Searches from the top after each removal, as the removed node can't lead on to the next.
    while (ofd_xml *node = list ? findNode(ctx, doc, list, path) : nullptr) { // some lists name it twice
        kw_xml_remove(ctx, node);
        ofd_set_entry_state(list, ENTRY_CHANGED);
        code = 0;
    }
    ofd_drop_entry(ctx, list);
    return code;
}

int ofd_cancel_signature(fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_signature *signature)
{
    const auto found = std::find(doc->signatures.begin(), doc->signatures.end(), signature);
    if (found == doc->signatures.end() || !doc->active)
        return OFD_ERROR_ARGUMENT;
    ofd_signature_files files;
    int code = ofd_read_signature_files(ctx, doc, signature->path, &files);
    if (!code && files.signed_value.empty())
        code = OFD_ERROR_NO_PART;
    // The last step that can fail without a trace: up to here the package is unchanged.
    code = code ? code : provider->cancel(files.signed_value);
    code = code ? code : removeFromList(ctx, doc, signature->path);
    if (code)
        return code;
    deleteFiles(ctx, doc, signature->path);
    doc->signatures.erase(found);
    // Last, because the path was read from it; erasing the pointer has not freed it.
    ofd_drop_signature(ctx, signature);
    return 0;
}

int ofd_clear_signatures(fz_context *ctx, ofd_document *doc)
{
    if (!doc->active || doc->active->signatures.empty())
        return OFD_ERROR_NO_NODE;
    // Without the list's node nothing else is touched, and the signatures stay in memory.
    const int code = removeList(ctx, doc);
    if (code)
        return code;
    for (const ofd_signature *signature : doc->signatures)
        deleteFiles(ctx, doc, signature->path);
    ofd_drop_signatures(ctx, doc);
    return 0;
}
