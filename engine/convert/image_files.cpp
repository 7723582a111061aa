/*
 * Takes the pictures out of chosen pages and hands them on as a linked list, as files or as a zip.
 * kw_list_images first looks through the document for pictures that masks touch, then goes through
 * the wanted pages and adds an entry for each picture found. The list belongs to the caller, who
 * releases it with kw_drop_images.
 */
#include "engine/convert/image_files.h"

#include "engine/fitz/page_images.h"
#include "engine/fitz/progress.h"
#include "engine/fitz/replace_file.h"
#include "engine/fitz/zip_writer.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/whole_page.h"

#include <cstring>
#include <ctime>

namespace {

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
        // Linked in before it is filled: if a later step raises, the zeroed entry is in the list
        // already and is freed with it.
        kwpw_image_entry *entry = *last = fz_malloc_struct(ctx, kwpw_image_entry);
        const char *suffix = nullptr;
        entry->content = kw_image_to_file(ctx, images[i], &suffix);
        // `i` counts through all pages, so names differ even within one millisecond: the third
        // picture found, on page 5, ends in "_3_5".
        entry->path = fz_asprintf(ctx, "%s/%ld_%d_%d.%s", folder, milliseconds(), int(i) + 1, page, suffix);
        last = &entry->next;
    }
    return last;
}

void zipImages(fz_context *ctx, fz_output *out, void *list)
{
    ofd_zip_writer *zip = ofd_new_zip_writer(ctx, out);
    fz_try(ctx)
    {
        for (auto entry = static_cast<const kwpw_image_entry *>(list); entry; entry = entry->next) {
            if (entry->content)
                ofd_write_zip_entry(ctx, zip, kw_image_name(entry), entry->content);
        }
        ofd_close_zip_writer(ctx, zip, "");
    }
    fz_always(ctx) ofd_drop_zip_writer(ctx, zip);
    fz_catch(ctx) fz_rethrow(ctx);
}

// A seal is no picture to be taken along.
void listImages(fz_context *ctx, fz_page *page, kw_page_images *images)
{
    // The calls are nested because the recorded page and its masks must both last until the
    // pictures are listed.
    kw_with(ctx, kw_record_whole_page(ctx, page, false), fz_drop_display_list, [=](fz_display_list *shown) {
        kw_with(
            ctx, kw_new_masks(ctx, page), [](fz_context *, std::vector<fz_rect> *masks) { delete masks; },
            [=](const std::vector<fz_rect> *masks) { kw_list_page_images(ctx, shown, *masks, images); });
    });
}

// Those that masks touch, on whatever page.
void listCovered(fz_context *ctx, const kw_source &source, kw_page_images *images)
{
    // Without masks the count is 0 and no page is loaded.
    const int count = kw_any_masked(ctx, source.doc) ? fz_count_pages(ctx, source.doc) : 0;
    for (int number = 1; number <= count; ++number)
        if (kw_may_be_masked(ctx, source.doc, number))
            kw_with(ctx, source.load_page(ctx, source.doc, number), fz_drop_page, [=](fz_page *page) {
                if (kw_is_masked(ctx, page))
                    listImages(ctx, page, images);
            });
    // Only `shown` is emptied; whatever else `images` has gathered is there when the wanted pages
    // are listed.
    for (fz_image *image : images->shown)
        fz_drop_image(ctx, image);
    images->shown.clear();
}

} // namespace

bool kw_list_images(fz_context *ctx, const kw_source &source, const std::vector<int> &pages,
    const char *folder, kwpw_image_entry **list)
{
    kwpw_image_entry **last = list;
    kw_page_images images;
    bool anyPage = false, readable = true;
    int done = 0;
    fz_var(last);
    fz_var(anyPage);
    fz_var(readable);
    *list = nullptr;
    fz_try(ctx) listCovered(ctx, source, &images);
    fz_catch(ctx) readable = false;
    for (int number : pages) {
        // A stop by the user or a page that cannot be read gives up the whole list. If only
        // storing the pictures fails, `readable` is true again by then, and the page brings no
        // more than a warning.
        if (!readable || !kw_may_go_on(done++, int(pages.size()))) {
            anyPage = false;
            break;
        }
        const size_t known = images.shown.size();
        fz_try(ctx)
        {
            readable = false; // until it was read
            kw_with(ctx, source.load_page(ctx, source.doc, number), fz_drop_page,
                [&](fz_page *page) { listImages(ctx, page, &images); });
            readable = true;
            last = addImages(ctx, images.shown, known, folder, number, last);
            anyPage = true;
        }
        fz_catch(ctx) fz_warn(ctx, "pictures of page %d are left out: %s", number, fz_caught_message(ctx));
        // When addImages raises, it does not return its new end, so the end is searched for here.
        while (*last) // an entry that could not be finished stays, without content
            last = &(*last)->next;
    }
    kw_drop_page_images(ctx, &images);
    // An empty `pages` leaves anyPage false and so answers false with a null list, too.
    if (anyPage && readable)
        return true;
    kw_drop_images(ctx, *list); // a part of them must not pass for all
    *list = nullptr;
    return false;
}

void kw_drop_images(fz_context *ctx, kwpw_image_entry *list)
{
    while (list) {
        // Read before the entry is freed.
        kwpw_image_entry *next = list->next;
        fz_free(ctx, list->path);
        fz_drop_buffer(ctx, list->content);
        fz_free(ctx, list);
        list = next;
    }
}

// Points into the entry's path and lasts no longer than it; null when there is no path.
const char *kw_image_name(const kwpw_image_entry *entry)
{
    const char *slash = entry->path ? strrchr(entry->path, '/') : nullptr;
    return slash ? slash + 1 : entry->path;
}

void kw_write_images(fz_context *ctx, const kwpw_image_entry *list)
{
    // Entries left without content are passed over, as they are in the zip.
    for (const kwpw_image_entry *entry = list; entry; entry = entry->next)
        if (entry->content)
            kw_replace_file_with(ctx, entry->path, entry->content);
}

fz_buffer *kw_zip_images(fz_context *ctx, kwpw_image_entry *list)
{
    return kw_written_bytes(ctx, zipImages, list);
}
