#include "engine/ofd/sign/sign.h"

#include "crypto/base64.h"
#include "crypto/certificate.h"
#include "crypto/ses.h"
#include "engine/ofd/read/annots.h"
#include "engine/ofd/read/docinfo.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/sign/known_parts.h"
#include "engine/ofd/sign/parts.h"
#include "engine/ofd/sign/signature_entry.h"
#include "engine/ofd/sign/verify.h"
#include "engine/ofd/write/deleted_page.h"
#include "engine/ofd/write/version_files.h"

#include <algorithm>
#include <ctime>
#include <map>

static const char ofdPath[] = "/OFD.xml";

static std::string escaped(const std::string &text) // for JSON
{
    std::string result;
    for (const char c : text) {
        if (c == '"' || c == '\\')
            result += '\\';
        result += (unsigned char)c < 0x20 ? ' ' : c;
    }
    return result;
}

std::string ofd_signing_property(
    const std::string &doc_id, const std::string &document_name, const std::string &entry)
{
    const std::string file = document_name.substr(document_name.find_last_of("/\\") + 1);
    // "Docld" is how providers know the key.
    return ses_property(R"({"Docld":")" + escaped(doc_id) + R"(","DocName":")" + escaped(file)
        + R"(","Entry":")" + escaped(entry) + "\"}");
}

namespace {

std::string bytesOf(fz_context *ctx, ofd_xml *tree)
{
    return ofd_take_content(ctx, kw_xml_to_buffer(ctx, tree));
}

// A seal covers all of the document's folder but the list of signatures, so that others can sign after it,
// and what it shows or attaches from elsewhere. A plain signature and a closing seal cover the whole package.
std::vector<ofd_saved_part> coveredParts(fz_context *ctx, ofd_document *doc,
    std::vector<ofd_saved_part> parts, const std::string &list, bool whole)
{
    const auto isList = [&](const ofd_saved_part &part) { return part.path() == list; };
    if (whole) {
        if (std::none_of(parts.begin(), parts.end(), isList))
            parts.push_back({ list, nullptr });
        return parts;
    }
    const std::string &folder = doc->active->folder, root = ofd_part_name(doc, doc->active->doc_root);
    const ofd_shown_parts *shown = nullptr;
    const auto isLeftOut = [&](const ofd_saved_part &part) {
        const std::string path = part.path();
        if (path == ofdPath || path == list)
            return true;
        // Older versions of the document may lie beside it. They are not what is signed.
        const bool inside = path.compare(0, folder.size(), folder) == 0;
        if (path == root || (inside && !ofd_is_document_root(ctx, doc, part)))
            return false;
        shown = shown ? shown : &ofd_list_shown_parts(ctx, doc); // takes long, and few packages need it
        return !shown->count(ofd_part_name(doc, path));
    };
    parts.erase(std::remove_if(parts.begin(), parts.end(), isLeftOut), parts.end());
    return parts;
}

int addReferences(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const ofd_sign_request &request,
    const ofd_signature_entry &entry, const std::string &method, ofd_xml *info)
{
    ofd_xml *references = kw_xml_append_child(
        ctx, info, "References", kw_xml_new_attribute(ctx, "CheckMethod", method.c_str()));
    // These get their new content only once all is signed.
    std::map<std::string, std::string> coming = { { entry.list_path, bytesOf(ctx, entry.list) } };
    if (entry.ofd)
        coming[ofdPath] = bytesOf(ctx, entry.ofd);
    std::vector<ofd_saved_part> parts = ofd_list_parts(ctx, doc);
    ofd_digest_ahead(ctx, doc, method, parts); // nearly all are covered
    const oes_params *params = provider->table ? provider->table->params : nullptr;
    parts = coveredParts(
        ctx, doc, std::move(parts), entry.list_path, request.plain || (params && params->closed_seal));
    if (!request.plain) {
        coming[entry.folder + "Seal.esl"] = request.seal;
        parts.push_back({ entry.folder + "Seal.esl", nullptr });
    }
    for (const ofd_saved_part &part : parts) {
        const std::string path = part.path();
        const auto found = coming.find(path);
        std::string digest;
        if (const int code = found != coming.end()
                ? ofd_digest_bytes(provider, method, der_from(found->second), &digest)
                : ofd_digest_part(ctx, doc, provider, method, part, &digest))
            return code;
        ofd_xml *reference = kw_xml_append_child(
            ctx, references, "Reference", kw_xml_new_attribute(ctx, "FileRef", path.c_str()));
        const std::string text = base64_standard_encode(der_from(digest).data, digest.size());
        if (kw_xml_set_text(ctx, kw_xml_append_child(ctx, reference, "CheckValue", nullptr), text.c_str()))
            return OFD_ERROR_RESOURCE;
    }
    return 0;
}

void addStamps(fz_context *ctx, const ofd_sign_request &request, int signature, ofd_xml *info)
{
    const auto boxText = [](const ofd_box &box) { return ofd_numbers_text({ box.x, box.y, box.w, box.h }); };
    int number = 0;
    for (const ofd_page_signature &stamp : request.stamps) {
        // No two may have the same in one file. Who reads a number finds the signature's in each: "3", "3_2".
        const std::string id = std::to_string(signature) + (++number > 1 ? "_" + std::to_string(number) : "");
        ofd_xml *node = kw_xml_append_child(ctx, info, "StampAnnot",
            kw_xml_new_attribute_list(ctx, 3, "PageRef", std::to_string(stamp.page_id).c_str(), "ID",
                id.c_str(), "Boundary", boxText(ofd_turned_box(stamp.box, stamp.turned)).c_str()));
        if (stamp.turned)
            kw_xml_set_attribute(ctx, node, "Rotate", std::to_string(stamp.turned).c_str());
        if (request.clipped)
            kw_xml_set_attribute(ctx, node, "Clip", boxText(stamp.clip).c_str());
    }
}

int sign(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const ofd_sign_request &request,
    ofd_signature_entry &entry)
{
    std::string digestMethod, signMethod, time, digest, value, id;
    int code = provider->sign_method(&signMethod);
    code = code ? code : provider->digest_method(&digestMethod);
    if (code)
        return code;
    if (provider->sign_time(&time) != 0)
        time = der_time_text(::time(nullptr));
    entry.root = ofd_new_root(ctx, "Signature");
    ofd_xml *info = kw_xml_append_child(ctx, entry.root, "SignedInfo", nullptr);
    ofd_provider_info maker;
    if (provider->info(&maker) == 0)
        kw_xml_append_child(ctx, info, "Provider",
            kw_xml_new_attribute_list(ctx, 3, "ProviderName", maker.name.c_str(), "Company",
                maker.company.c_str(), "Version", maker.version.c_str()));
    ofd_set_child_text(ctx, info, "SignatureMethod", signMethod.c_str());
    ofd_set_child_text(ctx, info, "SignatureDateTime", time.c_str());
    code = addReferences(ctx, doc, provider, request, entry, digestMethod, info);
    if (code)
        return code;
    if (!request.annot)
        addStamps(ctx, request, entry.id, info);
    if (!request.plain)
        ofd_set_child_text(ctx, kw_xml_append_child(ctx, info, "Seal", nullptr), "BaseLoc", "Seal.esl");
    ofd_set_child_text(ctx, entry.root, "SignedValue", "SignedValue.dat");

    const std::string xml = bytesOf(ctx, entry.root);
    ofd_get_doc_info(ctx, doc, "DocID", &id);
    const std::string property = ofd_signing_property(id, request.document_name, entry.path);
    code = xml.empty() ? int(OFD_ERROR_RESOURCE)
                       : ofd_digest_bytes(provider, digestMethod, der_from(xml), &digest);
    code = code         ? code
        : request.plain ? provider->raw_sign(request.seal_id, property, digest, &value)
                        : provider->sign(request.seal_id, property, digest, signMethod, time, &value);
    if (code)
        return code;
    const der_bytes signedDigest = ses_find_digest(der_from(value));
    ofd_signature_files made;
    made.seal = request.seal;
    made.signed_value = value;
    if (request.plain ? signedDigest && !(signedDigest == der_from(digest))
                      : ofd_judge_value(made, digest) == VALUE_WRONG) {
        provider->message = "签章组件返回的签名值无效";
        return SIGN_PROVIDER_FAILED;
    }
    return entry.commit(xml, request.plain ? "" : request.seal, value);
}

// The annotation that shows the signature is changed, too.
int whyNotNamed(fz_context *ctx, ofd_document *doc, ofd_annot *annot)
{
    ofd_entry *entry = annot ? ofd_annot_read_entry(ctx, annot) : nullptr;
    const bool sealed = entry && ofd_is_sealed(ctx, doc, { entry->path });
    ofd_drop_entry(ctx, entry);
    return sealed ? DOCUMENT_CLOSED : 0;
}

// The annotation's parameter that names its signature, taken back unless it is kept.
class AnnotReference {
public:
    AnnotReference(fz_context *ctx, ofd_annot *annot, int id)
        : ctx(ctx)
        , entry(annot ? ofd_annot_read_entry(ctx, annot) : nullptr)
        , state(ofd_entry_state(entry))
    {
        if (!entry)
            return;
        list = ofd_ensure_element(ctx, annot->element, "Parameters");
        parameter = kw_xml_find_child_by_attribute(list, "Name", "SignRef");
        if (!parameter)
            parameter = kw_xml_append_child(
                ctx, list, "Parameter", kw_xml_new_attribute(ctx, "Name", "SignRef"));
        before = ofd_text(kw_xml_get_text(parameter));
        kw_xml_set_text(ctx, parameter, std::to_string(id).c_str());
        ofd_set_entry_state(entry, ENTRY_CHANGED);
    }
    ~AnnotReference()
    {
        if (entry && !kept) {
            kw_xml_set_text(ctx, parameter, before.c_str());
            if (before.empty())
                kw_xml_remove(ctx, fz_xml_next(fz_xml_down(list)) ? parameter : list);
            entry->state = state;
        }
        ofd_drop_entry(ctx, entry);
    }
    AnnotReference(const AnnotReference &) = delete;
    AnnotReference &operator=(const AnnotReference &) = delete;
    bool kept = false;

private:
    fz_context *ctx;
    ofd_entry *entry;
    int state;
    ofd_xml *list = nullptr, *parameter = nullptr;
    std::string before;
};

} // namespace

int ofd_sign(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const ofd_sign_request &request)
{
    if (!request.plain && request.seal.empty()) {
        provider->message = "签章组件不提供印章数据，无法在 OFD 文档上盖章";
        return OFD_ERROR_GENERIC;
    }
    if (!request.plain && !request.annot && request.stamps.empty()) {
        provider->message = "没有找到可签章页";
        return OFD_ERROR_GENERIC;
    }
    ofd_signature_entry entry(ctx, doc, request.plain);
    const int state = entry.state() ? entry.state() : whyNotNamed(ctx, doc, request.annot);
    if (const char *refusal = ofd_signing_refusal(state))
        provider->message = refusal;
    if (state)
        return state;
    ofd_delete_unused_parts(ctx, doc); // saving would change what is signed
    ofd_part_versions(ctx, doc);
    AnnotReference reference(ctx, request.annot, entry.id);
    const int code = sign(ctx, doc, provider, request, entry);
    reference.kept = code == 0;
    if (reference.kept && request.annot)
        ofd_stamp_by_annot(ctx, request.annot);
    return code;
}
