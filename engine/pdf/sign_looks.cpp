#include "engine/pdf/sign_looks.h"

#include "crypto/ses.h"
#include "engine/fitz/covered.h"
#include "engine/ofd/sign/seal_picture.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/letters.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <set>

namespace {

// Calls `look(page, number, widget)` for what the signature shows, until that answers false. It may raise.
template <class Look>
void forEachWidget(fz_context *ctx, pdf_document *pdf, ofd_signature *signature, const Look &look)
{
    const auto lookAt = [&](int number) {
        return kw_with(
            ctx, kw_pdf_load_filled_page(ctx, &pdf->super, number - 1), fz_drop_page, [&](fz_page *page) {
                pdf_page *const shown = pdf_page_from_fz_page(ctx, page);
                for (pdf_annot *one = pdf_first_widget(ctx, shown); one; one = pdf_next_widget(ctx, one))
                    if (kw_pdf_signature_field_id(ctx, pdf_annot_obj(ctx, one)) == signature->id
                        && !fz_is_empty_rect(pdf_bound_widget(ctx, one)) && !look(shown, number, one))
                        return false;
                return true;
            });
    };
    ofd_unmarked(ctx, signature, [&] {
        int last = 0; // its widgets were all looked at
        for (const ofd_page_signature &stamp : signature->stamps) {
            const int number = stamp.page_id == last ? 0 : kw_pdf_stamp_page(ctx, pdf, &stamp);
            last = stamp.page_id;
            if (number > 0 && !lookAt(number))
                return;
        }
    });
}

// Notes where the largest picture is painted.
struct picture_finder {
    fz_device super;
    fz_matrix *place;
};

float areaOf(const fz_matrix &place) { return std::fabs(place.a * place.d - place.b * place.c); }

fz_matrix findPicture(fz_context *ctx, pdf_annot *widget, fz_matrix matrix)
{
    fz_matrix place = {};
    auto *const finder = fz_new_derived_device(ctx, picture_finder);
    finder->place = &place;
    finder->super.fill_image = [](fz_context *, fz_device *device, fz_image *, fz_matrix one, float,
                                   fz_color_params) {
        fz_matrix *const largest = reinterpret_cast<picture_finder *>(device)->place;
        *largest = areaOf(one) > areaOf(*largest) ? one : *largest;
    };
    kw_draw_and_drop(
        ctx, &finder->super, [=](fz_device *device) { pdf_run_annot(ctx, widget, device, matrix, nullptr); });
    return place;
}

// Whether nothing is seen beside the picture, however pale.
bool isBlankBeside(const fz_pixmap *shown, fz_irect picture)
{
    const int blank = 245;
    for (int y = 0; y < shown->h; ++y)
        for (int x = 0; x < shown->w; ++x) {
            const unsigned char *pixel = shown->samples + y * shown->stride + x * shown->n;
            if ((x < picture.x0 || x >= picture.x1 || y < picture.y0 || y >= picture.y1)
                && std::min({ pixel[0], pixel[1], pixel[2] }) < blank)
                return false;
        }
    return true;
}

// Draws an annotation or field.
struct Drawn {
    fz_context *ctx;
    pdf_annot *annot;
    void operator()(fz_device *device, fz_matrix matrix) const
    {
        pdf_run_annot(ctx, annot, device, matrix, nullptr);
    }
};

// Other programs put the whole seal anywhere into the field, turned as they like. Where it fills a small part
// only, what lies below the field would pass for the seal.
bool showsWithMargins(fz_context *ctx, pdf_annot *widget, fz_image *picture)
{
    const fz_rect box = pdf_bound_widget(ctx, widget);
    const float least = 0.25f, most = 4 * kw_alike_side, edge = 2;
    int width = 0, height = 0;
    fz_matrix matrix = kw_paper_matrix(box, kw_alike_side, &width, &height),
              place = findPicture(ctx, widget, matrix);
    if (areaOf(place) < least * float(width) * float(height))
        return false;
    const float side = std::min(most,
        kw_alike_side * kw_alike_side / std::max(std::hypot(place.a, place.b), std::hypot(place.c, place.d)));
    matrix = kw_paper_matrix(box, side, &width, &height);
    place = findPicture(ctx, widget, matrix);
    const fz_rect covered = fz_transform_rect(fz_unit_rect, place);
    if (covered.x0 < -edge || covered.y0 < -edge || covered.x1 > float(width) + edge
        || covered.y1 > float(height) + edge)
        return false;
    return kw_on_paper(ctx, box, side, Drawn{ ctx, widget }, [&](fz_pixmap *shown, fz_matrix) {
        return isBlankBeside(shown, fz_irect_from_rect(fz_expand_rect(covered, edge)))
            && kw_with_drawn(
                ctx, kw_new_paper(ctx, width, height),
                [&](fz_device *device) {
                    fz_fill_image(ctx, device, picture, place, 1, fz_default_color_params);
                },
                [&](fz_pixmap *seal) { return kw_is_alike(shown, seal); });
    });
}

using Look = std::array<unsigned char, 16>;

// With what it takes to judge many fields.
struct Seal {
    fz_image *picture;
    float ratio;
    std::set<Look> known = {}; // on many pages there are few
};

// What decides how the field looks.
Look lookOf(fz_context *ctx, pdf_annot *widget)
{
    pdf_obj *const field = pdf_annot_obj(ctx, widget), *const form = pdf_dict_getp(ctx, field, "AP/N");
    const fz_rect box = pdf_bound_widget(ctx, widget);
    const float about[] = { box.x1 - box.x0, box.y1 - box.y0,
        float(pdf_dict_get_int(ctx, field, PDF_NAME(F))),
        float(pdf_to_num(ctx, pdf_dict_get(ctx, field, PDF_NAME(OC)))),
        float(pdf_to_int(
            ctx, pdf_dict_get_inheritable(ctx, pdf_annot_page(ctx, widget)->obj, PDF_NAME(Rotate)))) };
    return kw_with(ctx, pdf_load_stream(ctx, form), fz_drop_buffer, [&](fz_buffer *bytes) {
        Look look;
        size_t length = 0;
        fz_append_data(ctx, bytes, about, sizeof about);
        char *const head = pdf_sprint_obj(
            ctx, nullptr, 0, &length, pdf_resolve_indirect_chain(ctx, form), 1, 0);
        kw_with(ctx, head, fz_free, [&](char *text) { fz_append_data(ctx, bytes, text, length); });
        fz_md5_buffer(ctx, bytes, look.data());
        return look;
    });
}

bool showsPicture(fz_context *ctx, pdf_annot *widget, Seal *seal)
{
    // Else it draws with what its page has.
    const bool standsAlone = pdf_dict_getp(ctx, pdf_annot_obj(ctx, widget), "AP/N/Resources");
    if (standsAlone && !seal->known.insert(lookOf(ctx, widget)).second)
        return true;
    return kw_on_paper(ctx, pdf_bound_widget(ctx, widget), kw_alike_side, Drawn{ ctx, widget },
        [&](fz_pixmap *shown, fz_matrix) {
            return kw_shows_picture(ctx, shown, seal->picture, seal->ratio)
                || showsWithMargins(ctx, widget, seal->picture);
        });
}

float sizeOf(fz_rect box) { return fz_is_empty_rect(box) ? 0 : (box.x1 - box.x0) * (box.y1 - box.y0); }

// Other fields may lie over the seal, with another picture.
bool isCovered(fz_context *ctx, pdf_annot *widget)
{
    const fz_rect box = pdf_bound_widget(ctx, widget);
    bool any = false, mostOfIt = false;
    for (pdf_annot *above = pdf_next_widget(ctx, widget); above; above = pdf_next_widget(ctx, above)) {
        const fz_rect both = fz_intersect_rect(box, pdf_bound_widget(ctx, above));
        any = any || !fz_is_empty_rect(both);
        mostOfIt = mostOfIt || sizeOf(both) > 0.5f * sizeOf(box);
    }
    // Seals may touch each other. But they look much alike: one that lies over another hides a few strokes.
    return any
        && kw_judge_part(
            ctx, box, kw_alike_side / std::max(box.x1 - box.x0, box.y1 - box.y0), Drawn{ ctx, widget },
            [&](fz_device *device, fz_matrix matrix) {
                for (pdf_annot *one = pdf_next_widget(ctx, widget); one; one = pdf_next_widget(ctx, one))
                    pdf_run_annot(ctx, one, device, matrix, nullptr);
            },
            [&](const fz_pixmap *seal, const fz_pixmap *pixels) {
                return kw_with(
                    ctx, kw_new_paper(ctx, seal->w, seal->h), fz_drop_pixmap, [&](fz_pixmap *paper) {
                        const int hidden = kw_count_hidden(seal, pixels), ink = kw_count_hidden(seal, paper);
                        return hidden * 4 > ink || (mostOfIt && hidden * 100 > ink);
                    });
            });
}

// Letters that were light on a dark ground, and are as dark now. Ink over dark letters hides nothing: among
// these most of the page is light.
int countHiddenLights(const fz_pixmap *before, const fz_pixmap *after)
{
    const int side = 40, light = 3 * 160, dark = 3 * 96; // pixels; of three colours
    const auto lightness = [](const fz_pixmap *pixels, int x, int y) {
        const unsigned char *pixel = pixels->samples + y * pixels->stride + x * pixels->n;
        return pixel[0] + pixel[1] + pixel[2];
    };
    // Letters have the ground on both sides, paper beside a dark picture has not.
    const auto isBetween = [&](int x, int y, int right, int down) {
        bool sides[2] = {};
        for (int i = -side; i <= side; ++i) {
            const int u = x + i * right, v = y + i * down;
            if (u >= 0 && v >= 0 && u < before->w && v < before->h && lightness(before, u, v) < dark)
                sides[i > 0] = true;
        }
        return sides[0] && sides[1];
    };
    int count = 0;
    for (int top = 0; top < before->h; top += side)
        for (int left = 0; left < before->w; left += side) {
            const int right = std::min(left + side, before->w), bottom = std::min(top + side, before->h);
            int ground = 0, hidden = 0;
            for (int y = top; y < bottom; ++y)
                for (int x = left; x < right; ++x) {
                    const int was = lightness(before, x, y);
                    ground += was < dark;
                    hidden += was > light && lightness(after, x, y) < dark
                        && (isBetween(x, y, 1, 0) || isBetween(x, y, 0, 1));
                }
            count += ground * 3 > (right - left) * (bottom - top) * 2 ? hidden : 0;
        }
    return count;
}

bool hidesContent(fz_context *ctx, pdf_page *page, pdf_annot *widget)
{
    const int fewest = 4; // pixels: a decimal point changes a sum
    return kw_judge_above(
        ctx, pdf_bound_widget(ctx, widget), 4,
        [&](fz_device *device, fz_matrix matrix) {
            pdf_run_page_contents(ctx, page, device, matrix, nullptr);
        },
        Drawn{ ctx, widget },
        [](const fz_pixmap *before, const fz_pixmap *after) {
            return kw_count_hidden(before, after) + countHiddenLights(before, after) >= fewest;
        });
}

// Calls `steps(annot, number, isField)`, in the order in which they are drawn.
template <class Steps> void forEachAnnot(fz_context *ctx, pdf_page *page, const Steps &steps)
{
    for (pdf_annot *one = pdf_first_annot(ctx, page); one; one = pdf_next_annot(ctx, one))
        steps(one, pdf_to_num(ctx, pdf_annot_obj(ctx, one)), false);
    for (pdf_annot *one = pdf_first_widget(ctx, page); one; one = pdf_next_widget(ctx, one))
        steps(one, pdf_to_num(ctx, pdf_annot_obj(ctx, one)), true);
}

bool isListed(int number, const std::vector<int> &numbers)
{
    return std::count(numbers.begin(), numbers.end(), number);
}

// Leaves only what this page shows, too.
void lighten(fz_context *ctx, pdf_page *page, fz_device *device, fz_matrix matrix)
{
    const float white = 1;
    const fz_rect box = fz_transform_rect(pdf_bound_page(ctx, page), matrix);
    fz_begin_group(ctx, device, box, nullptr, 1, 0, FZ_BLEND_LIGHTEN, 1);
    kw_with(ctx, fz_new_path(ctx), fz_drop_path, [&](fz_path *path) {
        fz_rectto(ctx, path, box.x0, box.y0, box.x1, box.y1);
        fz_fill_path(
            ctx, device, path, 0, fz_identity, fz_device_gray(ctx), &white, 1, fz_default_color_params);
    });
    pdf_run_page_contents(ctx, page, device, matrix, nullptr);
    pdf_run_page_widgets(ctx, page, device, matrix, nullptr);
    fz_end_group(ctx, device);
}

// One after the other, with a line's end behind each.
void readFields(
    fz_context *ctx, pdf_document *pdf, int page, const std::vector<int> &fields, std::string *text)
{
    const auto read = [=](pdf_annot *field) {
        kw_with_new<kw_letters>(ctx, [=](kw_letters *letters) {
            kw_draw_and_drop(ctx, kw_new_letter_device(ctx, letters),
                [=](fz_device *device) { pdf_run_annot(ctx, field, device, fz_identity, nullptr); });
            for (const kw_letter &letter : letters->all)
                if (letter.code > ' ')
                    *text += std::to_string(letter.code) + ' ';
        });
        *text += '\n';
    };
    kw_with(ctx, kw_pdf_load_filled_page(ctx, &pdf->super, page), fz_drop_page, [&](fz_page *loaded) {
        forEachAnnot(ctx, pdf_page_from_fz_page(ctx, loaded), [&](pdf_annot *one, int number, bool isField) {
            if (isField && isListed(number, fields))
                read(one);
        });
    });
}

} // namespace

kw_finding<bool> kw_pdf_shows_seal(
    fz_context *ctx, pdf_document *pdf, ofd_signature *signature, const std::string &seal)
{
    ses_seal read;
    if (!ses_read_seal(der_from(seal), &read) || !read.picture.size)
        return { true, nullptr };
    return kw_find_out(ctx, "what a signature shows", false, [&] {
        return kw_with(ctx, ofd_picture_of_seal(ctx, read), fz_drop_image, [&](fz_image *picture) {
            return kw_with_new<Seal>(ctx, [&](Seal *one) {
                one->picture = picture;
                one->ratio = read.width > 0 && read.height > 0 ? float(read.width) / float(read.height)
                                                               : float(picture->w) / float(picture->h);
                bool shows = true;
                forEachWidget(ctx, pdf, signature, [&](pdf_page *, int, pdf_annot *widget) {
                    return shows = showsPicture(ctx, widget, one) && !isCovered(ctx, widget);
                });
                return shows;
            });
        });
    });
}

kw_finding<int> kw_pdf_hides_content(fz_context *ctx, pdf_document *pdf, ofd_signature *signature)
{
    int found = 0;
    return kw_find_out(ctx, "what a signature hides", 0, [&] {
        forEachWidget(ctx, pdf, signature, [&](pdf_page *page, int number, pdf_annot *widget) {
            found = hidesContent(ctx, page, widget) ? number : 0;
            return found == 0;
        });
        return found;
    });
}

bool kw_pdf_is_covered_by(
    fz_context *ctx, pdf_document *pdf, int page, const std::vector<int> &annots, pdf_document *other)
{
    const auto judge = [&](fz_page *loaded, fz_page *compared) {
        pdf_page *const shown = pdf_page_from_fz_page(ctx, loaded);
        const auto run = [&](fz_device *device, fz_matrix matrix, bool listed) {
            forEachAnnot(ctx, shown, [&](pdf_annot *one, int number, bool isField) {
                if (isListed(number, annots) == listed && (listed || isField))
                    pdf_run_annot(ctx, one, device, matrix, nullptr);
            });
        };
        return kw_is_covered(
            ctx, fz_bound_page(ctx, loaded),
            [&](fz_device *device, fz_matrix matrix) {
                pdf_run_page_contents(ctx, shown, device, matrix, nullptr);
                run(device, matrix, false);
                if (compared)
                    lighten(ctx, pdf_page_from_fz_page(ctx, compared), device, matrix);
            },
            [&](fz_device *device, fz_matrix matrix) { run(device, matrix, true); });
    };
    return kw_with(ctx, kw_pdf_load_filled_page(ctx, &pdf->super, page), fz_drop_page, [&](fz_page *loaded) {
        return !other ? judge(loaded, nullptr)
                      : kw_with(ctx, kw_pdf_load_filled_page(ctx, &other->super, page), fz_drop_page,
                          [&](fz_page *compared) { return judge(loaded, compared); });
    });
}

bool kw_pdf_fields_say_the_same(
    fz_context *ctx, pdf_document *one, pdf_document *other, int page, const std::vector<int> &fields)
{
    using Texts = std::array<std::string, 2>;
    return kw_with_new<Texts>(ctx, [&](Texts *texts) {
        readFields(ctx, one, page, fields, &texts->front());
        readFields(ctx, other, page, fields, &texts->back());
        return texts->front() == texts->back();
    });
}

bool kw_pdf_is_seen(fz_context *ctx, pdf_document *pdf, int page, pdf_obj *annotation)
{
    if (!pdf_dict_getp(ctx, annotation, "AP/N"))
        return false;
    return kw_with(ctx, kw_pdf_load_filled_page(ctx, &pdf->super, page), fz_drop_page, [=](fz_page *loaded) {
        bool seen = false;
        forEachAnnot(ctx, pdf_page_from_fz_page(ctx, loaded), [&](pdf_annot *one, int number, bool) {
            seen = seen
                || (number == pdf_to_num(ctx, annotation)
                    && !fz_is_empty_rect(kw_drawn_box(ctx, fz_infinite_rect, Drawn{ ctx, one })));
        });
        return seen;
    });
}
