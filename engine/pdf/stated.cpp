#include "engine/pdf/stated.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/lost_pictures.h"
#include "engine/mupdf/annot_borders.h"
#include "engine/mupdf/faxes.h"
#include "engine/mupdf/stored_streams.h"
#include "engine/pdf/entries.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/save.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string_view>
#include <vector>

namespace {

// ---- annotations (ISO 32000-2, 12.5) ----

struct Page {
    pdf_document *pdf;
    pdf_obj *annots;
    int turn;
    bool fields; // all of them are drawn by their reader
};

int typeOf(fz_context *ctx, pdf_obj *annot)
{
    return pdf_annot_type_from_string(ctx, pdf_dict_get_name(ctx, annot, PDF_NAME(Subtype)));
}

// What somebody masks on the screen alone is his choice.
bool isShown(fz_context *ctx, pdf_obj *annot)
{
    const int type = typeOf(ctx, annot);
    return type != PDF_ANNOT_LINK && type != PDF_ANNOT_POPUP && type != PDF_ANNOT_UNKNOWN
        && !(pdf_dict_get_int(ctx, annot, PDF_NAME(F)) & (PDF_ANNOT_IS_HIDDEN | PDF_ANNOT_IS_NO_VIEW))
        && !kw_pdf_is_mask(ctx, annot);
}

// It is printed, and on the page at any zoom. Only the signs of notes never turn (12.5.6.4).
int flagsFor(fz_context *ctx, pdf_obj *annot)
{
    const int flags = pdf_dict_get_int(ctx, annot, PDF_NAME(F)),
              beside = typeOf(ctx, annot) == PDF_ANNOT_TEXT ? 0
                                                            : PDF_ANNOT_IS_NO_ZOOM | PDF_ANNOT_IS_NO_ROTATE;
    if (typeOf(ctx, annot) == PDF_ANNOT_LINK) // most frames are for those who click
        return kw_pdf_says_something(ctx, annot) ? flags | PDF_ANNOT_IS_PRINT : flags;
    // What goes when the pointer comes would be there on paper alone.
    return isShown(ctx, annot) ? (flags | PDF_ANNOT_IS_PRINT) & ~(beside | PDF_ANNOT_IS_TOGGLE_NO_VIEW)
                               : flags;
}

// Whether it is drawn upright on a turned page.
bool staysUpright(fz_context *ctx, const Page &page, pdf_obj *annot)
{
    const int flags = pdf_dict_get_int(ctx, annot, PDF_NAME(F));
    return page.turn && flags & ~flagsFor(ctx, annot) & PDF_ANNOT_IS_NO_ROTATE;
}

bool wantsLooks(fz_context *ctx, const Page &page, pdf_obj *annot)
{
    pdf_obj *const looks = pdf_dict_getp(ctx, annot, "AP/N"),
                   *const state = pdf_dict_get(ctx, annot, PDF_NAME(AS));
    const bool isField = typeOf(ctx, annot) == PDF_ANNOT_WIDGET;
    return isShown(ctx, annot)
        && ((page.fields && isField) || staysUpright(ctx, page, annot)
            || (!pdf_is_stream(ctx, looks) && !(isField && pdf_name_eq(ctx, state, PDF_NAME(Off)))
                && !pdf_is_stream(ctx, pdf_dict_get(ctx, looks, state))));
}

// A form that shows these looks, or nothing; a new reference.
pdf_obj *newForm(fz_context *ctx, const Page &page, pdf_obj *looks, fz_matrix m, fz_rect place)
{
    return kw_with(ctx, pdf_new_dict(ctx, page.pdf, 1), pdf_drop_obj, [&](pdf_obj *resources) {
        return kw_with(ctx, fz_new_buffer(ctx, 64), fz_drop_buffer, [&](fz_buffer *content) {
            if (looks) {
                pdf_dict_putp(ctx, resources, "XObject/Looks", looks);
                fz_append_printf(
                    ctx, content, "%g %g %g %g %g %g cm /Looks Do", m.a, m.b, m.c, m.d, m.e, m.f);
            }
            return pdf_new_xobject(ctx, page.pdf, place, fz_identity, resources, content);
        });
    });
}

// Its looks were drawn for the window alone, or turned by it.
void keepLooks(fz_context *ctx, const Page &page, pdf_annot *annot, pdf_obj *own, pdf_graft_map *map)
{
    pdf_document *const pdf = pdf_annot_page(ctx, annot)->doc;
    const int type = pdf_widget_type(ctx, annot);
    const bool isUpright = staysUpright(ctx, page, own),
               isButton = type == PDF_WIDGET_TYPE_CHECKBOX || type == PDF_WIDGET_TYPE_RADIOBUTTON;
    pdf_annot_push_local_xref(ctx, annot);
    kw_with(ctx, annot, pdf_annot_pop_local_xref, [=](pdf_annot *) {
        pdf_obj *const shown = pdf_annot_ap(ctx, annot), *state = pdf_dict_get(ctx, own, PDF_NAME(AS));
        if (isButton && !state)
            pdf_dict_put(ctx, own, PDF_NAME(AS), state = PDF_NAME(Off));
        const bool isDrawn = pdf_is_stream(ctx, shown) && pdf_is_local_object(ctx, pdf, shown);
        const fz_rect box = pdf_dict_get_rect(ctx, own, PDF_NAME(Rect));
        if (!pdf_is_stream(ctx, shown) && !isButton) // others may draw something
            pdf_dict_put_drop(ctx, pdf_dict_put_dict(ctx, own, PDF_NAME(AP), 1), PDF_NAME(N),
                newForm(ctx, page, nullptr, fz_identity, box));
        if (!pdf_is_stream(ctx, shown) || (!isDrawn && !isUpright))
            return;
        fz_matrix toPage = pdf_annot_transform(ctx, annot);
        if (isUpright) // round its upper left corner (12.5.3)
            toPage = fz_concat(toPage,
                fz_pre_translate(
                    fz_pre_rotate(fz_translate(box.x0, box.y1), float(page.turn)), -box.x0, -box.y1));
        const fz_rect place = fz_transform_rect(pdf_dict_get_rect(ctx, shown, PDF_NAME(BBox)),
            fz_concat(pdf_dict_get_matrix(ctx, shown, PDF_NAME(Matrix)), toPage));
        pdf_obj *const kept = isDrawn ? pdf_graft_mapped_object(ctx, map, shown)
                                      : pdf_new_indirect(ctx, page.pdf, pdf_to_num(ctx, shown), 0);
        kw_with(ctx, kept, pdf_drop_obj, [=](pdf_obj *looks) {
            pdf_obj *const all = pdf_dict_put_dict(ctx, own, PDF_NAME(AP), 1),
                           *const put = isButton ? pdf_dict_put_dict(ctx, all, PDF_NAME(N), 1) : all;
            pdf_dict_put_drop(ctx, put, isButton ? state : PDF_NAME(N),
                isUpright ? newForm(ctx, page, looks, toPage, place) : pdf_keep_obj(ctx, looks));
            pdf_dict_put_rect(ctx, own, PDF_NAME(Rect), place);
        });
    });
}

void keepAllLooks(fz_context *ctx, pdf_document *shown, const Page &page, int number)
{
    kw_with(ctx, kw_pdf_load_filled_page(ctx, &shown->super, number), fz_drop_page, [&](fz_page *loaded) {
        // One a page: the next one's looks take the numbers of these.
        kw_with(ctx, pdf_new_graft_map(ctx, page.pdf), pdf_drop_graft_map, [&](pdf_graft_map *map) {
            pdf_page *const pdf = pdf_page_from_fz_page(ctx, loaded);
            pdf_obj *const annots = pdf_dict_get(ctx, pdf->obj, PDF_NAME(Annots));
            pdf_annot *field = pdf_first_widget(ctx, pdf), *other = pdf_first_annot(ctx, pdf);
            for (int i = 0; i < pdf_array_len(ctx, annots); ++i) {
                pdf_obj *const object = pdf_array_get(ctx, annots, i),
                               *const own = pdf_array_get(ctx, page.annots, i);
                pdf_annot *const annot = field && pdf_annot_obj(ctx, field) == object ? field
                    : other && pdf_annot_obj(ctx, other) == object                    ? other
                                                                                      : nullptr;
                if (annot && wantsLooks(ctx, page, own))
                    keepLooks(ctx, page, annot, own, map);
                field = field && annot == field ? pdf_next_widget(ctx, field) : field;
                other = other && annot == other ? pdf_next_annot(ctx, other) : other;
            }
        });
    });
}

// Where nothing would be left of the page, readers choose for themselves what they show.
void keepSize(fz_context *ctx, pdf_obj *page)
{
    fz_rect shown;
    fz_matrix matrix;
    pdf_obj *const seen = pdf_dict_get_inheritable(ctx, page, PDF_NAME(CropBox));
    const fz_rect sheet = pdf_to_rect(ctx, pdf_dict_get_inheritable(ctx, page, PDF_NAME(MediaBox)));
    if (!seen || !fz_is_empty_rect(fz_intersect_rect(pdf_to_rect(ctx, seen), sheet)))
        return;
    pdf_page_obj_transform(ctx, page, &shown, &matrix);
    pdf_dict_put_rect(ctx, page, PDF_NAME(MediaBox), shown);
    pdf_dict_put_rect(ctx, page, PDF_NAME(CropBox), shown);
}

// ---- pictures (7.4 and 8.9.5) ----

struct Picture {
    pdf_obj *object;
    size_t length = 0, row = 0; // of its samples, and of what a predictor takes for a row
    bool tagged = false;        // each of these says how it was packed
    int rest = 0;               // the byte that stands for what is missing
};

Picture readPicture(fz_context *ctx, pdf_obj *object)
{
    const auto number = [=](pdf_obj *from, pdf_obj *key, int usual) {
        pdf_obj *const value = pdf_dict_get(ctx, from, key);
        return size_t(std::max(value ? pdf_to_int(ctx, value) : usual, 0));
    };
    pdf_obj *how = pdf_dict_get(ctx, object, PDF_NAME(DecodeParms)),
            *const decode = pdf_dict_get(ctx, object, PDF_NAME(Decode)),
            *const colours = pdf_dict_get(ctx, object, PDF_NAME(ColorSpace));
    how = pdf_is_array(ctx, how) ? pdf_array_get(ctx, how, 0) : how;
    Picture picture = { object };
    const bool isTurned = pdf_array_get_real(ctx, decode, 0) > pdf_array_get_real(ctx, decode, 1);
    const auto rowOf = [](size_t width, size_t parts, size_t bits) { return (width * parts * bits + 7) / 8; };
    size_t parts = 1;
    const bool isKnown = !colours || kw_draw_if_found(ctx, [&] {
        kw_with(ctx, pdf_load_colorspace(ctx, colours), fz_drop_colorspace, [&](fz_colorspace *space) {
            parts = size_t(fz_colorspace_n(ctx, space));
            picture.rest = fz_colorspace_is_subtractive(ctx, space);
        });
    });
    picture.rest = (picture.rest != 0) == isTurned ? 255 : 0; // white
    picture.length = isKnown * number(object, PDF_NAME(Height), 0)
        * rowOf(number(object, PDF_NAME(Width), 0), parts, number(object, PDF_NAME(BitsPerComponent), 1));
    const size_t predictor = number(how, PDF_NAME(Predictor), 1);
    picture.tagged = predictor > 2;
    picture.row = predictor < 2 || (predictor > 2 && predictor < 10) || predictor > 15
        ? 0
        : rowOf(number(how, PDF_NAME(Columns), 1), number(how, PDF_NAME(Colors), 1),
            number(how, PDF_NAME(BitsPerComponent), 8));
    return picture;
}

bool isWhole(const Picture &picture, std::string_view unpacked)
{
    const size_t row = picture.row + 1, rows = picture.row ? (picture.length + row - 2) / picture.row : 0,
                 lastTag = 4;
    if (!picture.tagged || !picture.length)
        return unpacked.size() >= picture.length;
    for (size_t i = 0; i < rows && i * row < unpacked.size(); ++i)
        if ((unsigned char)unpacked[i * row] > lastTag)
            return false;
    return rows && unpacked.size() >= rows * row;
}

pdf_obj *lastOf(fz_context *ctx, pdf_obj *list)
{
    return pdf_is_array(ctx, list) ? pdf_array_get(ctx, list, pdf_array_len(ctx, list) - 1) : list;
}

// Of what only MuPDF can make out, as in protected files.
bool isWholeHere(fz_context *ctx, const Picture &picture)
{
    pdf_obj *const filter = lastOf(ctx, pdf_dict_get(ctx, picture.object, PDF_NAME(Filter)));
    if (pdf_name_eq(ctx, filter, PDF_NAME(CCITTFaxDecode))) // it ends where it is damaged
        return kw_with(ctx, pdf_open_stream(ctx, picture.object), fz_drop_stream,
            [&](fz_stream *rows) { return fz_skip(ctx, rows, picture.length) == picture.length; });
    const bool isPacked = pdf_name_eq(ctx, filter, PDF_NAME(FlateDecode));
    return (!filter || isPacked)
        && kw_with(ctx, pdf_open_raw_stream(ctx, picture.object), fz_drop_stream, [&](fz_stream *raw) {
               const int window = 15;
               return kw_with(ctx, isPacked ? fz_open_flated(ctx, raw, window) : fz_keep_stream(ctx, raw),
                   fz_drop_stream, [&](fz_stream *stream) {
                       return kw_with(ctx, fz_read_all(ctx, stream, 0), fz_drop_buffer, [&](fz_buffer *all) {
                           return isWhole(picture, { reinterpret_cast<char *>(all->data), all->len });
                       });
                   });
           });
}

// The last filter knows pictures itself.
bool isCoded(fz_context *ctx, pdf_obj *filter)
{
    pdf_obj *const known[] = { PDF_NAME(DCTDecode), PDF_NAME(JPXDecode), PDF_NAME(JBIG2Decode) };
    return std::any_of(
        std::begin(known), std::end(known), [=](pdf_obj *one) { return pdf_name_eq(ctx, filter, one); });
}

void putSamples(fz_context *ctx, pdf_document *pdf, const Picture &picture)
{
    pdf_obj *const object = picture.object,
                   *const filter = lastOf(ctx, pdf_dict_get(ctx, object, PDF_NAME(Filter))),
                   *const how = lastOf(ctx, pdf_dict_get(ctx, object, PDF_NAME(DecodeParms)));
    if (isCoded(ctx, filter)) {
        kw_with(ctx, pdf_load_compressed_stream(ctx, pdf, pdf_to_num(ctx, object), 0),
            fz_drop_compressed_buffer, [=](const fz_compressed_buffer *coded) {
                pdf_dict_put(ctx, object, PDF_NAME(Filter), filter);
                pdf_dict_put(ctx, object, PDF_NAME(DecodeParms), how ? how : PDF_NULL);
                pdf_update_stream(ctx, pdf, object, coded->buffer, 1);
            });
        return;
    }
    const int height = pdf_dict_get_int(ctx, object, PDF_NAME(Height));
    const auto load = [=] { // raises where the window leaves the picture out
        return pdf_name_eq(ctx, filter, PDF_NAME(CCITTFaxDecode))
            ? kw_with(ctx, pdf_load_compressed_stream(ctx, pdf, pdf_to_num(ctx, object), 0),
                fz_drop_compressed_buffer,
                [=](const fz_compressed_buffer *fax) {
                    return kw_with(ctx, kw_open_fax(ctx, fax, height, height > 0), fz_drop_stream,
                        [=](fz_stream *rows) { return fz_read_all(ctx, rows, 0); });
                })
            : pdf_load_stream(ctx, object);
    };
    kw_with(ctx, load(), fz_drop_buffer, [&](fz_buffer *samples) {
        const size_t length = samples->len;
        if (length < picture.length) {
            fz_resize_buffer(ctx, samples, picture.length);
            memset(samples->data + length, picture.rest, picture.length - length);
            samples->len = picture.length;
        }
        kw_pdf_put_packed(ctx, pdf, object, samples);
    });
}

struct Pictures {
    kw_pdf_part_walk walk;
    std::vector<Picture> all, stored; // those that many threads can look at
    std::vector<kw_pdf_stored_text> texts;
};

void addPicture(fz_context *ctx, pdf_document *pdf, Pictures *pictures, pdf_obj *object)
{
    pdf_obj *const filter = pdf_dict_get(ctx, object, PDF_NAME(Filter));
    const bool isOne = pdf_array_len(ctx, filter) < 2
        && (!pdf_is_array(ctx, filter)
            || !pdf_is_dict(ctx, pdf_dict_get(ctx, object, PDF_NAME(DecodeParms))));
    if (!pdf_is_stream(ctx, object) || (isOne && isCoded(ctx, lastOf(ctx, filter))))
        return;
    const Picture picture = readPicture(ctx, object);
    pictures->texts.emplace_back();
    if (isOne && kw_pdf_add_stored(ctx, pdf, object, &pictures->texts.back(), true)) {
        pictures->stored.push_back(picture);
        return;
    }
    pictures->texts.pop_back();
    if (!isOne || !isWholeHere(ctx, picture))
        pictures->all.push_back(picture);
}

} // namespace

void kw_pdf_state_looks(fz_context *ctx, pdf_document *shown, pdf_document *copy)
{
    pdf_obj *const form = pdf_dict_getp(ctx, pdf_trailer(ctx, copy), "Root/AcroForm");
    const bool fields = pdf_to_bool(ctx, pdf_dict_gets(ctx, form, "NeedAppearances"));
    for (int i = 0; i < pdf_count_pages(ctx, copy); ++i) {
        pdf_obj *const object = pdf_lookup_page_obj(ctx, copy, i);
        const Page page = { copy, pdf_dict_get(ctx, object, PDF_NAME(Annots)),
            pdf_to_int(ctx, pdf_dict_get_inheritable(ctx, object, PDF_NAME(Rotate))), fields };
        keepSize(ctx, object);
        const int count = pdf_array_len(ctx, page.annots);
        bool wanted = false;
        for (int k = 0; k < count && !wanted; ++k)
            wanted = wantsLooks(ctx, page, pdf_array_get(ctx, page.annots, k));
        if (wanted)
            keepAllLooks(ctx, shown, page, i);
        for (int k = 0; k < count; ++k) {
            pdf_obj *const annot = pdf_array_get(ctx, page.annots, k);
            const int flags = flagsFor(ctx, annot);
            for (const char *unknown : { "BM", "FixedPrint" }) // to this window
                if (pdf_dict_gets(ctx, annot, unknown))
                    pdf_dict_dels(ctx, annot, unknown);
            if (flags != pdf_dict_get_int(ctx, annot, PDF_NAME(F)))
                pdf_dict_put_int(ctx, annot, PDF_NAME(F), flags);
        }
    }
    if (fields)
        pdf_dict_dels(ctx, form, "NeedAppearances");
}

void kw_pdf_state_samples(fz_context *ctx, pdf_document *pdf)
{
    kw_with_new<Pictures>(ctx, [=](Pictures *pictures) {
        for (int i = 0; i < pdf_count_pages(ctx, pdf); ++i)
            pictures->walk.open.push_back({ pdf_lookup_page_obj(ctx, pdf, i), KIND_PAGE });
        kw_pdf_find_part(ctx, &pictures->walk, [=](const kw_pdf_part &part) {
            pdf_obj *const mask = pdf_dict_get(ctx, part.object, PDF_NAME(Mask));
            if (part.kind == KIND_DRAWING
                && pdf_name_eq(ctx, pdf_dict_get(ctx, part.object, PDF_NAME(Subtype)), PDF_NAME(Image))
                && !pdf_dict_get(ctx, part.object, PDF_NAME(BBox))) { // else it only calls itself one
                addPicture(ctx, pdf, pictures, part.object);
                addPicture(ctx, pdf, pictures, mask);
            }
            return false;
        });
        for (const size_t i :
            kw_pdf_find_unusual(pdf->file, pictures->texts, [=](size_t k, std::string_view text) {
                return isWhole(pictures->stored[k], text.substr(0, text.size() - 1)); // and its end
            }))
            pictures->all.push_back(pictures->stored[i]);
        for (const Picture &picture : pictures->all)
            putSamples(ctx, pdf, picture);
    });
}
