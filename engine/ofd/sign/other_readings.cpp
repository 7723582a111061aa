#include "engine/ofd/sign/other_readings.h"

#include "engine/fitz/picture_profile.h"
#include "engine/fitz/two_shapes.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/sign/known_parts.h"
#include "engine/ofd/sign/parts.h"
#include "engine/ofd/sign/signatures.h"

#include <algorithm>
#include <map>

namespace {

// ---- IDs, which GB/T 33190 (7.3, ST_ID) gives once in a document: nobody says which of two things counts
// ----

using known_ids = std::map<std::string, std::string>; // what each names

bool isTwin(known_ids *known, const std::string &id, const std::string &content)
{
    const auto [found, isNew] = known->emplace(id, content);
    return !isNew && found->second != content;
}

bool hasTwinResources(fz_context *ctx, ofd_document *doc, const std::string &file, known_ids *known)
{
    ofd_entry *entry = ofd_read_entry(ctx, doc, file.c_str());
    ofd_xml *root = entry ? entry->xml : nullptr;
    const std::string folder = ofd_resource_base(file, root);
    bool any = false;
    for (ofd_xml *list = fz_xml_down(root); list && !any; list = fz_xml_next(list))
        for (ofd_xml *item = fz_xml_down(list); item && !any; item = fz_xml_next(item)) {
            const char *id = fz_xml_att(item, "ID");
            any = id
                && isTwin(known, fz_xml_tag(list) + std::string(" ") + id,
                    folder + ofd_take_content(ctx, kw_xml_element_to_buffer(ctx, item)));
        }
    ofd_drop_entry(ctx, entry);
    return any;
}

bool hasTwinTemplates(const ofd_document *doc)
{
    known_ids known;
    return std::any_of(doc->templates.begin(), doc->templates.end(), [&](const ofd_template_page &page) {
        return isTwin(&known, std::to_string(page.id), page.base_loc);
    });
}

bool hasTwinAnnotations(fz_context *ctx, ofd_document *doc)
{
    known_ids known;
    const std::string path = ofd_get_annotations_path(ctx, doc);
    ofd_entry *entry = path.empty() ? nullptr : ofd_read_entry(ctx, doc, path.c_str());
    bool any = false;
    for (ofd_xml *page = fz_xml_find_down(entry ? entry->xml : nullptr, "Page"); page && !any;
         page = fz_xml_find_next(page, "Page")) {
        const char *id = fz_xml_att(page, "PageID");
        any = id && isTwin(&known, id, ofd_listed_page_file(ctx, doc, path, page));
    }
    ofd_drop_entry(ctx, entry);
    return any;
}

// A page may have resources of its own, beside those of the document.
bool hasTwinOnPage(fz_context *ctx, ofd_document *doc, const std::string &page, const known_ids &shared)
{
    known_ids own;
    for (const std::string &file : ofd_page_resources(ctx, doc, page))
        if (hasTwinResources(ctx, doc, ofd_part_path(ctx, doc, ofd_path_folder(page), file.c_str()), &own))
            return true;
    return std::any_of(own.begin(), own.end(), [&](const auto &id) {
        const auto found = shared.find(id.first);
        return found != shared.end() && found->second != id.second;
    });
}

bool hasTwins(fz_context *ctx, ofd_document *doc)
{
    known_ids known;
    for (const std::string &file : doc->active->resource_files())
        if (hasTwinResources(ctx, doc, file, &known))
            return true;
    return hasTwinTemplates(doc) || hasTwinAnnotations(ctx, doc)
        || std::any_of(doc->pages.begin(), doc->pages.end(),
            [&](const fixpage *page) { return hasTwinOnPage(ctx, doc, page->path, known); });
}

// ---- parts that others read in another way ----

// Whether one of the files that the resources name under that element is odd.
template <class Odd>
bool hasOddFile(fz_context *ctx, ofd_document *doc, const std::string &resources, const char *list,
    const char *file, const Odd &isOdd)
{
    ofd_entry *entry = ofd_read_entry(ctx, doc, resources.c_str());
    ofd_xml *root = entry ? entry->xml : nullptr;
    const std::string folder = ofd_resource_base(resources, root);
    bool any = false;
    for (ofd_xml *each = fz_xml_find_down(root, list); each && !any; each = fz_xml_find_next(each, list))
        for (ofd_xml *item = fz_xml_down(each); item && !any; item = fz_xml_next(item)) {
            const char *name = kw_xml_get_text(fz_xml_find_down(item, file));
            any = name && isOdd(ofd_resource_part(ctx, doc, folder, name));
        }
    ofd_drop_entry(ctx, entry);
    return any;
}

// The same text says something else to programs that look into another table of its font.
bool isOddFont(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    fz_buffer *bytes = ofd_read_entry_buffer(ctx, doc, path.c_str());
    const bool odd = bytes && kw_has_two_shapes(ctx, bytes);
    fz_drop_buffer(ctx, bytes);
    return odd;
}

// A picture does so to those that pass over its colour profile. Few have one, and their head tells.
bool isOddPicture(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    const ofd_zip_entry *stored = ofd_find_saved_part(doc, path).unchanged;
    fz_buffer *head = nullptr;
    fz_try(ctx) head = stored ? ofd_read_zip_entry_head(ctx, doc->archive, stored) : nullptr;
    fz_catch(ctx) fz_warn(ctx, "a picture cannot be looked at: %s", fz_caught_message(ctx));
    const bool may = !head || kw_may_bring_profile(ctx, head);
    fz_drop_buffer(ctx, head);
    fz_buffer *bytes = may ? ofd_read_entry_buffer(ctx, doc, path.c_str()) : nullptr;
    const bool odd = bytes && kw_profile_hides_words(ctx, bytes);
    fz_drop_buffer(ctx, bytes);
    return odd;
}

bool hasTwoFaces(fz_context *ctx, ofd_document *doc, const std::string &resources)
{
    return hasOddFile(ctx, doc, resources, "Fonts", "FontFile",
               [&](const std::string &path) { return isOddFont(ctx, doc, path); })
        || hasOddFile(ctx, doc, resources, "MultiMedias", "MediaFile",
            [&](const std::string &path) { return isOddPicture(ctx, doc, path); });
}

// A template, a list of resources or annotations that cannot be read: other programs forgive more, and show
// something of them.
bool isUnread(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    ofd_entry *entry = ofd_read_entry(ctx, doc, path.c_str());
    const bool unread = !(entry && entry->xml) && ofd_has_archive_entry(ctx, doc, path.c_str());
    ofd_drop_entry(ctx, entry);
    return unread;
}

bool hasOddTrees(fz_context *ctx, ofd_document *doc)
{
    ofd_list_shown_parts(ctx, doc);
    const std::vector<std::string> &trees = ofd_kept_shown_list(ctx, doc)->trees;
    return std::any_of(trees.begin(), trees.end(),
        [&](const std::string &path) { return isUnread(ctx, doc, path) || hasTwoFaces(ctx, doc, path); });
}

// What is attached is another program's, and so are the words of tags. Where nothing is drawn, elements of
// other editions of the standard do no harm.
bool isByTheLetter(fz_context *ctx, ofd_document *doc, const std::string &part, ofd_part_role role)
{
    const int known = XML_IMPROPER | XML_FOREIGN | XML_MISPLACED | XML_MISWRITTEN;
    const int faults = role == PART_ATTACHMENT                ? 0
        : role == PART_TAGS                                   ? int(XML_IMPROPER)
        : part == "/OFD.xml" || part == doc->active->doc_root ? known
                                                              : known | XML_UNKNOWN;
    return !faults || !(ofd_part_by_the_letter(ctx, doc, part) & faults);
}

// OFD.xml says which document is shown, together with the file of its current version. Both are open.
bool mayShowOther(fz_context *ctx, ofd_document *doc)
{
    const pagewell *body = doc->active;
    const auto &versions = body->versions;
    const auto isCurrent = [](const ofd_version &version) { return version.current; };
    const std::string file = body->current_version < 0
        ? ""
        : ofd_part_path(ctx, doc, "/", versions[size_t(body->current_version)].base_loc.c_str());
    return !isByTheLetter(ctx, doc, "/OFD.xml", PART_CONTENT)
        || std::count_if(versions.begin(), versions.end(), isCurrent) > 1
        || (ofd_has_part(ctx, doc, file) && !isByTheLetter(ctx, doc, file, PART_CONTENT));
}

bool areReadOtherwise(fz_context *ctx, ofd_document *doc)
{
    const ofd_shown_parts &shown = ofd_list_shown_parts(ctx, doc);
    return mayShowOther(ctx, doc)
        || std::any_of(shown.begin(), shown.end(),
            [&](const auto &part) { return !isByTheLetter(ctx, doc, part.first, part.second); })
        || hasOddTrees(ctx, doc) || hasTwins(ctx, doc);
}

} // namespace

bool ofd_has_other_parts(fz_context *ctx, ofd_document *doc)
{
    return ofd_ask_once(ctx, doc, "otherwise", areReadOtherwise);
}

bool ofd_has_other_reading(fz_context *ctx, ofd_document *doc)
{
    const ofd_zip_walk &walk = ofd_walk_archive(ctx, doc);
    if (ofd_archive_is_rebuilt(doc->archive) || !walk.proper || doc->has_two_places
        || ofd_has_other_parts(ctx, doc))
        return true;
    // Whoever signs later may have changed what tells of signatures, and left the old bytes in the file.
    const ofd_shown_parts &shown = ofd_list_shown_parts(ctx, doc);
    return std::any_of(walk.older.begin(), walk.older.end(),
        [&](const std::string &name) { return shown.count("/" + name); });
}

const char *ofd_sealing_doubt(fz_context *ctx, ofd_document *doc)
{
    if (doc->pages.empty() || doc->progressive)
        return nullptr;
    ofd_digest_ahead(ctx, doc, "SM3", ofd_list_parts(ctx, doc)); // who seals asks for that next
    return ofd_has_other_parts(ctx, doc) || ofd_archive_is_undecided(doc->archive)
        ? "文件有两种读法，其他程序显示的内容可能与屏幕上的不同"
        : nullptr;
}
