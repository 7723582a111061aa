// What can be taken out of a document: its pictures and media, page IDs and rotations, and a copy in reading
// order.
#include "engine/fitz/page_images.h"
#include "engine/fitz/progress.h"
#include "engine/fitz/replace_file.h"
#include "engine/fitz/xml.h"
#include "engine/fitz/zip_writer.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/write/save.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"
#include "engine/table/page_list.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <unistd.h>

struct kwpw_image_entry {
    char *path;
    fz_buffer *content;
    kwpw_image_entry *next;
};

struct kwpw_resource_list {
    struct medium {
        int id, kind; // 1 image, 2 audio, 3 other
        std::string path;
    };
    std::vector<medium> media;
    size_t current;
};

namespace {

void dropImages(fz_context *ctx, kwpw_image_entry *entry)
{
    while (entry) {
        kwpw_image_entry *next = entry->next;
        fz_free(ctx, entry->path);
        fz_drop_buffer(ctx, entry->content);
        fz_free(ctx, entry);
        entry = next;
    }
}

long milliseconds()
{
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return long(now.tv_sec) * 1000 + now.tv_nsec / 1000000;
}

// Adds the pictures behind `last` and answers the new end.
kwpw_image_entry **addImages(fz_context *ctx, const std::vector<fz_image *> &images, size_t first,
    const char *folder, int page, kwpw_image_entry **last)
{
    for (size_t i = first; i < images.size(); ++i) {
        kwpw_image_entry *entry = *last = fz_malloc_struct(ctx, kwpw_image_entry);
        const char *suffix = nullptr;
        entry->content = kw_image_to_file(ctx, images[i], &suffix);
        entry->path = fz_asprintf(ctx, "%s/%ld_%d_%d.%s", folder, milliseconds(), int(i) + 1, page, suffix);
        last = &entry->next;
    }
    return last;
}

// The pictures of the pages; null when no page can be read. A page or picture that is broken is left out.
kwpw_image_entry *listImages(kwpw_document *doc, const char *pages, const char *folder, bool *anyPage)
{
    kwpw_image_entry *list = nullptr, **last = &list;
    std::vector<fz_image *> images;
    *anyPage = false;
    const std::vector<int> numbers = kwpw_parse_pages(pages, std::max(0, kwpw_count_pages(doc)));
    int done = 0;
    for (int number : numbers) {
        if (!kw_may_go_on(done++, int(numbers.size()))) {
            *anyPage = false;
            break;
        }
        const size_t known = images.size();
        const kwpw_result result = kwpw_guard(doc, __func__, [&](fz_context *ctx) {
            fz_page *page = kwpw_load_fz_page(ctx, doc, number);
            fz_try(ctx) kw_list_page_images(ctx, page, &images);
            fz_always(ctx) fz_drop_page(ctx, page);
            fz_catch(ctx) fz_rethrow(ctx);
            last = addImages(ctx, images, known, folder, number, last);
        });
        *anyPage |= result == KWPW_OK;
        while (*last) // an entry that could not be finished stays, without content
            last = &(*last)->next;
    }
    for (fz_image *image : images)
        fz_drop_image(doc->ctx, image);
    return list;
}

const char *fileName(const kwpw_image_entry *entry)
{
    const char *slash = entry->path ? strrchr(entry->path, '/') : nullptr;
    return slash ? slash + 1 : entry->path;
}

void zipImages(fz_context *ctx, fz_output *out, void *list)
{
    ofd_zip_writer *zip = ofd_new_zip_writer(ctx, out);
    fz_try(ctx)
    {
        for (auto entry = static_cast<const kwpw_image_entry *>(list); entry; entry = entry->next) {
            if (entry->content)
                ofd_write_zip_entry(ctx, zip, fileName(entry), entry->content);
        }
        ofd_close_zip_writer(ctx, zip, "");
    }
    fz_always(ctx) ofd_drop_zip_writer(ctx, zip);
    fz_catch(ctx) fz_rethrow(ctx);
}

void addMedia(fz_context *ctx, ofd_document *ofd, const std::string &file, kwpw_resource_list *list)
{
    ofd_entry *entry = ofd_read_entry(ctx, ofd, file.c_str());
    if (!entry)
        return;
    const char *base = fz_xml_att(entry->xml, "BaseLoc");
    const std::string folder = ofd_resolve_path(ofd_path_folder(file), base ? base : "");
    ofd_xml *media = fz_xml_down(fz_xml_find_down(entry->xml, "MultiMedias"));
    for (; media; media = fz_xml_next(media)) {
        const char *id = fz_xml_att(media, "ID"), *type = fz_xml_att(media, "Type");
        const char *name = kw_xml_get_text(fz_xml_find_down(media, "MediaFile"));
        if (!id || !type || !name)
            continue;
        const int kind = !strcmp(type, "Image") ? 1 : !strcmp(type, "Audio") ? 2 : 3;
        list->media.push_back({ atoi(id), kind, ofd_resolve_path(folder + "/", name) });
    }
    ofd_drop_entry(ctx, entry);
}

void addAllMedia(fz_context *ctx, ofd_document *ofd, kwpw_resource_list *list)
{
    for (const auto *files : { &ofd->active->public_res, &ofd->active->document_res })
        for (const std::string &file : *files)
            addMedia(ctx, ofd, file, list);
}

} // namespace

kwpw_result kwpw_export_images(kwpw_document *doc, const char *pages, kwpw_image_entry **list)
{
    if (list)
        *list = nullptr;
    if (!doc || !doc->doc || !list)
        return KWPW_BAD_ARGUMENT;
    bool anyPage;
    *list = listImages(doc, pages, "/tmp", &anyPage);
    return anyPage ? KWPW_OK : KWPW_FAILED;
}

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
        entry->content = nullptr;
        *length = kwpw_hand_out(ctx, content, data);
        const char *point = strchr(fileName(entry), '.');
        if (format && point) {
            *format = strdup(point + 1);
            if (format_length)
                *format_length = int(strlen(point + 1));
        }
    });
    return entry->next;
}

kwpw_result kwpw_docment_free_bufferlist(kwpw_document *doc, kwpw_image_entry *list)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    dropImages(doc->ctx, list);
    return KWPW_OK;
}

kwpw_result kwpw_export_page_images(const char *src, const char *folder, const char *, const char *pages)
{
    if (!src || !folder)
        return KWPW_BAD_ARGUMENT;
    if (access(folder, R_OK | W_OK) != 0)
        return KWPW_FAILED;
    kwpw_document *doc = nullptr;
    if (const kwpw_result result = kwpw_open_document(src, &doc, 0))
        return result;
    bool anyPage;
    kwpw_image_entry *list = listImages(doc, pages, folder, &anyPage);
    kwpw_result result = anyPage ? KWPW_OK : KWPW_FAILED;
    for (kwpw_image_entry *entry = list; entry && result == KWPW_OK; entry = entry->next) {
        if (entry->content)
            result = kwpw_guard(doc, __func__,
                [&](fz_context *ctx) { kw_replace_file_with(ctx, entry->path, entry->content); });
    }
    dropImages(doc->ctx, list);
    kwpw_close_document(doc);
    return result;
}

kwpw_result kwpw_export_images_zip(kwpw_document *doc, const char *pages, int *length, void **data)
{
    if (length)
        *length = 0;
    if (data)
        *data = nullptr;
    if (!doc || !doc->doc || !length || !data)
        return KWPW_FAILED;
    bool anyPage;
    kwpw_image_entry *list = listImages(doc, pages, "/tmp", &anyPage);
    const kwpw_result result = kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        if (!list)
            return;
        *length = kwpw_hand_out(ctx, kw_written_bytes(ctx, zipImages, list), data);
    });
    dropImages(doc->ctx, list);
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
    degrees = std::clamp(degrees, 0, 360);
    const kwpw_result result = kwpw_run(doc, __func__, &kwpw_kind::set_rotation, page, degrees);
    kwpw_forget_drawings(doc);
    return result == KWPW_OK || result < 0 ? result : KWPW_FAILED;
}

kwpw_result kwpw_document_get_page_rotation(kwpw_document *doc, int page, int *degrees)
{
    if (!doc || !doc->doc || page < 1 || !degrees)
        return KWPW_BAD_ARGUMENT;
    *degrees = 0;
    return kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        if (kwpw_has(doc, &kwpw_kind::get_rotation))
            *degrees = doc->kind->get_rotation(ctx, doc, page);
    });
}

kwpw_resource_list *kwpw_document_get_resource_list(kwpw_document *doc)
{
    auto list = new kwpw_resource_list{};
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
    if (path)
        *path = medium.path.c_str();
}

kwpw_result kwpw_file_export_tags(const char *file, const char *, int mode, char **xml, int *length)
{
    if (!file || (mode != 0 && mode != 1))
        return KWPW_BAD_ARGUMENT;
    kwpw_document *doc = nullptr;
    if (const kwpw_result result = kwpw_open_document(file, &doc, 0))
        return result;
    const kwpw_result result = mode ? kwpw_export_custom_data(doc, xml, length)
                                    : kwpw_customtag_export_xml(doc, xml, length);
    kwpw_close_document(doc);
    return result;
}

kwpw_result kwpw_document_export_sorted_ofd(const char *src, const char *dst)
{
    if (!src || !dst)
        return KWPW_BAD_ARGUMENT;
    kwpw_document *doc = nullptr;
    if (const kwpw_result result = kwpw_open_document(src, &doc, 0))
        return result;
    kwpw_result result = kwpw_run(doc, __func__, ofd_begin_sorted);
    if (result == KWPW_OK) {
        for (int number = 1; number <= kwpw_count_pages(doc) && result == KWPW_OK; ++number) {
            // What drawing the page reads is what showing it needs.
            result = kwpw_guard(doc, __func__, [&](fz_context *ctx) {
                fz_page *page = kwpw_load_fz_page(ctx, doc, number);
                fz_try(ctx) fz_drop_display_list(ctx, fz_new_display_list_from_page(ctx, page));
                fz_always(ctx) fz_drop_page(ctx, page);
                fz_catch(ctx) fz_rethrow(ctx);
            });
            kwpw_run(doc, __func__, ofd_zip_sorted_entry);
        }
        if (result == KWPW_OK)
            result = kwpw_run(doc, __func__, kw_save_sorted, dst);
        kwpw_run(doc, __func__, ofd_end_sorted);
        result = result == KWPW_OK ? KWPW_OK : KWPW_FAILED;
    }
    kwpw_close_document(doc);
    return result;
}
