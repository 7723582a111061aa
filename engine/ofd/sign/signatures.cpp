/*
 * Turns a document's signature list into ofd_signature objects and answers what is asked of them.
 * ofd_parse_signatures_xml finds each Signature.xml through ofd_listed_signature and reads stamps
 * from it; a sealed signature left without them may get one from ofd_stamp_by_annot. Stamps point
 * back to their owner and lie in its vector, so a pointer to one lasts only until that vector
 * grows or the signature is dropped. ofd_read_signature_files gathers seal, value and methods for
 * a check.
 */
#include "engine/ofd/sign/signatures.h"

#include "crypto/ses.h"
#include "engine/ofd/read/annots.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/sign/verify.h"
#include "engine/ofd/sign/parts.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <strings.h>
#include <unordered_set>

// ---- bytes ----

std::string ofd_read_part(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    return ofd_take_content(ctx, path.empty() ? nullptr : ofd_read_entry_buffer(ctx, doc, path.c_str()));
}

std::string ofd_take_content(fz_context *ctx, fz_buffer *buffer)
{
    unsigned char *data = nullptr;
    const size_t length = buffer ? fz_buffer_storage(ctx, buffer, &data) : 0;
    // Copied before the drop, as data points into the buffer's own storage.
    std::string bytes(reinterpret_cast<char *>(data), length);
    fz_drop_buffer(ctx, buffer);
    return bytes;
}

// ---- the list ----

ofd_box ofd_turned_box(const ofd_box &box, int turned)
{
    // The centre stays: { 10, 20, 40, 20 } turned by 90 becomes { 20, 10, 20, 40 }, both about 30,
    // 30. A half turn changes nothing, as 180 % 180 is 0.
    return turned % 180 ? ofd_box{ box.x + (box.w - box.h) / 2, box.y + (box.h - box.w) / 2, box.h, box.w }
                        : box;
}

// Appends, so a second call for the same signature would double its stamps.
void ofd_read_stamps(ofd_xml *signature_xml, ofd_signature *signature)
{
    ofd_xml *info = fz_xml_find_down(signature_xml, "SignedInfo");
    for (ofd_xml *node : kw_xml_children(info, "StampAnnot")) {
        // Whole quarters only, with full circles taken off: 450 gives 90, and so does 100.
        const int turned = ofd_int_attribute(node, "Rotate", 0) / 90 % 4 * 90;
        ofd_page_signature stamp = { signature, ofd_int_attribute(node, "PageRef", 0),
            ofd_turned_box(ofd_parse_box(fz_xml_att(node, "Boundary")), turned), {}, turned };
        stamp.clip.w = stamp.box.w;
        stamp.clip.h = stamp.box.h;
        if (const char *clip = fz_xml_att(node, "Clip"))
            stamp.clip = ofd_parse_box(clip);
        signature->stamps.push_back(stamp);
    }
}

// Nobody signs the list, so its word alone does not make a seal disappear from the pages.
static bool isPlain(fz_context *ctx, ofd_document *doc, const char *type, const std::string &path)
{
    // The list is believed only where the files agree: the type begins with "Sign" in any letter
    // case, and Signature.xml is not there or its value holds no seal. For other types no file is
    // opened.
    ofd_signature_files files;
    return type && strncasecmp(type, "Sign", 4) == 0
        && (ofd_read_signature_files(ctx, doc, path, &files) || !ses_find_seal(der_from(files.signed_value)));
}

// BaseLoc is taken from the list's folder first, then from the document's. If neither leads to a
// part, the first path comes back, so that a caller can still name what is missing.
std::string ofd_listed_signature(
    fz_context *ctx, ofd_document *doc, const pagewell *body, const ofd_entry *list, ofd_xml *node)
{
    const char *location = fz_xml_att(node, "BaseLoc");
    const std::string path = ofd_part_path(ctx, doc, ofd_path_folder(list->path), location);
    if (ofd_has_part(ctx, doc, path))
        return path;
    const std::string other = ofd_part_path(ctx, doc, body->folder, location); // as some programs mean it
    return ofd_has_part(ctx, doc, other) ? other : path;
}

std::string ofd_referenced_part(
    fz_context *ctx, ofd_document *doc, const std::string &signature_path, const char *file)
{
    const std::string rooted = ofd_part_path(ctx, doc, "/", file);
    // A name with "/" in front is settled, even if nothing is there. One with "../" goes by the
    // signature's folder; the rest try the root before that. What is found nowhere gets the path
    // from the root.
    const bool climbs = !strncmp(file, "../", 3);
    if (*file == '/' || (!climbs && ofd_has_part(ctx, doc, rooted)))
        return rooted;
    const std::string own = ofd_part_path(ctx, doc, ofd_path_folder(signature_path), file);
    return ofd_has_part(ctx, doc, own) ? own : rooted;
}

std::vector<std::string> ofd_list_signatures(fz_context *ctx, ofd_document *doc, const pagewell *body)
{
    const ofd_tree list(ctx, doc, body->signatures);
    std::vector<std::string> paths;
    for (ofd_xml *node : kw_xml_children(list.root, "Signature"))
        paths.push_back(ofd_listed_signature(ctx, doc, body, list.entry, node));
    return paths;
}

void ofd_parse_signatures_xml(fz_context *ctx, ofd_document *doc, const char *path)
{
    const ofd_tree list(ctx, doc, ofd_text(path));
    std::unordered_set<std::string> known;
    for (ofd_xml *node : kw_xml_children(list.root, "Signature")) {
        const std::string place = ofd_listed_signature(ctx, doc, doc->active, list.entry, node);
        // A Signature.xml that is listed twice would otherwise put its stamps on the pages twice.
        if (!fz_xml_att(node, "BaseLoc") || !known.insert(place).second)
            continue;
        const auto signature = new ofd_signature;
        signature->id = ofd_signature_number(fz_xml_att(node, "ID"));
        signature->path = place;
        signature->plain = isPlain(ctx, doc, fz_xml_att(node, "Type"), place);
        if (!signature->plain) // it vouches for no picture
            ofd_read_stamps(ofd_tree(ctx, doc, place).root, signature);
        doc->signatures.push_back(signature);
    }
}

void ofd_drop_signature(fz_context *ctx, ofd_signature *signature)
{
    fz_drop_image(ctx, signature->picture);
    delete signature;
}

void ofd_drop_signatures(fz_context *ctx, ofd_document *doc)
{
    for (ofd_signature *signature : doc->signatures)
        ofd_drop_signature(ctx, signature);
    doc->signatures.clear();
}

int ofd_signature_number(const char *id)
{
    // "s003" has 1 character before its digits, so strtoll starts at "003" and gives 3. A minus is
    // skipped like a letter. Too large a number ends at 1000000000, which an int can hold.
    const size_t letters = id ? strcspn(id, "0123456789") : 0;
    const long long number = id ? strtoll(id + letters, nullptr, 10) : 0;
    return int(std::clamp(number, 0ll, 1000000000ll));
}

// ---- stamps ----

bool ofd_is_named_by(const ofd_signature *signature, const ofd_annot *annot)
{
    // Compared as text: "3" names signature 3, "003" does not.
    const char *reference = ofd_annot_get_parameter(annot, "SignRef");
    return reference && std::to_string(signature->id) == reference;
}

void ofd_stamp_by_annot(fz_context *ctx, const ofd_annot *annot)
{
    const ofd_page *page = annot->page;
    for (ofd_signature *signature : page->doc->signatures) {
        // Only a sealed signature without stamps takes one. The first annotation that fits adds
        // it, so later ones find it there and pass by.
        if (signature->plain || !signature->stamps.empty() || !ofd_is_named_by(signature, annot)
            || !ofd_names_part(
                ctx, page->doc, signature, page->annotation_path)) // anybody could call it the seal
            continue;
        fz_rect rect = ofd_annot_get_boundary(annot, true);
        if (fz_is_empty_rect(rect))
            rect = ofd_annot_get_boundary(annot, false);
        const ofd_box box = ofd_rect_box(rect);
        signature->by_annot = true;
        signature->stamps.push_back({ signature, page->fix->id, box, { 0, 0, box.w, box.h } });
    }
}

int ofd_stamp_page(ofd_document *doc, const ofd_page_signature *stamp)
{
    return stamp ? ofd_page_number_from_id(doc, stamp->page_id) : -1;
}

ofd_box ofd_stamp_shown_box(const ofd_page_signature *stamp)
{
    const ofd_box &box = stamp->box, &clip = stamp->clip;
    // The clip counts from the corner of the box, so it is moved there first: a box { 100, 50, 40,
    // 40 } with the clip { 0, 0, 20, 40 } shows 100 to 120 across. What reaches beyond the box is
    // cut off.
    return ofd_rect_box(fz_intersect_rect(
        ofd_box_rect(box), ofd_box_rect({ box.x + clip.x, box.y + clip.y, clip.w, clip.h })));
}

const ofd_page_signature *ofd_next_stamp(const ofd_page_signature *stamp)
{
    return stamp && stamp != &stamp->owner->stamps.back() ? stamp + 1 : nullptr;
}

ofd_signature *ofd_find_signature_at(ofd_document *doc, int page, float x, float y)
{
    // Backwards, so that of two overlapping seals the one listed later is found. i-- > 0 compares
    // before it subtracts, so an empty list ends the loop at once.
    for (size_t i = doc->signatures.size(); i-- > 0;)
        for (const ofd_page_signature &stamp : doc->signatures[i]->stamps) {
            const ofd_box box = ofd_stamp_shown_box(&stamp);
            if (ofd_stamp_page(doc, &stamp) == page && x >= box.x && x <= box.x + box.w && y >= box.y
                && y <= box.y + box.h)
                return doc->signatures[i];
        }
    return nullptr;
}

bool ofd_is_last_signature(const ofd_document *doc, const ofd_signature *signature)
{
    // By number, not by place in the list: of two with the same highest number, both are the last.
    const auto newer = [signature](const ofd_signature *other) { return other->id > signature->id; };
    return std::none_of(doc->signatures.begin(), doc->signatures.end(), newer);
}

// ---- files ----

std::string ofd_check_method(ofd_xml *references)
{
    const char *method = fz_xml_att(references, "CheckMethod");
    return method ? method : "MD5";
}

int ofd_read_signature_files(
    fz_context *ctx, ofd_document *doc, const std::string &path, ofd_signature_files *files)
{
    const ofd_tree tree(ctx, doc, path);
    if (!tree.entry)
        return OFD_ERROR_NO_PART;
    const std::string folder = ofd_path_folder(path);
    ofd_xml *info = fz_xml_find_down(tree.root, "SignedInfo");
    const char *sealName = kw_xml_get_text(fz_xml_find_down(fz_xml_find_down(info, "Seal"), "BaseLoc"));
    files->date_time = ofd_text(kw_xml_get_text(fz_xml_find_down(info, "SignatureDateTime")));
    files->sign_method = ofd_text(kw_xml_get_text(fz_xml_find_down(info, "SignatureMethod")));
    files->check_method = ofd_check_method(fz_xml_find_down(info, "References"));
    const char *valueName = kw_xml_get_text(fz_xml_find_down(tree.root, "SignedValue"));
    // An empty path tells judgeValue that no value was named; a path without data, that its file
    // is missing.
    if (valueName)
        files->signed_value_path = ofd_part_path(ctx, doc, folder, valueName);
    if (sealName)
        files->seal_path = ofd_part_path(ctx, doc, folder, sealName);
    files->signed_value = ofd_read_part(ctx, doc, files->signed_value_path);
    files->seal = ofd_read_part(ctx, doc, files->seal_path);
    // Three places, in this order: the named file, Seal.esl beside Signature.xml, the seal within
    // the signed value. seal_path stays as named even if the bytes come from elsewhere.
    if (files->seal.empty()) // some programs leave the element away, or the file
        files->seal = ofd_read_part(ctx, doc, ofd_find_part(ctx, doc, folder + "Seal.esl"));
    if (files->seal.empty())
        files->seal = ses_find_seal(der_from(files->signed_value)).text();
    return 0;
}

const ofd_provider_info &ofd_sign_provider(fz_context *ctx, ofd_document *doc, ofd_signature *signature)
{
    ofd_provider_info &info = signature->provider;
    // A company already known makes the path empty, so Signature.xml is not read again. The result
    // refers into the signature and is gone with it.
    if (const ofd_tree tree(ctx, doc, info.company.empty() ? signature->path : ""); tree.root) {
        ofd_xml *node = fz_xml_find_down(fz_xml_find_down(tree.root, "SignedInfo"), "Provider");
        info = { ofd_text(fz_xml_att(node, "ProviderName")), ofd_text(fz_xml_att(node, "Company")),
            ofd_text(fz_xml_att(node, "Version")) };
    }
    return info;
}
