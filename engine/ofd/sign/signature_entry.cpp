/*
 * Keeps a signature that is about to be added as an object, and removes signatures from a
 * document. The constructor runs prepare, which chooses id and folder and changes copies of the
 * list and of OFD.xml; commit hands these trees to the document, and the destructor frees those
 * that were not handed over. The result of prepare is kept as a code that decides whether signing
 * can go on. Cancelling and clearing work on the package directly, through removeList and
 * deleteFiles.
 */
#include "engine/ofd/sign/signature_entry.h"

#include "engine/ofd/read/bodies.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/sign/verify.h"

#include <algorithm>
#include <cstring>

const char *ofd_signing_refusal(int code)
{
    return code == DOCUMENT_ENCRYPTED ? "文档已加密"
        : code == DOCUMENT_CLOSED     ? "文档已有封闭签章，不能再签章"
                                      : nullptr;
}

const char *ofd_why_not_sign(fz_context *ctx, ofd_document *doc)
{
    // The temporary object frees its copies at the end of this statement. The returned text is a
    // literal, so it outlives the object.
    return ofd_signing_refusal(ofd_signature_entry(ctx, doc, false).state());
}

// Since prepare runs as an initializer and fills other members, code has to be declared after all
// that it uses. Members are initialised in the order of their declaration, not in the order
// written here.
ofd_signature_entry::ofd_signature_entry(fz_context *ctx, ofd_document *doc, bool plain)
    : plain(plain)
    , ctx(ctx)
    , doc(doc)
    , code(prepare())
{
}

ofd_signature_entry::~ofd_signature_entry()
{
    // After a successful commit all three are null, because the document owns the trees by then.
    kw_drop_xml_tree(ctx, list);
    kw_drop_xml_tree(ctx, ofd);
    kw_drop_xml_tree(ctx, root);
}

static ofd_xml *copyOfPart(fz_context *ctx, ofd_document *doc, const char *path)
{
    ofd_entry *entry = ofd_read_entry(ctx, doc, path);
    // The copy is a tree of its own, so the entry can be dropped before the copy is used. Null
    // means that the part is missing or has no XML.
    ofd_xml *copy = entry && entry->xml ? kw_xml_copy(ctx, nullptr, entry->xml) : nullptr;
    ofd_drop_entry(ctx, entry);
    return copy;
}

int ofd_signature_entry::prepare()
{
    if (!doc->active || doc->active->doc_root.empty())
        return OFD_ERROR_GENERIC;
    if (doc->encryption_state != KWPW_UNPROTECTED)
        return DOCUMENT_ENCRYPTED;
    if (doc->progressive)
        return OFD_ERROR_TRY_LATER;
    const pagewell *body = doc->active;
    list_path = body->signatures.empty() ? ofd_free_part(ctx, doc, body->folder + "Signatures.xml")
                                         : body->signatures;
    list = copyOfPart(ctx, doc, list_path.c_str());
    if (!list)
        list = ofd_new_root(ctx, "Signatures");
    ofd_xml *highest = ofd_ensure_element(ctx, list, "MaxSignId");
    id = ofd_signature_number(kw_xml_get_text(highest));
    int place = 0; // past all folders that the list names, and past files that lie there unlisted
    for (ofd_xml *node = fz_xml_find_down(list, "Signature"); node;
         node = fz_xml_find_next(node, "Signature")) {
        // The search starts at "Sign" so that digits before it, as in /Doc_0/, are not read as the
        // number.
        const char *location = fz_xml_att(node, "BaseLoc"),
                   *sign = location ? strstr(location, "Sign") : nullptr;
        place = std::max(place, sign ? ofd_signature_number(sign) + 1 : 0);
        id = std::max(id, ofd_signature_number(fz_xml_att(node, "ID")));
    }
    const auto isTaken = [&](const char *file) { return ofd_is_part_taken(ctx, doc, folder + file); };
    // The lambda reads the member folder, so each round tests the folder just set. Numbers go up
    // until none of the three files exists there.
    do
        folder = body->folder + "Signs/Sign_" + std::to_string(place++) + "/";
    while (isTaken("Signature.xml") || isTaken("Seal.esl") || isTaken("SignedValue.dat"));
    path = folder + "Signature.xml";
    const std::string number = std::to_string(++id);
    kw_xml_set_text(ctx, highest, number.c_str());
    // Returning early is fine from here on: the copied trees are members, and the destructor frees
    // them.
    if (!kw_xml_append_child(ctx, list, "Signature",
            kw_xml_new_attribute_list(
                ctx, 3, "ID", number.c_str(), "Type", plain ? "Sign" : "Seal", "BaseLoc", path.c_str())))
        return OFD_ERROR_RESOURCE;

    ofd = copyOfPart(ctx, doc, "/OFD.xml");
    ofd_xml *own = ofd_get_doc_body(ctx, doc, ofd);
    if (!own)
        return OFD_ERROR_NO_NODE;
    const char *named = kw_xml_get_text(fz_xml_find_down(own, "Signatures"));
    // OFD.xml names the list already and need not change. Its copy is dropped, and the null tells
    // commit to leave the part alone and the test below not to count it.
    if (named && ofd_part_path(ctx, doc, "/", named) == list_path) {
        kw_drop_xml_tree(ctx, ofd);
        ofd = nullptr;
    } else if (!ofd_set_child_text(ctx, own, "Signatures", list_path.c_str()))
        return OFD_ERROR_RESOURCE;
    std::vector<std::string> changing = { list_path };
    if (ofd)
        changing.emplace_back("/OFD.xml");
    // Asks whether an earlier signature covers one of the parts that would change: the list, and
    // OFD.xml if it has to name it.
    return ofd_is_sealed(ctx, doc, changing) ? int(DOCUMENT_CLOSED) : 0;
}

int ofd_signature_entry::commit(
    const std::string &signature_xml, const std::string &seal, const std::string &signed_value)
{
    // An empty seal means that there is none, which differs from a seal whose buffer could not be
    // made; the condition below tells the two apart.
    fz_buffer *sealBytes = seal.empty() ? nullptr : ofd_new_bytes(ctx, seal);
    fz_buffer *valueBytes = ofd_new_bytes(ctx, signed_value);
    ofd_entry *entry = valueBytes && (sealBytes || seal.empty())
        ? ofd_add_signed_xml(ctx, doc, path.c_str(), ofd_new_bytes(ctx, signature_xml), root)
        : nullptr;
    // The description is the first thing put in, so a failure here leaves the list and OFD.xml as
    // they were. The two buffers still belong to this method and are dropped.
    if (!entry) {
        fz_drop_buffer(ctx, sealBytes);
        fz_drop_buffer(ctx, valueBytes);
        return OFD_ERROR_ARGUMENT;
    }
    const auto signature = new ofd_signature;
    signature->id = id;
    signature->path = path;
    signature->plain = plain;
    // Has to come before the entry is dropped, since the stamps are read from its tree.
    ofd_read_stamps(entry->xml, signature);
    doc->signatures.push_back(signature);
    ofd_drop_entry(ctx, entry);

    // The files go in first, then the list that names them, and at last OFD.xml, which names the
    // list.
    if (sealBytes)
        ofd_drop_entry(ctx, ofd_put_entry(ctx, doc, nullptr, (folder + "Seal.esl").c_str(), sealBytes));
    ofd_drop_entry(ctx, ofd_put_entry(ctx, doc, nullptr, (folder + "SignedValue.dat").c_str(), valueBytes));
    ofd_drop_entry(ctx, ofd_put_xml_entry(ctx, doc, nullptr, list_path.c_str(), list));
    if (ofd)
        ofd_drop_entry(ctx, ofd_put_xml_entry(ctx, doc, nullptr, "/OFD.xml", ofd));
    // The document has taken the trees over; without this the destructor would free them a second
    // time.
    list = ofd = root = nullptr;
    doc->active->signatures = list_path;
    return 0;
}

// ---- removing ----

static void deleteFiles(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    ofd_signature_files files;
    // Without a readable description, the paths are unknown and no file is deleted.
    if (ofd_read_signature_files(ctx, doc, path, &files))
        return;
    const std::string seal = files.seal_path.empty() ? ofd_path_folder(path) + "Seal.esl" : files.seal_path;
    // A broken description may name parts of the document.
    const std::string folder = ofd_path_folder(path);
    // An empty path does not begin with the folder, so a value that is not named is skipped. The
    // description itself goes last.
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
        ofd_delete_entry(ctx, doc, doc->active->signatures.c_str());
        doc->active->signatures.clear();
    }
    ofd_drop_entry(ctx, root);
    // By now the node may be gone; it is only compared with null, to tell whether a list was
    // named.
    return node ? 0 : int(OFD_ERROR_NO_NODE);
}

static int removeFromList(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    // With the last signature the whole list goes, and not just its line in it.
    if (doc->signatures.size() == 1)
        return removeList(ctx, doc);
    ofd_entry *list = ofd_read_entry_push(ctx, doc, nullptr, doc->active->signatures.c_str());
    // Stays an error unless at least one node names the path.
    int code = OFD_ERROR_NO_NODE;
    for (ofd_xml *node = fz_xml_find_down(list ? list->xml : nullptr, "Signature"), *next; node;
         node = next) {
        // Fetched before the node may be removed, since a removed node no longer leads to the next
        // one.
        next = fz_xml_find_next(node, "Signature");
        if (ofd_listed_signature(ctx, doc, doc->active, list, node) != path)
            continue;
        kw_xml_remove(ctx, node); // some lists name it twice
        ofd_set_entry_state(list, ENTRY_CHANGED);
        code = 0;
    }
    ofd_drop_entry(ctx, list);
    return code;
}

int ofd_cancel_signature(fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_signature *signature)
{
    // The position is used again for the erase below, so doc->signatures must not change in
    // between.
    const auto found = std::find(doc->signatures.begin(), doc->signatures.end(), signature);
    if (found == doc->signatures.end() || !doc->active)
        return OFD_ERROR_ARGUMENT;
    ofd_signature_files files;
    int code = ofd_read_signature_files(ctx, doc, signature->path, &files);
    if (!code && files.signed_value.empty())
        code = OFD_ERROR_NO_PART;
    // The provider is asked before the package changes. After it the list is cut, and the files
    // are deleted only when that worked. The object is freed last, because its path is needed
    // until then.
    code = code ? code : provider->cancel(files.signed_value);
    code = code ? code : removeFromList(ctx, doc, signature->path);
    if (code)
        return code;
    deleteFiles(ctx, doc, signature->path);
    doc->signatures.erase(found);
    ofd_drop_signature(ctx, signature);
    return 0;
}

int ofd_clear_signatures(fz_context *ctx, ofd_document *doc)
{
    if (!doc->active || doc->active->signatures.empty())
        return OFD_ERROR_NO_NODE;
    // The list goes first: if that fails, the files and doc->signatures stay as they are.
    const int code = removeList(ctx, doc);
    if (code)
        return code;
    // Needs the paths in the signature objects, so it has to run before these are dropped.
    for (const ofd_signature *signature : doc->signatures)
        deleteFiles(ctx, doc, signature->path);
    ofd_drop_signatures(ctx, doc);
    return 0;
}
