#include "engine/ofd/sign/signature_entry.h"

#include "engine/ofd/read/bodies.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/sign/coverage.h"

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
    return ofd_signing_refusal(ofd_signature_entry(ctx, doc, false).state());
}

ofd_signature_entry::ofd_signature_entry(fz_context *ctx, ofd_document *doc, bool plain)
    : plain(plain)
    , ctx(ctx)
    , doc(doc)
    , code(prepare())
{
}

ofd_signature_entry::~ofd_signature_entry()
{
    kw_drop_xml_tree(ctx, list);
    kw_drop_xml_tree(ctx, ofd);
    kw_drop_xml_tree(ctx, root);
}

static ofd_xml *copyOfPart(fz_context *ctx, ofd_document *doc, const char *path)
{
    ofd_entry *entry = ofd_read_entry(ctx, doc, path);
    ofd_xml *copy = entry && entry->xml ? kw_xml_copy(ctx, nullptr, entry->xml) : nullptr;
    ofd_drop_entry(ctx, entry);
    return copy;
}

// Past all folders that the list names, and past files that lie there unlisted.
static std::string freeFolder(fz_context *ctx, ofd_document *doc, ofd_xml *list)
{
    int number = 0;
    for (ofd_xml *node = fz_xml_find_down(list, "Signature"); node;
         node = fz_xml_find_next(node, "Signature")) {
        const char *location = fz_xml_att(node, "BaseLoc");
        const char *sign = location ? strstr(location, "Sign") : nullptr;
        number = std::max(number, sign ? ofd_signature_number(sign) + 1 : 0);
    }
    const auto folder = [&] { return doc->active->folder + "Signs/Sign_" + std::to_string(number) + "/"; };
    const auto isTaken = [&](const char *file) { return ofd_is_part_taken(ctx, doc, folder() + file); };
    while (isTaken("Signature.xml") || isTaken("Seal.esl") || isTaken("SignedValue.dat"))
        ++number;
    return folder();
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
    folder = freeFolder(ctx, doc, list);
    path = folder + "Signature.xml";

    ofd_xml *highest = ofd_ensure_element(ctx, list, "MaxSignId");
    id = ofd_signature_number(kw_xml_get_text(highest));
    for (ofd_xml *node = fz_xml_find_down(list, "Signature"); node;
         node = fz_xml_find_next(node, "Signature"))
        id = std::max(id, ofd_signature_number(fz_xml_att(node, "ID")));
    const std::string number = std::to_string(++id);
    kw_xml_set_text(ctx, highest, number.c_str());
    if (!kw_xml_append_child(ctx, list, "Signature",
            kw_xml_new_attribute_list(
                ctx, 3, "ID", number.c_str(), "Type", plain ? "Sign" : "Seal", "BaseLoc", path.c_str())))
        return OFD_ERROR_RESOURCE;

    ofd = copyOfPart(ctx, doc, "/OFD.xml");
    ofd_xml *own = ofd_get_doc_body(ctx, doc, ofd);
    if (!own)
        return OFD_ERROR_NO_NODE;
    const char *named = kw_xml_get_text(fz_xml_find_down(own, "Signatures"));
    if (named && ofd_part_path(ctx, doc, "/", named) == list_path) {
        kw_drop_xml_tree(ctx, ofd);
        ofd = nullptr;
    } else if (!ofd_set_child_text(ctx, own, "Signatures", list_path.c_str()))
        return OFD_ERROR_RESOURCE;
    std::vector<std::string> changing = { list_path };
    if (ofd)
        changing.emplace_back("/OFD.xml");
    return ofd_is_sealed(ctx, doc, changing) ? int(DOCUMENT_CLOSED) : 0;
}

int ofd_signature_entry::commit(
    const std::string &signature_xml, const std::string &seal, const std::string &signed_value)
{
    fz_buffer *sealBytes = seal.empty() ? nullptr : ofd_new_bytes(ctx, seal);
    fz_buffer *valueBytes = ofd_new_bytes(ctx, signed_value);
    ofd_entry *entry = valueBytes && (sealBytes || seal.empty())
        ? ofd_add_signed_xml(ctx, doc, path.c_str(), ofd_new_bytes(ctx, signature_xml), root)
        : nullptr;
    if (!entry) {
        fz_drop_buffer(ctx, sealBytes);
        fz_drop_buffer(ctx, valueBytes);
        return OFD_ERROR_ARGUMENT;
    }
    const auto signature = new ofd_signature;
    signature->id = id;
    signature->path = path;
    signature->plain = plain;
    ofd_read_stamps(entry->xml, signature);
    doc->signatures.push_back(signature);
    ofd_drop_entry(ctx, entry);

    if (sealBytes)
        ofd_drop_entry(ctx, ofd_put_entry(ctx, doc, nullptr, (folder + "Seal.esl").c_str(), sealBytes));
    ofd_drop_entry(ctx, ofd_put_entry(ctx, doc, nullptr, (folder + "SignedValue.dat").c_str(), valueBytes));
    ofd_drop_entry(ctx, ofd_put_xml_entry(ctx, doc, nullptr, list_path.c_str(), list));
    if (ofd)
        ofd_drop_entry(ctx, ofd_put_xml_entry(ctx, doc, nullptr, "/OFD.xml", ofd));
    list = ofd = root = nullptr;
    doc->active->signatures = list_path;
    return 0;
}
