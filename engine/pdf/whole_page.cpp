/*
 * Tells pages that are blank from pages that merely came out blank, and refuses the latter. A page
 * is recorded into a display list, the list is replayed into a small device that notes whether
 * something was painted, and the result is compared with the errors met and with what the
 * operators of the content ask for. kw_record_whole_page does the recording and then calls
 * kw_check_readable, while kw_check_content and kw_check_printed start from the PDF objects and
 * record only if they must. Another small device decodes the pictures of a list.
 */
#include "engine/pdf/whole_page.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/fine_device.h"
#include "engine/fitz/on_paint.h"
#include "engine/mupdf/recording.h"
#include "engine/mupdf/lost_content.h"
#include "engine/mupdf/time_limit.h"
#include "engine/fitz/lost_pictures.h"
#include "engine/ofd/read/page.h"
#include "engine/pdf/damage.h"
#include "engine/pdf/masks.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <set>

// Whether the content would paint something, or is none at all: no operator is that long. `itself`: not only
// forms and pictures, which may be missing.
static bool wantsToPaint(pdf_token token, const char *word, bool itself)
{
    // `itself` skips the first two entries, so Do and BI must stay at the head.
    static const char *const paints[] = { "Do", "BI", "sh", "Tj", "TJ", "'", "\"", "f", "F", "f*", "B", "B*",
        "b", "b*", "S", "s" };
    return token == PDF_TOK_ERROR
        || (token == PDF_TOK_KEYWORD
            && (strlen(word) > 3
                || std::any_of(std::begin(paints) + (itself ? 2 : 0), std::end(paints),
                    [word](const char *one) { return !strcmp(one, word); })));
}

// Reads the content as bare tokens, without running it, and stops at the first one that counts. A
// page without contents wants nothing.
static bool wantsToPaint(fz_context *ctx, pdf_page *page, bool itself = false)
{
    pdf_obj *object = pdf_page_contents(ctx, page);
    fz_stream *content = object ? pdf_open_contents_stream(ctx, page->doc, object) : nullptr;
    pdf_lexbuf word;
    pdf_lexbuf_init(ctx, &word, PDF_LEXBUF_SMALL);
    bool found = false;
    fz_var(found);
    fz_try(ctx)
    {
        pdf_token token = content ? pdf_lex(ctx, content, &word) : PDF_TOK_EOF;
        while (token != PDF_TOK_EOF && !found) {
            found = wantsToPaint(token, word.scratch, itself);
            token = pdf_lex(ctx, content, &word);
        }
    }
    fz_always(ctx)
    {
        fz_drop_stream(ctx, content);
        pdf_lexbuf_fin(ctx, &word);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return found;
}

struct PaintWatch {
    // Stands first, since the callbacks get a pointer to it and cast that to the whole struct.
    fz_device super;
    bool painted; // also with spaces, or with text that nobody sees
    bool lost;    // some picture is
};

static void notePainted(fz_device *device) { reinterpret_cast<PaintWatch *>(device)->painted = true; }

// Pictures are decoded when they are drawn: one that cannot be paints nothing.
static bool decodes(fz_context *ctx, fz_image *image)
{
    fz_matrix small = fz_scale(64, 64); // a large one takes less memory so
    return kw_draw_if_found(ctx, [&] {
        fz_drop_pixmap(ctx, fz_get_pixmap_from_image(ctx, image, nullptr, &small, nullptr, nullptr));
    });
}

// Whether any of it can be read; to decode all takes too long for scans.
static bool begins(fz_context *ctx, fz_image *image)
{
    fz_compressed_buffer *const stored = fz_compressed_image_buffer(ctx, image);
    // Raw or already decoded pixels need no test. For the others the decoder is asked for a single
    // byte, and the error raised when there is none makes the answer false.
    return !stored || stored->params.type == FZ_IMAGE_RAW || kw_draw_if_found(ctx, [&] {
        kw_with(ctx, fz_open_compressed_buffer(ctx, stored), fz_drop_stream, [&](fz_stream *pixels) {
            if (!fz_available(ctx, pixels, 1))
                fz_throw(ctx, FZ_ERROR_GENERIC, "nothing of the picture can be read");
        });
    });
}

static void notePicture(fz_context *ctx, fz_device *device, fz_image *image)
{
    PaintWatch *const watch = reinterpret_cast<PaintWatch *>(device);
    // Once something is painted, no further picture is opened. `lost` may stay true when a line is
    // drawn after an unreadable picture; isBlank() looks at `painted` first.
    watch->painted = watch->painted || begins(ctx, image);
    watch->lost = !watch->painted;
}

struct PictureReader {
    fz_device super;
    std::set<const fz_image *> *known;
};

static void readPicture(fz_context *ctx, fz_device *device, fz_image *image)
{
    // The same picture may be drawn many times, as a logo or a tile; insert() tells whether it is
    // new. Pointers will do as keys, because the list holds its pictures during the run.
    if (reinterpret_cast<PictureReader *>(device)->known->insert(image).second)
        decodes(ctx, image);
}

void kw_read_pictures(fz_context *ctx, fz_display_list *list)
{
    kw_with_new<std::set<const fz_image *>>(ctx, [=](std::set<const fz_image *> *known) {
        PictureReader *reader = fz_new_derived_device(ctx, PictureReader);
        fz_device *device = &reader->super;
        reader->known = known;
        device->fill_image = [](fz_context *context, fz_device *self, fz_image *image, fz_matrix, float,
                                 fz_color_params) { readPicture(context, self, image); };
        device->fill_image_mask = [](fz_context *context, fz_device *self, fz_image *image, fz_matrix,
                                      fz_colorspace *, const float *, float,
                                      fz_color_params) { readPicture(context, self, image); };
        fz_try(ctx)
        {
            fz_run_display_list(ctx, list, device, fz_identity, fz_infinite_rect, nullptr);
            fz_close_device(ctx, device);
        }
        fz_always(ctx) fz_drop_device(ctx, device);
        fz_catch(ctx) fz_rethrow(ctx);
    });
}

// `lost`: for want of a picture alone.
static bool isBlank(fz_context *ctx, fz_display_list *list, bool lost = false)
{
    PaintWatch *watch = fz_new_derived_device(ctx, PaintWatch);
    fz_device *device = &watch->super;
    bool blank = true;
    fz_var(blank);
    // The callbacks below are set after this call, so that they replace whatever it put in their
    // place: pictures have to be tested before they count as painted.
    kw_on_paint<notePainted>(device);
    device->ignore_text = [](fz_context *, fz_device *self, const fz_text *, fz_matrix) {
        notePainted(self);
    };
    device->fill_image = [](fz_context *context, fz_device *self, fz_image *image, fz_matrix, float,
                             fz_color_params) { notePicture(context, self, image); };
    device->fill_image_mask = [](fz_context *context, fz_device *self, fz_image *image, fz_matrix,
                                  fz_colorspace *, const float *, float,
                                  fz_color_params) { notePicture(context, self, image); };
    fz_try(ctx)
    {
        fz_run_display_list(ctx, list, device, fz_identity, fz_infinite_rect, nullptr);
        fz_close_device(ctx, device);
        // A page with no drawing at all is blank, but not with `lost`. One with nothing but an
        // unreadable picture is blank either way.
        blank = !watch->painted && (watch->lost || !lost);
    }
    fz_always(ctx) fz_drop_device(ctx, device);
    fz_catch(ctx) fz_rethrow(ctx);
    return blank;
}

int kw_page_number(const fz_page *page)
{
    const ofd_page *own = ofd_page_from_fz_page(page);
    // The number of a package's page counts from 1 already, that of MuPDF from 0.
    return own ? own->fix->number : page->number + 1;
}

void kw_check_readable(fz_context *ctx, fz_page *page, const fz_cookie *cookie, fz_display_list *list)
{
    pdf_page *const pdf = pdf_page_from_fz_page(ctx, page);
    // The cheap tests come first: the list is replayed only after an error or a missing picture,
    // and the content is read only if the list is blank. A PDF page that is blank by its own
    // content thus passes in spite of an error.
    if (cookie->errors & kw_content_lost
        || ((cookie->errors > 0 || kw_lacks_pictures()) && isBlank(ctx, list)
            && (!pdf || wantsToPaint(ctx, pdf))))
        kw_refuse_page(ctx, kw_page_number(page));
    pdf_obj *contents = pdf ? pdf_page_contents(ctx, pdf) : nullptr;
    // The contents are one stream or an array of them; for a single stream the length is 0 and the
    // loop does nothing. A torn drawing does not refuse the page, it is only remembered, and an
    // earlier mark is never cleared here.
    bool torn = kw_pdf_is_drawing_torn(ctx, contents);
    for (int i = 0; i < pdf_array_len(ctx, contents) && !torn; ++i)
        torn = kw_pdf_is_drawing_torn(ctx, pdf_array_get(ctx, contents, i));
    kw_has_met_damage = kw_has_met_damage || torn;
}

void kw_check_content(fz_context *ctx, pdf_document *pdf, int page)
{
    pdf_obj *object = pdf_lookup_page_obj(ctx, pdf, page);
    if (!pdf_is_dict(ctx, object) || kw_pdf_is_content_lost(ctx, pdf, object))
        kw_refuse_page(ctx, page + 1);
}

void kw_check_printed(fz_context *ctx, pdf_page *page)
{
    const size_t little = 4096; // bytes, which are soon recorded
    size_t length = 0;
    if (kw_pdf_is_content_lost(ctx, page->doc, page->obj, &length))
        kw_refuse_page(ctx, kw_page_number(&page->super));
    // Recording takes time, so a long content passes when it has text, lines or areas of its own.
    // One of 300 bytes is recorded in any case, one of 10000 bytes only if it draws nothing but
    // forms and pictures. The recording itself may refuse the page as well.
    if (length > 0 && (length < little || !wantsToPaint(ctx, page, true)))
        kw_with(
            ctx, kw_record_whole_page(ctx, &page->super), fz_drop_display_list, [=](fz_display_list *list) {
                if (isBlank(ctx, list, true))
                    kw_refuse_page(ctx, kw_page_number(&page->super));
            });
}

fz_display_list *kw_record_whole_page(fz_context *ctx, fz_page *page, bool fields, bool annots)
{
    fz_cookie cookie = {};
    return kw_record(
        ctx, fz_bound_page(ctx, page),
        [&](fz_device *device) {
            kw_run_in_time(
                ctx, &cookie, kw_longest_page,
                [&] {
                    // The order is that of the layers on the page: content, covered fields,
                    // annotations, then the other fields. What masks cover is run whatever
                    // `fields` and `annots` say.
                    fz_run_page_contents(ctx, page, device, fz_identity, &cookie);
                    kw_run_fields(ctx, page, device, fz_identity, &cookie, true);
                    if (annots)
                        fz_run_page_annots(ctx, page, device, fz_identity, &cookie);
                    else
                        kw_run_covered_annots(ctx, page, device, &cookie);
                    if (fields)
                        kw_run_fields(ctx, page, device, fz_identity, &cookie, false);
                },
                kw_page_number(page));
        },
        [&](fz_display_list *list) {
            // An incomplete page could be blank for want of data, so it is reported as unfinished
            // before it is judged.
            if (cookie.incomplete)
                fz_throw(ctx, FZ_ERROR_TRYLATER, "the page is still being loaded");
            kw_check_readable(ctx, page, &cookie, list);
        });
}
