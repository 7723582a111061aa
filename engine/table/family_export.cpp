// What can be taken out of a document: its pictures and media, page IDs and rotations, and a copy in reading
// order.
#include "engine/convert/image_files.h"
#include "engine/convert/package_copy.h"
#include "engine/fitz/xml.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"
#include "engine/table/on_file.h"
#include "engine/table/page_list.h"
#include "engine/table/whole.h"

#include <algorithm>
#include <cstring>
#include <unistd.h>

// Holds the media that a package's resource files name, with a cursor for callers that cannot see
// the vector. kwpw_document_get_resource_list fills it and returns null instead of an empty one,
// kwpw_resource_list_get reads the medium under the cursor, and kwpw_resource_list_next moves on.
// The picture exports work differently: listImages makes a chain of entries, which
// kwpw_export_images leaves to the caller to drop, while the folder and zip exports drop it
// themselves.
struct kwpw_resource_list {
    struct medium {
        int id, kind; // 1 image, 2 audio, 3 other
        std::string path;
    };
    std::vector<medium> media;
    size_t current;
};

namespace {

// A negative page count is raised to 0, so the page text is parsed against an empty document, not
// against an error code.
std::vector<int> choose(kwpw_document *doc, const char *pages)
{
    return kwpw_parse_pages(pages, std::max(0, kwpw_count_pages(doc)));
}

bool listImages(kwpw_document *doc, const char *pages, const char *folder, kwpw_image_entry **list)
{
    return kw_list_images(doc->ctx, kwpw_source(doc), choose(doc, pages), folder, list);
}

void addMedia(fz_context *ctx, ofd_document *ofd, const std::string &file, kwpw_resource_list *list)
{
    ofd_entry *entry = ofd_read_entry(ctx, ofd, file.c_str());
    // A resource file without an entry adds nothing, and addAllMedia goes on with the next one.
    if (!entry)
        return;
    const std::string base = ofd_resource_base(file, entry->xml);
    ofd_xml *media = fz_xml_down(fz_xml_find_down(entry->xml, "MultiMedias"));
    for (; media; media = fz_xml_next(media)) {
        const char *id = fz_xml_att(media, "ID"), *type = fz_xml_att(media, "Type");
        const char *name = kw_xml_get_text(fz_xml_find_down(media, "MediaFile"));
        // All three are needed: strcmp, atoi and the path would otherwise get a null pointer. An
        // incomplete element is skipped alone; its neighbours still count.
        if (!id || !type || !name)
            continue;
        // The comparison is exact, so "Video" gives 3, and so does "image" in small letters.
        const int kind = !strcmp(type, "Image") ? 1 : !strcmp(type, "Audio") ? 2 : 3;
        list->media.push_back({ atoi(id), kind, ofd_resource_part(ctx, ofd, base, name) });
    }
    ofd_drop_entry(ctx, entry);
}

// Public resources come before those of the document, which is the order that callers see. A file
// named in both lists adds its media twice.
void addAllMedia(fz_context *ctx, ofd_document *ofd, kwpw_resource_list *list)
{
    for (const auto *files : { &ofd->active->public_res, &ofd->active->document_res })
        for (const std::string &file : *files)
            addMedia(ctx, ofd, file, list);
}

} // namespace

// Leaves the list to the caller, who ends it with kwpw_docment_free_bufferlist.
kwpw_result kwpw_export_images(kwpw_document *doc, const char *pages, kwpw_image_entry **list)
{
    if (list)
        *list = nullptr;
    if (!doc || !doc->doc || !list)
        return KWPW_BAD_ARGUMENT;
    return listImages(doc, pages, "/tmp", list) ? KWPW_OK : KWPW_FAILED;
}

// Moves the bytes out of one entry and returns the next entry, so a caller loops until null. An
// entry gives its bytes once: a second call finds no content and leaves length 0 and data null.
kwpw_image_entry *kwpw_document_buffer_extract(
    kwpw_document *doc, kwpw_image_entry *entry, int *length, char **data, char **format, int *format_length)
{
    if (length)
        *length = 0;
    if (format_length)
        *format_length = 0;
    if (data)
        *data = nullptr;
    if (format)
        *format = nullptr;
    if (!doc || !entry || !length || !data)
        return nullptr;
    kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        if (!entry->content)
            return;
        fz_buffer *content = entry->content;
        // The entry forgets the buffer before it is handed over, so neither a second call nor the
        // later drop of the list can reach it again.
        entry->content = nullptr;
        *length = kwpw_hand_out(ctx, content, data);
        // The format is what follows the first dot: "a.png" gives "png" with length 3, "a.b.png"
        // gives "b.png". It is a strdup copy for the caller to free; a name without a dot leaves
        // it null.
        const char *point = strchr(kw_image_name(entry), '.');
        if (format && point) {
            *format = strdup(point + 1);
            if (format_length)
                *format_length = int(strlen(point + 1));
        }
    });
    return entry->next;
}

// Entries returned by kwpw_document_buffer_extract belong to the same list and must not be used
// after this.
kwpw_result kwpw_docment_free_bufferlist(kwpw_document *doc, kwpw_image_entry *list)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    kw_drop_images(doc->ctx, list);
    return KWPW_OK;
}

kwpw_result kwpw_document_write_images(kwpw_document *doc, const char *folder, const char *pages)
{
    if (!doc || !doc->doc || !folder)
        return KWPW_BAD_ARGUMENT;
    // This also refuses a folder that does not exist; none is created.
    if (access(folder, R_OK | W_OK) != 0)
        return KWPW_FAILED;
    kwpw_image_entry *list = nullptr;
    kwpw_result result = KWPW_FAILED;
    if (listImages(doc, pages, folder, &list))
        result = kwpw_guard(doc, __func__, [&](fz_context *ctx) { kw_write_images(ctx, list); });
    kw_drop_images(doc->ctx, list);
    // After a successful write the answer is what kwpw_tell_damage says of the same pages. An
    // earlier failure keeps its own code.
    return result == KWPW_OK ? kwpw_tell_damage(doc, choose(doc, pages)) : result;
}

kwpw_result kwpw_export_page_images(const char *src, const char *folder, const char *, const char *pages)
{
    if (!src || !folder)
        return KWPW_BAD_ARGUMENT;
    return kwpw_with_file(
        src, [&](kwpw_document *doc) { return kwpw_document_write_images(doc, folder, pages); });
}

kwpw_result kwpw_export_images_zip(kwpw_document *doc, const char *pages, int *length, void **data)
{
    if (length)
        *length = 0;
    if (data)
        *data = nullptr;
    if (!doc || !doc->doc || !length || !data)
        return KWPW_FAILED;
    kwpw_image_entry *list = nullptr;
    if (!listImages(doc, pages, "/tmp", &list))
        return KWPW_FAILED;
    const kwpw_result result = kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        // Pages without pictures are no error: the result is KWPW_OK with length 0 and data null,
        // and no archive is made.
        if (!list)
            return;
        *length = kwpw_hand_out(ctx, kw_zip_images(ctx, list), data);
    });
    kw_drop_images(doc->ctx, list);
    return result == KWPW_OK ? KWPW_OK : KWPW_FAILED;
}

int kwpw_document_get_page_id(kwpw_document *doc, int page)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    return kwpw_ask(doc, __func__, KWPW_NOT_PROVIDED, ofd_page_id_from_number, page);
}

int kwpw_document_get_page_number(kwpw_document *doc, int id)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    return kwpw_ask(doc, __func__, KWPW_NOT_PROVIDED, ofd_page_number_from_id, id);
}

kwpw_result kwpw_document_set_page_rotation(kwpw_document *doc, int page, int degrees)
{
    if (!doc || !doc->doc || page < 1)
        return KWPW_BAD_ARGUMENT;
    // Out of range is cut, not wrapped: -90 becomes 0, and 450 becomes 360 and not 90.
    degrees = std::clamp(degrees, 0, 360);
    const kwpw_result result = kwpw_run(doc, __func__, &kwpw_kind::set_rotation, page, degrees);
    kwpw_forget_drawings(doc);
    // Negative codes pass as they are; a positive one that is not KWPW_OK becomes KWPW_FAILED.
    return result == KWPW_OK || result < 0 ? result : KWPW_FAILED;
}

kwpw_result kwpw_document_get_page_rotation(kwpw_document *doc, int page, int *degrees)
{
    if (!doc || !doc->doc || page < 1 || !degrees)
        return KWPW_BAD_ARGUMENT;
    *degrees = 0;
    return kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        // A kind of document that has no get_rotation reports 0 degrees and success.
        if (kwpw_has(doc, &kwpw_kind::get_rotation))
            *degrees = doc->kind->get_rotation(ctx, doc, page);
    });
}

kwpw_resource_list *kwpw_document_get_resource_list(kwpw_document *doc)
{
    auto list = new kwpw_resource_list{};
    // The result is not looked at: media gathered before a failure are still handed out.
    kwpw_run(doc, __func__, [list](fz_context *ctx, ofd_document *ofd) {
        if (ofd->active)
            addAllMedia(ctx, ofd, list);
    });
    if (!list->media.empty())
        return list;
    delete list;
    return nullptr;
}

void kwpw_document_release_resource_list(kwpw_document *, kwpw_resource_list *list) { delete list; }

// A fresh list already stands on its first medium, so callers read first and then step. With three
// media this returns the list twice and then null; null does not free the list.
kwpw_resource_list *kwpw_resource_list_next(kwpw_resource_list *list)
{
    return list && ++list->current < list->media.size() ? list : nullptr;
}

void kwpw_resource_list_get(kwpw_resource_list *list, int *id, int *kind, const char **path)
{
    if (!list || list->current >= list->media.size())
        return;
    const kwpw_resource_list::medium &medium = list->media[list->current];
    if (id)
        *id = medium.id;
    if (kind)
        *kind = medium.kind;
    // The path points into the list and ends with it. Beyond the last medium no output is touched.
    if (path)
        *path = medium.path.c_str();
}

kwpw_result kwpw_file_export_tags(const char *file, const char *, int mode, char **xml, int *length)
{
    if (!file || (mode != 0 && mode != 1))
        return KWPW_BAD_ARGUMENT;
    return kwpw_with_file(file, [&](kwpw_document *doc) {
        return mode ? kwpw_export_custom_data(doc, xml, length) : kwpw_customtag_export_xml(doc, xml, length);
    });
}

kwpw_result kwpw_document_export_sorted_ofd(const char *src, const char *dst)
{
    if (!src || !dst)
        return KWPW_BAD_ARGUMENT;
    // Taken here because __func__ inside the lambda would name the lambda's own operator.
    const char *const operation = __func__;
    return kwpw_with_file(src, [&](kwpw_document *doc) {
        const kwpw_result result = kwpw_run(doc, operation, ofd_copy_sorted, dst);
        // Where the document supports the sorted copy, any error becomes KWPW_FAILED; where it
        // does not, the code of kwpw_run is kept, so callers can tell the two apart.
        return result == KWPW_OK || !kwpw_has(doc, ofd_copy_sorted) ? result : KWPW_FAILED;
    });
}
