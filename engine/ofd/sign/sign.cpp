/*
 * Adds signatures to the active OFD document, removes them, and carries the files of one signature
 * between copies of a document. Signing and importing share one path: prepare works on copies and
 * fills a NewSignature with the id, the folder and the bytes of the parts to change, and commit
 * puts these into the package. In between, ofd_sign completes the set of parts, sign writes the
 * description with a digest for every covered part, and the provider signs the digest of that
 * description. Cancelling and clearing meet in removeSignature, which also takes away the list
 * with the last signature.
 */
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

namespace {

// Written with the leading slash because it is compared with part paths as they stand, and serves
// as a key of NewSignature::coming.
const char ofdPath[] = "/OFD.xml";

std::string bytesOf(fz_context *ctx, ofd_xml *tree) // takes it over
{
    const std::string bytes = ofd_take_content(ctx, kw_xml_to_buffer(ctx, tree));
    kw_drop_xml_tree(ctx, tree);
    return bytes;
}

// Gives a separate tree that can be changed without touching the document, or null when the part
// has no XML root. The caller owns it; here bytesOf frees it.
ofd_xml *copyOfPart(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    const ofd_tree tree(ctx, doc, path);
    return tree.root ? kw_xml_copy(ctx, nullptr, tree.root) : nullptr;
}

// A signature that is about to come into the package. Nothing there changes before all of it is known.
struct NewSignature {
    // Set when the struct is made and constant after that, since prepare writes it into the list
    // as the Type.
    const bool plain;
    int id = 0;
    std::string folder = {}, list = {};             // of its files; the path of Signatures.xml
    std::map<std::string, std::string> coming = {}; // its seal, and parts that it changes or adds
};

// Answers why the package cannot take one, or 0.
int prepare(fz_context *ctx, ofd_document *doc, NewSignature *made)
{
    // These refusals stand before the first tree is copied, so returning here leaves nothing to
    // free.
    const pagewell *body = doc->active;
    if (!body || body->doc_root.empty())
        return OFD_ERROR_GENERIC;
    if (doc->encryption_state != KWPW_UNPROTECTED)
        return DOCUMENT_ENCRYPTED;
    if (doc->progressive)
        return OFD_ERROR_TRY_LATER;
    // The first signature of a document has no list yet, so a free path in the document's folder
    // is chosen for it. Later ones extend the list that is there.
    made->list = body->signatures.empty() ? ofd_free_part(ctx, doc, body->folder + "Signatures.xml")
                                          : body->signatures;
    ofd_xml *const known = copyOfPart(ctx, doc, made->list),
                   *const list = known ? known : ofd_new_root(ctx, "Signatures"),
                   *const highest = ofd_ensure_element(ctx, list, "MaxSignId");
    // MaxSignId may lag behind the IDs in the list, so the highest of both counts. With MaxSignId
    // 2 and a listed ID of 5, the new signature gets 6.
    made->id = ofd_signature_number(kw_xml_get_text(highest));
    for (ofd_xml *node : kw_xml_children(list, "Signature"))
        made->id = std::max(made->id, ofd_signature_number(fz_xml_att(node, "ID")));
    // The search for a folder starts at the highest id before it is raised: an empty list gives
    // Sign_0 with ID 1, and a highest id of 3 gives Sign_3 with ID 4. Folder number and ID need
    // not match.
    int place = made->id;
    // Reads made->folder anew at each call, so the loop below tests the folder it has just set.
    // One file left over from an unlisted signature is enough to skip a folder.
    const auto isTaken = [&](const char *file) { return ofd_is_part_taken(ctx, doc, made->folder + file); };
    do
        made->folder = body->folder + "Signs/Sign_" + std::to_string(place++) + "/";
    while (isTaken("Signature.xml") || isTaken("Seal.esl") || isTaken("SignedValue.dat"));
    const std::string number = std::to_string(++made->id), path = made->folder + "Signature.xml";
    kw_xml_set_text(ctx, highest, number.c_str());
    kw_xml_append_child(ctx, list, "Signature",
        kw_xml_new_attribute_list(
            ctx, 3, "ID", number.c_str(), "Type", made->plain ? "Sign" : "Seal", "BaseLoc", path.c_str()));
    // Keeps the new list as bytes under its path and frees the tree; the package itself still has
    // the old one.
    made->coming[made->list] = bytesOf(ctx, list);

    ofd_xml *const ofd = copyOfPart(ctx, doc, ofdPath), *const own = ofd_get_doc_body(ctx, doc, ofd);
    const char *named = kw_xml_get_text(fz_xml_find_down(own, "Signatures"));
    // Both paths are compared after resolving against the package root, so a name written without
    // the leading slash still matches. When OFD.xml names the list already it stays out of the
    // changes, and a signature that covers OFD.xml then does not stand in the way.
    const bool isNamed = named && ofd_part_path(ctx, doc, "/", named) == made->list, isBroken = !own;
    if (!isNamed)
        ofd_set_child_text(ctx, own, "Signatures", made->list.c_str());
    // Done even when OFD.xml stays as it is, because this call frees the copied tree.
    const std::string bytes = bytesOf(ctx, ofd);
    if (!isNamed)
        made->coming[ofdPath] = bytes;
    // Holds the list and perhaps OFD.xml. The seal and the empty lists are put into coming after
    // this, so they are not part of this test.
    std::vector<std::string> changing;
    for (const auto &part : made->coming)
        changing.push_back(part.first);
    // A missing document body is reported ahead of a closed document, as the new OFD.xml could not
    // name the list.
    return isBroken ? int(OFD_ERROR_NO_NODE) : ofd_is_sealed(ctx, doc, changing) ? int(DOCUMENT_CLOSED) : 0;
}

// Puts the finished signature into the package and then into doc->signatures. The xml must be the
// very bytes whose digest was signed. Returns 0, or OFD_ERROR_ARGUMENT when a part could not be
// added.
int commit(fz_context *ctx, ofd_document *doc, const NewSignature &made, const std::string &xml,
    const std::string &value)
{
    const std::string path = made.folder + "Signature.xml";
    std::vector<std::pair<std::string, std::string>> parts = { { path, xml },
        { made.folder + "SignedValue.dat", value } };
    parts.insert(parts.end(), made.coming.begin(), made.coming.end());
    // Moves the files in the new folder to the front: description, value and seal come first, then
    // the list and OFD.xml that lead to them. The partition is stable, so the order within both
    // groups stays.
    std::stable_partition(
        parts.begin(), parts.end(), [&](const auto &part) { // a torn file names none of them
            return part.first.compare(0, made.folder.size(), made.folder) == 0;
        });
    for (size_t i = 0; i < parts.size(); ++i) {
        const char *name = parts[i].first.c_str();
        fz_buffer *const bytes = ofd_new_bytes(ctx, parts[i].second);
        // XML parts go through ofd_add_signed_xml, which gets their bytes as they were prepared;
        // the seal and the value are put in as plain entries.
        ofd_entry *const entry = ofd_is_xml_name(name) ? ofd_add_signed_xml(ctx, doc, name, bytes)
                                                       : ofd_put_entry(ctx, doc, nullptr, name, bytes);
        ofd_drop_entry(ctx, entry);
        if (!entry) { // no XML, or no memory
            // Here i is the index of the part that failed, and the decrement comes before its use,
            // so the walk back starts at the part before it. Failing at index 2 deletes 1 and then
            // 0.
            while (i-- > 0)
                ofd_delete_entry(ctx, doc, parts[i].first.c_str());
            return OFD_ERROR_ARGUMENT;
        }
    }
    // From here on nothing returns an error. The object belongs to doc->signatures, and
    // removeSignature frees it with ofd_drop_signature.
    const auto signature = new ofd_signature;
    signature->id = made.id;
    signature->path = path;
    signature->plain = made.plain;
    // The stamps are read back from the part just added, so the object says the same as the
    // package.
    ofd_read_stamps(ofd_tree(ctx, doc, path).root, signature);
    doc->signatures.push_back(signature);
    // With this set, the next prepare extends this list and does not look for a free path again.
    doc->active->signatures = made.list;
    return 0;
}

} // namespace

const char *ofd_why_not_sign(fz_context *ctx, ofd_document *doc)
{
    // A trial run whose result is thrown away: prepare changes only copies. The false stands for a
    // seal, which makes no difference to the refusals. Null comes back when signing can go on, and
    // also for codes that have no wording.
    NewSignature made = { false };
    return ofd_signing_refusal(prepare(ctx, doc, &made));
}

// ---- removing ----

// Signatures.xml and its place in OFD.xml.
static int removeList(fz_context *ctx, ofd_document *doc)
{
    const ofd_tree tree(ctx, doc, "/OFD.xml", true);
    ofd_xml *const node = fz_xml_find_down(ofd_get_doc_body(ctx, doc, tree.root), "Signatures");
    if (!node)
        return OFD_ERROR_NO_NODE;
    // The node goes first, then the part, and the path is cleared last because the deletion still
    // needs it.
    kw_xml_remove(ctx, node);
    ofd_set_entry_state(tree.entry, ENTRY_CHANGED);
    ofd_delete_entry(ctx, doc, doc->active->signatures.c_str());
    doc->active->signatures.clear();
    return 0;
}

// Frees it.
static int removeSignature(fz_context *ctx, ofd_document *doc, ofd_signature *signature)
{
    // The signature must be in doc->signatures: the erase below relies on finding it. The path is
    // copied because the object is freed before the end.
    const std::string path = signature->path, folder = ofd_path_folder(path);
    const ofd_tree list(ctx, doc, doc->active->signatures, true);
    for (ofd_xml *node : kw_xml_children(list.root, "Signature")) // some lists name it twice
        if (ofd_listed_signature(ctx, doc, doc->active, list.entry, node) == path)
            kw_xml_remove(ctx, node);
    ofd_set_entry_state(list.entry, ENTRY_CHANGED);
    ofd_signature_files files;
    // The result is not looked at, so a signature with an unreadable description can be removed
    // too. The paths are then left to the fixed names in the loop below. This has to come before
    // the loop, which deletes the description.
    ofd_read_signature_files(ctx, doc, path, &files);
    // Seal.esl is listed beside the seal path from the description, in case the description names
    // none. A path that is empty does not start with the folder and is skipped.
    for (const std::string &file : { files.seal_path, files.signed_value_path, folder + "Seal.esl", path })
        if (file.compare(0, folder.size(), folder)
            == 0) // a broken description may name parts of the document
            ofd_delete_entry(ctx, doc, file.c_str());
    doc->signatures.erase(std::find(doc->signatures.begin(), doc->signatures.end(), signature));
    ofd_drop_signature(ctx, signature);
    // The last signature takes the list and its mention in OFD.xml along, so no empty list
    // remains.
    return doc->signatures.empty() ? removeList(ctx, doc) : 0;
}

int ofd_cancel_signature(fz_context *ctx, ofd_document *doc, ofd_provider *provider, ofd_signature *signature)
{
    // Compares pointers only, so a signature that is no longer in this document is turned away
    // before it is read.
    if (!std::count(doc->signatures.begin(), doc->signatures.end(), signature))
        return OFD_ERROR_ARGUMENT;
    ofd_signature_files files;
    int code = ofd_read_signature_files(ctx, doc, signature->path, &files);
    // The provider finds the seal by its signed value, so without one there is nothing to ask it.
    code = code                      ? code
        : files.signed_value.empty() ? int(OFD_ERROR_NO_PART)
                                     : provider->cancel(files.signed_value);
    return code ? code : removeSignature(ctx, doc, signature);
}

int ofd_clear_signatures(fz_context *ctx, ofd_document *doc)
{
    if (!doc->active || doc->active->signatures.empty())
        return OFD_ERROR_NO_NODE;
    // A list can be named although no signature was loaded from it; then the list alone is
    // removed. Otherwise the loop does it, as removeSignature drops the list with the last one.
    int code = doc->signatures.empty() ? removeList(ctx, doc) : 0;
    // Stops at the first error, and the signatures not yet reached stay.
    while (!code && !doc->signatures.empty())
        code = removeSignature(ctx, doc, doc->signatures.back());
    return code;
}

// ---- on their way from one copy of a document to another ----

namespace {

// By the names under which they travel, in this order.
using Files = std::vector<std::pair<std::string, std::string>>;

// Gathers the three files in a fixed order. Fails for a plain signature and when the seal or the
// value is missing, because add on the other side needs all three. The files may be filled even
// when it fails, so callers go by the code.
int collect(fz_context *ctx, ofd_document *doc, const ofd_signature *signature, Files *files)
{
    ofd_signature_files found;
    if (const int code = ofd_read_signature_files(ctx, doc, signature->path, &found))
        return code;
    *files = { { "Signature.xml", ofd_read_part(ctx, doc, signature->path) }, { "Seal.esl", found.seal },
        { "SignedValue.dat", found.signed_value } };
    return signature->plain || found.seal.empty() || found.signed_value.empty() ? int(OFD_ERROR_GENERIC) : 0;
}

int add(fz_context *ctx, ofd_document *doc, const Files &files)
{
    // Filled from the back, so of two files with the same name the later one counts.
    std::map<std::string, std::string> named(files.rbegin(), files.rend());
    // Looking a name up creates it when missing, with empty contents. After these three lookups
    // the map has exactly three entries if no foreign name came along, so a size above 3 means
    // that one did, and an empty string means that a file is missing.
    const std::string &xml = named["Signature.xml"], &seal = named["Seal.esl"],
                      &value = named["SignedValue.dat"];
    if (xml.empty() || seal.empty() || value.empty() || named.size() > 3)
        return OFD_ERROR_ARGUMENT;
    NewSignature made = { false };
    const int code = prepare(ctx, doc, &made);
    // Added before the code is looked at, which does no harm: with an error, made is dropped
    // without reaching commit.
    made.coming[made.folder + "Seal.esl"] = seal;
    return code ? code : commit(ctx, doc, made, xml, value);
}

// ---- records ----

void addRecord(std::string *block, const std::string &bytes)
{
    // Writes the length as four bytes, lowest first. The name "Seal.esl" has 8 characters and so
    // begins with 08 00 00 00.
    for (int shift = 0; shift < 32; shift += 8)
        *block += char(bytes.size() >> shift);
    *block += bytes;
}

// Takes one record off the front of the block and moves the block past it. When it returns false,
// neither the block nor the bytes have changed.
bool takeRecord(der_bytes *block, std::string *bytes)
{
    if (block->size < 4)
        return false;
    const unsigned char *at = block->data;
    // The top byte is widened before the shift, since a value of 128 or more moved up by 24 does
    // not fit an int.
    const size_t length = at[0] | at[1] << 8 | at[2] << 16 | size_t(at[3]) << 24;
    // The size is at least 4 here, so the subtraction cannot wrap, whereas adding 4 to the length
    // might. A block of 12 bytes can hold a record of at most 8.
    if (length > block->size - 4)
        return false;
    *bytes = der_bytes{ at + 4, length }.text();
    *block = { at + 4 + length, block->size - 4 - length };
    return true;
}

} // namespace

int ofd_export_signature_files(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, std::string *block)
{
    Files files;
    if (const int code = collect(ctx, doc, signature, &files))
        return code;
    for (const auto &[name, bytes] : files) {
        addRecord(block, name);
        addRecord(block, bytes);
    }
    return 0;
}

int ofd_import_signature_files(fz_context *ctx, ofd_document *doc, der_bytes block)
{
    // Records come in pairs of name and data, and a pair cut short refuses the whole block before
    // the document is touched. An empty block gives no files, which add refuses.
    Files files;
    while (block.size) {
        files.emplace_back();
        if (!takeRecord(&block, &files.back().first) || !takeRecord(&block, &files.back().second))
            return OFD_ERROR_ARGUMENT;
    }
    return add(ctx, doc, files);
}

// ---- zip files ----

int ofd_export_signature_zip(
    fz_context *ctx, ofd_document *doc, const ofd_signature *signature, std::string *zip)
{
    // Calls in here may raise, so the files and buffers are held by the kw_with helpers and not by
    // plain locals. The zip is written only when all three files were found.
    return kw_with_new<Files>(ctx, [=](Files *files) {
        const int code = collect(ctx, doc, signature, files);
        if (!code)
            *zip = ofd_take_content(ctx, kw_new_zip(ctx, [=](ofd_zip_writer *writer) {
                for (const auto &file : *files)
                    kw_with(ctx, ofd_new_bytes(ctx, file.second), fz_drop_buffer, [&](fz_buffer *bytes) {
                        ofd_write_zip_entry(ctx, writer, file.first.c_str(), bytes);
                    });
            }));
        return code;
    });
}

int ofd_import_signature_zip(fz_context *ctx, ofd_document *doc, der_bytes zip)
{
    return kw_with_new<Files>(ctx, [=](Files *files) {
        kw_with(ctx, fz_open_memory(ctx, zip.data, zip.size), fz_drop_stream, [=](fz_stream *stream) {
            kw_with(ctx, ofd_open_zip_archive_with_stream(ctx, stream), fz_drop_archive,
                [=](fz_archive *archive) {
                    // Takes in every entry whatever its name. Sorting them out is left to add,
                    // which refuses a zip with one name more than the three.
                    for (const ofd_zip_entry *entry : kw_zip_entries(archive))
                        files->emplace_back(entry->name,
                            ofd_take_content(ctx, fz_read_archive_entry(ctx, archive, entry->name.c_str())));
                });
        });
        return add(ctx, doc, *files);
    });
}

// ---- signing ----

static std::string escaped(const std::string &text) // for JSON
{
    std::string result;
    for (const char c : text) {
        // A quote or backslash gets a backslash in front: a"b becomes a\"b.
        if (c == '"' || c == '\\')
            result += '\\';
        // Control characters may not stand in a JSON string and become spaces. Without the cast,
        // bytes of UTF-8 above 0x7F would be negative where char is signed, and would be blanked
        // as well.
        result += (unsigned char)c < 0x20 ? ' ' : c;
    }
    return result;
}

std::string ofd_signing_property(
    const std::string &doc_id, const std::string &document_name, const std::string &entry)
{
    // Keeps what follows the last slash of either kind. Without a slash the search gives npos, and
    // adding 1 wraps to 0, so the whole name stays.
    const std::string file = document_name.substr(document_name.find_last_of("/\\") + 1);
    // "Docld" is how providers know the key.
    return ses_property(R"({"Docld":")" + escaped(doc_id) + R"(","DocName":")" + escaped(file)
        + R"(","Entry":")" + escaped(entry) + "\"}");
}

namespace {

// A seal covers all of the document's folder but the list of signatures, so that others can sign after it,
// and what it shows or attaches from elsewhere. A plain signature and a closing seal cover the whole package.
std::vector<ofd_saved_part> coveredParts(fz_context *ctx, ofd_document *doc,
    std::vector<ofd_saved_part> parts, const std::string &list, bool whole)
{
    const auto isList = [&](const ofd_saved_part &part) { return part.path() == list; };
    // The whole package includes the list, which may not be there yet when this is the first
    // signature. It is added by name, and addReferences then digests its coming bytes.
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
        // With a folder /Doc_0/, a page below it stays. The root of another version in that
        // folder, or a part below /Doc_1/, stays only if the document shows it. The root in use is
        // tested by name, so it stays wherever it lies.
        if (path == root || (inside && !ofd_facts_of(ctx, doc, path).is_root))
            return false;
        shown = shown ? shown : &ofd_list_shown_parts(ctx, doc); // takes long, and few packages need it
        return !shown->count(ofd_part_name(doc, path));
    };
    parts.erase(std::remove_if(parts.begin(), parts.end(), isLeftOut), parts.end());
    return parts;
}

int addReferences(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const ofd_sign_request &request,
    const NewSignature &made, const std::string &method, ofd_xml *info)
{
    ofd_xml *references = kw_xml_append_child(
        ctx, info, "References", kw_xml_new_attribute(ctx, "CheckMethod", method.c_str()));
    std::vector<ofd_saved_part> parts = ofd_list_parts(ctx, doc);
    ofd_digest_ahead(ctx, doc, method, parts); // nearly all are covered
    // A provider without a table or parameters counts as one whose seals do not close the
    // document.
    const oes_params *params = provider->table ? provider->table->params : nullptr;
    parts = coveredParts(
        ctx, doc, std::move(parts), made.list, request.plain || (params && params->closed_seal));
    // Parts that come with the signature are not listed in the package yet. The list and OFD.xml
    // are left out here, because coveredParts has already decided on them.
    for (const auto &part : made.coming)
        if (part.first != made.list && part.first != ofdPath)
            parts.push_back({ part.first, nullptr });
    for (const ofd_saved_part &part : parts) {
        const std::string path = part.path();
        const auto found = made.coming.find(path);
        std::string digest;
        // A part that is about to change is digested from its coming bytes, since these are what
        // the package will hold after commit. The rest is digested as it is now.
        if (const int code = found != made.coming.end()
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

// Builds the description, has it signed and commits it. The made must come from a prepare that
// returned 0. Until commit, nothing here puts a part into the package.
int sign(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const ofd_sign_request &request,
    const NewSignature &made)
{
    std::string digestMethod, signMethod, time, digest, value, id;
    int code = provider->sign_method(&signMethod);
    code = code ? code : provider->digest_method(&digestMethod);
    if (code)
        return code;
    // If the provider has no time to give, the clock of this machine serves. The same text goes
    // into the description and to the provider, so the two agree.
    if (provider->sign_time(&time) != 0)
        time = der_time_text(::time(nullptr));
    ofd_xml *const root = ofd_new_root(ctx, "Signature"),
                   *const info = kw_xml_append_child(ctx, root, "SignedInfo", nullptr);
    ofd_provider_info maker;
    if (provider->info(&maker) == 0)
        kw_xml_append_child(ctx, info, "Provider",
            kw_xml_new_attribute_list(ctx, 3, "ProviderName", maker.name.c_str(), "Company",
                maker.company.c_str(), "Version", maker.version.c_str()));
    ofd_set_child_text(ctx, info, "SignatureMethod", signMethod.c_str());
    ofd_set_child_text(ctx, info, "SignatureDateTime", time.c_str());
    // An error here does not return at once: the tree is finished all the same, because bytesOf
    // below frees it. The chain after that keeps the first error and calls the provider no more.
    code = addReferences(ctx, doc, provider, request, made, digestMethod, info);
    if (!request.annot)
        addStamps(ctx, request, made.id, info);
    // A name relative to the signature's folder, where ofd_sign has placed the seal among the
    // coming parts.
    if (!request.plain)
        ofd_set_child_text(ctx, kw_xml_append_child(ctx, info, "Seal", nullptr), "BaseLoc", "Seal.esl");
    ofd_set_child_text(ctx, root, "SignedValue", "SignedValue.dat");

    const std::string xml = bytesOf(ctx, root);
    ofd_get_doc_info(ctx, doc, "DocID", &id);
    const std::string property = ofd_signing_property(
        id, request.document_name, made.folder + "Signature.xml");
    // The digest is of exactly the bytes that commit stores. Writing the tree out anew after this
    // point could give other bytes, and the signature would no longer fit.
    code = code       ? code
        : xml.empty() ? int(OFD_ERROR_RESOURCE)
                      : ofd_digest_bytes(provider, digestMethod, der_from(xml), &digest);
    code = code         ? code
        : request.plain ? provider->raw_sign(request.seal_id, property, digest, &value)
                        : provider->sign(request.seal_id, property, digest, signMethod, time, &value);
    if (code)
        return code;
    // Checks the provider's answer before anything is stored. A plain value fails when it carries
    // a digest other than ours, and passes when no digest is found in it. A sealed one is judged
    // together with its seal by ofd_is_value_wrong.
    const der_bytes signedDigest = ses_find_digest(der_from(value));
    ofd_signature_files files;
    files.seal = request.seal;
    files.signed_value = value;
    if (request.plain ? signedDigest && !(signedDigest == der_from(digest))
                      : ofd_is_value_wrong(files, digest)) {
        provider->message = "签章组件返回的签名值无效";
        return SIGN_PROVIDER_FAILED;
    }
    return commit(ctx, doc, made, xml, value);
}

// The annotation that shows the signature names it, as long as there is one.
int signWithAnnot(fz_context *ctx, ofd_document *doc, ofd_provider *provider, const ofd_sign_request &request,
    const NewSignature &made)
{
    const char name[] = "SignRef", *const named = ofd_annot_get_parameter(request.annot, name);
    // Name and entry state are kept to be put back if signing fails. The new name has to be set
    // before sign runs, because the annotations may be among the parts that it digests.
    const std::string before = ofd_text(named);
    ofd_entry *const part = ofd_annot_read_entry(ctx, request.annot);
    const int state = ofd_entry_state(part);
    ofd_annot_set_parameter(ctx, request.annot, name, std::to_string(made.id).c_str());
    ofd_set_entry_state(part, ENTRY_CHANGED);
    const int code = sign(ctx, doc, provider, request, made);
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
    // Checked in this order, before the document is looked at. A plain signature needs neither
    // seal nor place; a sealed one needs its seal, and an annotation or at least one stamp.
    const char *const refusal = request.plain ? nullptr
        : request.seal.empty() ? "签章组件不提供印章数据，无法在 OFD 文档上盖章"
        : !request.annot && request.stamps.empty() ? "没有找到可签章页"
                                                   : nullptr;
    if (refusal) {
        provider->message = refusal;
        return OFD_ERROR_GENERIC;
    }
    NewSignature made = { request.plain };
    int code = prepare(ctx, doc, &made);
    // Here the annotation's part changes as well, which prepare does not know of, so an earlier
    // signature that covers it closes the document too.
    if (!code && request.annot && ofd_is_sealed(ctx, doc, { request.annot->page->annotation_path }))
        code = DOCUMENT_CLOSED; // it changes, too
    if (code) {
        provider->message = ofd_text(ofd_signing_refusal(code));
        return code;
    }
    if (!request.plain)
        made.coming[made.folder + "Seal.esl"] = request.seal;
    // Lists that are named, and not there: whoever wrote them later would add to what is signed.
    const char *const roots[] = { "CustomTags", "Attachments", "PageAnnot" };
    const std::string annotations = ofd_get_annotations_path(ctx, doc);
    // A missing part gets an empty root of the fitting kind. It joins the coming parts, and so is
    // covered by the signature and stored with it.
    for (const auto &[path, role] : ofd_list_shown_parts(ctx, doc))
        if (role < PART_CONTENT && (role == PART_ANNOTATION || ofd_is_xml_name(path.c_str()))
            && !ofd_has_part(ctx, doc, path))
            made.coming[path] = bytesOf(
                ctx, ofd_new_root(ctx, path == annotations ? "Annotations" : roots[role]));
    // These steps settle the package and have to come before the digests are made, and after the
    // refusals, so that a refused signing does not reach them.
    ofd_history_drop(ctx, doc);        // what is signed stays
    ofd_delete_unused_parts(ctx, doc); // saving would change what is signed
    ofd_cut_for_good(ctx, doc);
    ofd_part_versions(ctx, doc);
    return (request.annot ? signWithAnnot : sign)(ctx, doc, provider, request, made);
}
