#include "engine/ofd/sign/sign.h"

#include "crypto/base64.h"
#include "crypto/certificate.h"
#include "crypto/ses.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/zip_writer.h"
#include "engine/ofd/edit/annot_edit.h"
#include "engine/ofd/read/annots.h"
#include "engine/ofd/read/bodies.h"
#include "engine/ofd/read/docinfo.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/sign/parts.h"
#include "engine/ofd/sign/verify.h"
#include "engine/ofd/write/deleted_page.h"
#include "engine/ofd/write/fonts_subset.h"
#include "engine/ofd/write/version_files.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <map>

const char *ofd_signing_refusal(int code)
{
    return code == DOCUMENT_ENCRYPTED ? "文档已加密"
        : code == DOCUMENT_CLOSED     ? "文档已有封闭签章，不能再签章"
                                      : nullptr;
}

static ofd_xml *copyOfPart(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    const ofd_tree tree(ctx, doc, path);
    return tree.root ? kw_xml_copy(ctx, nullptr, tree.root) : nullptr;
}

namespace {

// A signature that is about to come into the package: its place there, and the two parts that will name it.
// Nothing of the package changes before commit.
class SignatureEntry {
public:
    SignatureEntry(fz_context *ctx, ofd_document *doc, bool plain)
        : plain(plain)
        , ctx(ctx)
        , doc(doc)
        , code(prepare())
    {
    }
    ~SignatureEntry()
    {
        kw_drop_xml_tree(ctx, list);
        kw_drop_xml_tree(ctx, ofd);
        kw_drop_xml_tree(ctx, root);
    }
    SignatureEntry(const SignatureEntry &) = delete;
    SignatureEntry &operator=(const SignatureEntry &) = delete;

    // 0, or the error code that says why the package cannot take a signature.
    int state() const { return code; }
    // Puts the signature's files into the package and its record into the document's list. Without seal there
    // is no such file.
    int commit(const std::string &signature_xml, const std::string &seal, const std::string &signed_value)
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
        ofd_drop_entry(
            ctx, ofd_put_entry(ctx, doc, nullptr, (folder + "SignedValue.dat").c_str(), valueBytes));
        ofd_drop_entry(ctx, ofd_put_xml_entry(ctx, doc, nullptr, list_path.c_str(), list));
        if (ofd)
            ofd_drop_entry(ctx, ofd_put_xml_entry(ctx, doc, nullptr, "/OFD.xml", ofd));
        list = ofd = root = nullptr;
        doc->active->signatures = list_path;
        return 0;
    }

    int id = 0;
    std::string folder, path; // of the new Signature.xml
    std::string list_path;    // of Signatures.xml
    ofd_xml *list = nullptr;  // its coming tree
    ofd_xml *ofd = nullptr;   // that of OFD.xml, when it must change
    ofd_xml *root = nullptr;  // that of Signature.xml, by whoever has written it here
    const bool plain;

private:
    int prepare()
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
        list = copyOfPart(ctx, doc, list_path);
        if (!list)
            list = ofd_new_root(ctx, "Signatures");
        ofd_xml *highest = ofd_ensure_element(ctx, list, "MaxSignId");
        id = ofd_signature_number(kw_xml_get_text(highest));
        int place = 0; // past all folders that the list names, and past files that lie there unlisted
        for (ofd_xml *node : kw_xml_children(list, "Signature")) {
            const char *location = fz_xml_att(node, "BaseLoc"),
                       *sign = location ? strstr(location, "Sign") : nullptr;
            place = std::max(place, sign ? ofd_signature_number(sign) + 1 : 0);
            id = std::max(id, ofd_signature_number(fz_xml_att(node, "ID")));
        }
        const auto isTaken = [&](const char *file) { return ofd_is_part_taken(ctx, doc, folder + file); };
        do
            folder = body->folder + "Signs/Sign_" + std::to_string(place++) + "/";
        while (isTaken("Signature.xml") || isTaken("Seal.esl") || isTaken("SignedValue.dat"));
        path = folder + "Signature.xml";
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

    fz_context *ctx;
    ofd_document *doc;
    int code;
};

} // namespace

const char *ofd_why_not_sign(fz_context *ctx, ofd_document *doc)
{
    return ofd_signing_refusal(SignatureEntry(ctx, doc, false).state());
}

// ---- removing ----

static void deleteFiles(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    ofd_signature_files files;
    if (ofd_read_signature_files(ctx, doc, path, &files))
        return;
    const std::string seal = files.seal_path.empty() ? ofd_path_folder(path) + "Seal.esl" : files.seal_path;
    // A broken description may name parts of the document.
    const std::string folder = ofd_path_folder(path);
    for (const std::string &file : { seal, files.signed_value_path })
        if (file.compare(0, folder.size(), folder) == 0)
            ofd_delete_entry(ctx, doc, file.c_str());
    ofd_delete_entry(ctx, doc, path.c_str());
}

// Signatures.xml and its place in OFD.xml.
static int removeList(fz_context *ctx, ofd_document *doc)
{
    const ofd_tree tree(ctx, doc, "/OFD.xml", true);
    ofd_xml *const node = fz_xml_find_down(ofd_get_doc_body(ctx, doc, tree.root), "Signatures");
    if (!node)
        return OFD_ERROR_NO_NODE;
    kw_xml_remove(ctx, node);
    ofd_set_entry_state(tree.entry, ENTRY_CHANGED);
    ofd_delete_entry(ctx, doc, doc->active->signatures.c_str());
    doc->active->signatures.clear();
    return 0;
}

static int removeFromList(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    if (doc->signatures.size() == 1)
        return removeList(ctx, doc);
    const ofd_tree list(ctx, doc, doc->active->signatures, true);
    int code = OFD_ERROR_NO_NODE;
    for (ofd_xml *node : kw_xml_children(list.root, "Signature"))
        if (ofd_listed_signature(ctx, doc, doc->active, list.entry, node) == path) {
            kw_xml_remove(ctx, node); // some lists name it twice
            ofd_set_entry_state(list.entry, ENTRY_CHANGED);
            code = 0;
        }
    return code;
}

// Frees it.
static int removeSignature(fz_context *ctx, ofd_document *doc, ofd_signature *signature)
{
    if (const int code = removeFromList(ctx, doc, signature->path))
        return code;
    deleteFiles(ctx, doc, signature->path);
    doc->signatures.erase(std::find(doc->signatures.begin(), doc->signatures.end(), signature));
    ofd_drop_signature(ctx, signature);
    return 0;
}

int ofd_cancel_signature(fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_signature *signature)
{
    if (!std::count(doc->signatures.begin(), doc->signatures.end(), signature))
        return OFD_ERROR_ARGUMENT;
    ofd_signature_files files;
    int code = ofd_read_signature_files(ctx, doc, signature->path, &files);
    if (!code && files.signed_value.empty())
        code = OFD_ERROR_NO_PART;
    code = code ? code : provider->cancel(files.signed_value);
    return code ? code : removeSignature(ctx, doc, signature);
}

int ofd_clear_signatures(fz_context *ctx, ofd_document *doc)
{
    if (!doc->active || doc->active->signatures.empty())
        return OFD_ERROR_NO_NODE;
    int code = 0;
    while (!code && !doc->signatures.empty())
        code = removeSignature(ctx, doc, doc->signatures.back());
    return code || doc->active->signatures.empty() ? code : removeList(ctx, doc);
}

// ---- on their way from one copy of a document to another ----

// The names under which the files travel, in their order.
static const char *const names[] = { "Signature.xml", "Seal.esl", "SignedValue.dat" };

struct Files {
    std::string bytes[3];
};

static int collect(fz_context *ctx, ofd_document *doc, const ofd_signature *signature, Files *files)
{
    ofd_signature_files found;
    if (const int code = ofd_read_signature_files(ctx, doc, signature->path, &found))
        return code;
    *files = { { ofd_read_part(ctx, doc, signature->path), found.seal, found.signed_value } };
    return signature->plain || found.seal.empty() || found.signed_value.empty() ? int(OFD_ERROR_GENERIC) : 0;
}

static int add(fz_context *ctx, ofd_document *doc, const Files &files)
{
    if (files.bytes[0].empty() || files.bytes[1].empty() || files.bytes[2].empty())
        return OFD_ERROR_ARGUMENT;
    SignatureEntry entry(ctx, doc, false);
    return entry.state() ? entry.state() : entry.commit(files.bytes[0], files.bytes[1], files.bytes[2]);
}

static std::string *fileNamed(Files *files, const std::string &name)
{
    for (int i = 0; i < 3; ++i)
        if (name == names[i])
            return &files->bytes[i];
    return nullptr;
}

// ---- records ----

static void addRecord(std::string *block, const std::string &bytes)
{
    for (int shift = 0; shift < 32; shift += 8)
        *block += char(bytes.size() >> shift);
    *block += bytes;
}

static bool takeRecord(der_bytes *block, std::string *bytes)
{
    if (block->size < 4)
        return false;
    const unsigned char *at = block->data;
    const size_t length = at[0] | at[1] << 8 | at[2] << 16 | size_t(at[3]) << 24;
    if (length > block->size - 4)
        return false;
    *bytes = der_bytes{ at + 4, length }.text();
    *block = { at + 4 + length, block->size - 4 - length };
    return true;
}

int ofd_export_signature_files(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, std::string *block)
{
    Files files;
    const int code = collect(ctx, doc, signature, &files);
    for (int i = 0; !code && i < 3; ++i) {
        addRecord(block, names[i]);
        addRecord(block, files.bytes[i]);
    }
    return code;
}

int ofd_import_signature_files(fz_context *ctx, ofd_document *doc, der_bytes block)
{
    Files files;
    while (block.size) {
        std::string name;
        std::string *file = takeRecord(&block, &name) ? fileNamed(&files, name) : nullptr;
        if (!file || !takeRecord(&block, file))
            return OFD_ERROR_ARGUMENT;
    }
    return add(ctx, doc, files);
}

// ---- zip files ----

int ofd_export_signature_zip(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, std::string *zip)
{
    return kw_with_new<Files>(ctx, [=](Files *files) {
        const int code = collect(ctx, doc, signature, files);
        if (!code)
            *zip = ofd_take_content(ctx, kw_new_zip(ctx, [=](ofd_zip_writer *writer) {
                for (int i = 0; i < 3; ++i)
                    kw_with(ctx, ofd_new_bytes(ctx, files->bytes[i]), fz_drop_buffer,
                        [=](fz_buffer *bytes) { ofd_write_zip_entry(ctx, writer, names[i], bytes); });
            }));
        return code;
    });
}

// False when there is anything else.
static bool readZip(fz_context *ctx, fz_archive *archive, Files *files)
{
    for (const ofd_zip_entry *entry : kw_zip_entries(archive)) {
        std::string *const file = fileNamed(files, entry->name);
        if (!file)
            return false;
        *file = ofd_take_content(ctx, fz_read_archive_entry(ctx, archive, entry->name.c_str()));
    }
    return true;
}

int ofd_import_signature_zip(fz_context *ctx, ofd_document *doc, der_bytes zip)
{
    return kw_with_new<Files>(ctx, [=](Files *files) {
        const bool known = kw_with(
            ctx, fz_open_memory(ctx, zip.data, zip.size), fz_drop_stream, [=](fz_stream *stream) {
                return kw_with(ctx, ofd_open_zip_archive_with_stream(ctx, stream), fz_drop_archive,
                    [=](fz_archive *archive) { return readZip(ctx, archive, files); });
            });
        return known ? add(ctx, doc, *files) : int(OFD_ERROR_ARGUMENT);
    });
}

// ---- signing ----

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
        if (path == root || (inside && !ofd_facts_of(ctx, doc, path).is_root))
            return false;
        shown = shown ? shown : &ofd_list_shown_parts(ctx, doc); // takes long, and few packages need it
        return !shown->count(ofd_part_name(doc, path));
    };
    parts.erase(std::remove_if(parts.begin(), parts.end(), isLeftOut), parts.end());
    return parts;
}

int addReferences(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const ofd_sign_request &request,
    const SignatureEntry &entry, const std::string &method, ofd_xml *info)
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
    int number = 0;
    for (const ofd_page_signature &stamp : request.stamps) {
        // No two may have the same in one file. Who reads a number finds the signature's in each: "3", "3_2".
        const std::string id = std::to_string(signature) + (++number > 1 ? "_" + std::to_string(number) : "");
        ofd_xml *node = kw_xml_append_child(ctx, info, "StampAnnot",
            kw_xml_new_attribute_list(ctx, 3, "PageRef", std::to_string(stamp.page_id).c_str(), "ID",
                id.c_str(), "Boundary", ofd_box_text(ofd_turned_box(stamp.box, stamp.turned)).c_str()));
        if (stamp.turned)
            kw_xml_set_attribute(ctx, node, "Rotate", std::to_string(stamp.turned).c_str());
        if (request.clipped)
            kw_xml_set_attribute(ctx, node, "Clip", ofd_box_text(stamp.clip).c_str());
    }
}

int sign(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const ofd_sign_request &request,
    SignatureEntry &entry)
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

// The annotation that shows the signature names it, as long as there is one.
int signWithAnnot(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const ofd_sign_request &request,
    SignatureEntry &entry)
{
    const char name[] = "SignRef", *const named = ofd_annot_get_parameter(request.annot, name);
    const std::string before = ofd_text(named);
    ofd_entry *const part = ofd_annot_read_entry(ctx, request.annot);
    const int state = ofd_entry_state(part);
    ofd_annot_set_parameter(ctx, request.annot, name, std::to_string(entry.id).c_str());
    ofd_set_entry_state(part, ENTRY_CHANGED);
    const int code = sign(ctx, doc, provider, request, entry);
    if (!code) {
        ofd_stamp_by_annot(ctx, request.annot);
    } else {
        ofd_annot_set_parameter(ctx, request.annot, name, before.c_str());
        if (part)
            part->state = state;
    }
    ofd_drop_entry(ctx, part);
    return code;
}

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
    SignatureEntry entry(ctx, doc, request.plain);
    const bool isClosed = request.annot
        && ofd_is_sealed(ctx, doc, { request.annot->page->annotation_path }); // it changes, too
    const int state = entry.state() || !isClosed ? entry.state() : int(DOCUMENT_CLOSED);
    if (const char *refusal = ofd_signing_refusal(state))
        provider->message = refusal;
    if (state)
        return state;
    ofd_delete_unused_parts(ctx, doc); // saving would change what is signed
    ofd_cut_for_good(ctx, doc);
    ofd_part_versions(ctx, doc);
    return (request.annot ? signWithAnnot : sign)(ctx, doc, provider, request, entry);
}
