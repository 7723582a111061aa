// The pictures on a document's pages, as files.
#ifndef ENGINE_CONVERT_IMAGE_FILES_H
#define ENGINE_CONVERT_IMAGE_FILES_H

#include "engine/convert/source.h"

#include <vector>

struct kwpw_image_entry {
    char *path;
    fz_buffer *content; // null for one that cannot be read
    kwpw_image_entry *next;
};

// Names them as files in the folder. False, with an empty list, when a page cannot be read or the work was to
// stop. A picture that is broken is left out. Doesn't raise.
bool kw_list_images(fz_context *ctx, const kw_source &source, const std::vector<int> &pages,
    const char *folder, kwpw_image_entry **list);
void kw_drop_images(fz_context *ctx, kwpw_image_entry *list);

const char *kw_image_name(const kwpw_image_entry *entry); // without the folder
void kw_write_images(fz_context *ctx, const kwpw_image_entry *list);
fz_buffer *kw_zip_images(fz_context *ctx, kwpw_image_entry *list);

#endif
