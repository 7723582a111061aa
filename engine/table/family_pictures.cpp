// Picture files as who shows or inserts them needs them: their pixels, and how they are to be seen.
#include "engine/fitz/picture_pages.h"
#include "engine/ofd/write/picture_file.h"
#include "engine/table/guard.h"
#include "engine/table/handle_life.h"

// Opens a picture file from memory as a document and gives the look and the pixels of each picture
// in it. kwpw_open_picture comes first, since the other two refuse a document that kw_is_picture
// does not accept. Callers count pictures from 1, the functions below from 0. On failure no handle
// is left to the caller.
kwpw_result kwpw_open_picture(const void *data, int length, kwpw_document **out)
{
    if (out)
        *out = nullptr;
    if (!data || length <= 0 || !out)
        return KWPW_BAD_ARGUMENT;
    kwpw_document *doc = kwpw_new_handle();
    if (!doc)
        return KWPW_NO_MEMORY;
    fz_document *opened = nullptr;
    const kwpw_result result = kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        // Fitz reads the caller's bytes in place and makes no copy of them.
        fz_stream *bytes = fz_open_memory(ctx, static_cast<const unsigned char *>(data), size_t(length));
        fz_try(ctx) opened = kw_open_picture(ctx, bytes);
        fz_always(ctx) fz_drop_stream(ctx, bytes);
        fz_catch(ctx) fz_rethrow(ctx);
    });
    if (result != KWPW_OK) {
        kwpw_close_document(doc);
        return KWPW_OPEN_FAILED;
    }
    kwpw_set_document(doc, opened, KWPW_TYPE_IMAGE);
    *out = doc;
    return KWPW_OK;
}

kwpw_result kwpw_picture_get_look(kwpw_document *doc, int number, kwpw_picture_look *look)
{
    if (!doc || !kw_is_picture(doc->doc) || number < 1 || !look)
        return KWPW_BAD_ARGUMENT;
    return kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        // The size is converted from points to millimetres and then to px of the document: 72
        // points are 25.4 mm, one inch. The pixel counts are passed on as they are, so the two
        // need not agree.
        const kw_picture_look seen = kw_look_at_picture(ctx, doc->doc, number - 1);
        *look = { seen.pixels_across, seen.pixels_down, kwpw_px(doc, seen.width * 25.4f / 72),
            kwpw_px(doc, seen.height * 25.4f / 72), { seen.turn.a, seen.turn.b, seen.turn.c, seen.turn.d } };
    });
}

kwpw_result kwpw_picture_get_pixels(kwpw_document *doc, int number, kwpw_pixmap **out)
{
    if (out)
        *out = nullptr;
    if (!doc || !kw_is_picture(doc->doc) || number < 1 || !out)
        return KWPW_BAD_ARGUMENT;
    return kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        // The image is needed only until its pixels are made, and is dropped on success and
        // failure alike.
        fz_image *image = kw_load_picture(ctx, doc->doc, number - 1);
        fz_try(ctx) *out = kwpw_handle(ofd_new_picture_pixels(ctx, image));
        fz_always(ctx) fz_drop_image(ctx, image);
        fz_catch(ctx) fz_rethrow(ctx);
    });
}
