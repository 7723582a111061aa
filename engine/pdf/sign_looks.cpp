#include "engine/pdf/sign_looks.h"

#include "crypto/ses.h"
#include "engine/fitz/alike.h"
#include "engine/fitz/below.h"
#include "engine/fitz/covered.h"
#include "engine/fitz/font_list.h"
#include "engine/fitz/share_work.h"
#include "engine/mupdf/time_limit.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/sign/seal_picture.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/letters.h"
#include "engine/pdf/names_in_drawing.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <set>
#include <utility>

namespace {

// Calls `look(page, widget)` for what the signature shows, until that answers false. It may raise.
template <class Look>
void lookAtWidgets(fz_context *ctx, pdf_document *pdf, const ofd_signature *signature, const Look &look)
{
    for (size_t i = 0; i < signature->stamps.size(); ++i) {
        if (i && signature->stamps[i].page_id == signature->stamps[i - 1].page_id)
            continue; // its widgets were all looked at
        const int number = kw_pdf_stamp_page(ctx, pdf, &signature->stamps[i]);
        fz_page *page = number > 0 ? kw_pdf_load_filled_page(ctx, &pdf->super, number - 1) : nullptr;
        bool go = true;
        fz_var(go);
        fz_try(ctx)
        {
            pdf_page *shown = page ? pdf_page_from_fz_page(ctx, page) : nullptr;
            pdf_annot *widget = shown ? pdf_first_widget(ctx, shown) : nullptr;
            for (; widget && go; widget = pdf_next_widget(ctx, widget))
                if (kw_pdf_signature_field_id(ctx, pdf_annot_obj(ctx, widget)) == signature->id
                    && !fz_is_empty_rect(pdf_bound_widget(ctx, widget)))
                    go = look(shown, number, widget);
        }
        fz_always(ctx) fz_drop_page(ctx, page);
        fz_catch(ctx) fz_rethrow(ctx);
        if (!go)
            return;
    }
}

// The same, as the file has them: without the mark of an earlier check.
template <class Look>
void forEachWidget(fz_context *ctx, pdf_document *pdf, ofd_signature *signature, const Look &look)
{
    const bool crossed = signature->crossed, doubtful = signature->doubtful;
    signature->crossed = signature->doubtful = false;
    fz_try(ctx) lookAtWidgets(ctx, pdf, signature, look);
    fz_always(ctx)
    {
        signature->crossed = crossed;
        signature->doubtful = doubtful;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// Notes where the largest picture is painted.
struct picture_finder {
    fz_device super;
    fz_matrix place;
    float area;
};

float areaOf(const fz_matrix &place) { return std::fabs(place.a * place.d - place.b * place.c); }

void notePicture(fz_context *, fz_device *device, fz_image *, fz_matrix place, float, fz_color_params)
{
    auto *finder = reinterpret_cast<picture_finder *>(device);
    if (areaOf(place) <= finder->area)
        return;
    finder->place = place;
    finder->area = areaOf(place);
}

fz_matrix findPicture(fz_context *ctx, pdf_annot *widget, fz_matrix matrix)
{
    auto *finder = fz_new_derived_device(ctx, picture_finder);
    fz_matrix place = fz_identity;
    fz_var(place);
    finder->super.fill_image = notePicture;
    finder->place = fz_make_matrix(0, 0, 0, 0, 0, 0);
    fz_try(ctx)
    {
        pdf_run_annot(ctx, widget, &finder->super, matrix, nullptr);
        fz_close_device(ctx, &finder->super);
        place = finder->place;
    }
    fz_always(ctx) fz_drop_device(ctx, &finder->super);
    fz_catch(ctx) fz_rethrow(ctx);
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
    const float side = std::max(std::hypot(place.a, place.b), std::hypot(place.c, place.d));
    matrix = kw_paper_matrix(box, std::min(most, kw_alike_side * kw_alike_side / side), &width, &height);
    place = findPicture(ctx, widget, matrix);
    const fz_rect covered = fz_transform_rect(fz_unit_rect, place);
    if (covered.x0 < -edge || covered.y0 < -edge || covered.x1 > float(width) + edge
        || covered.y1 > float(height) + edge)
        return false;
    fz_pixmap *shown = kw_new_paper(ctx, width, height), *seal = nullptr;
    bool alike = false;
    fz_var(seal);
    fz_var(alike);
    fz_try(ctx)
    {
        seal = kw_new_paper(ctx, width, height);
        kw_draw_on(
            ctx, shown, [&](fz_device *device) { pdf_run_annot(ctx, widget, device, matrix, nullptr); });
        kw_draw_on(ctx, seal, [&](fz_device *device) {
            fz_fill_image(ctx, device, picture, place, 1, fz_default_color_params);
        });
        alike = kw_is_alike(shown, seal)
            && isBlankBeside(shown, fz_irect_from_rect(fz_expand_rect(covered, edge)));
    }
    fz_always(ctx)
    {
        fz_drop_pixmap(ctx, seal);
        fz_drop_pixmap(ctx, shown);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return alike;
}

// On another thread. Who misses it draws it himself.
void drawAhead(const ses_seal &data, kw_drawn_seal *seal, int width, int height, float ratio)
{
    const kw_budget before = kw_open_budget(nullptr);
    fz_context *const ctx = kw_new_helper_context(&kwpw_allocator);
    if (!ctx)
        return;
    fz_image *picture = nullptr;
    fz_var(picture);
    fz_try(ctx)
    {
        kw_install_system_fonts(ctx); // a seal may be a little document
        picture = ofd_picture_of_seal(ctx, data);
        seal->prepare(ctx, picture, width, height, ratio);
    }
    fz_always(ctx) fz_drop_image(ctx, picture);
    fz_catch(ctx) { }
    fz_drop_context(ctx);
    kw_close_budget(before);
}

// `ahead`: the seal has not been drawn yet.
bool showsPicture(fz_context *ctx, pdf_annot *widget, kw_drawn_seal *seal, fz_image *picture, float ratio,
    const ses_seal *ahead)
{
    int width = 0, height = 0;
    const fz_matrix matrix = kw_paper_matrix(pdf_bound_widget(ctx, widget), kw_alike_side, &width, &height);
    fz_pixmap *shown = kw_new_paper(ctx, width, height);
    bool alike = false, drawn = false;
    fz_var(alike);
    fz_var(drawn);
    kw_share_work(
        ahead ? 1 : 0, [&] { drawAhead(*ahead, seal, width, height, ratio); },
        [&] {
            fz_try(ctx)
            {
                kw_draw_on(ctx, shown,
                    [&](fz_device *device) { pdf_run_annot(ctx, widget, device, matrix, nullptr); });
                drawn = true;
            }
            fz_catch(ctx) { }
        });
    if (!drawn) {
        fz_drop_pixmap(ctx, shown);
        fz_rethrow(ctx);
    }
    fz_try(ctx)
    {
        for (int turn = 0; turn < 360 && !alike; turn += 90)
            alike = seal->shows(shown, ratio, turn);
    }
    fz_always(ctx) fz_drop_pixmap(ctx, shown);
    fz_catch(ctx) fz_rethrow(ctx);
    return alike || showsWithMargins(ctx, widget, picture);
}

// What decides how a field looks. On many pages there are few looks, which are compared once.
struct Look {
    bool known = false;
    std::array<unsigned char, 32> digest = {};
};

// Whether the form draws with nothing but what it has itself: the rest comes from its page.
bool standsAlone(fz_context *ctx, pdf_obj *form, int deepest)
{
    pdf_obj *const resources = pdf_dict_get(ctx, form, PDF_NAME(Resources)),
                   *const drawings = pdf_dict_get(ctx, resources, PDF_NAME(XObject));
    if (!resources || !deepest || !pdf_is_stream(ctx, form))
        return false;
    const auto isElsewhere = [&](const char *name) {
        for (int i = 0; i < pdf_dict_len(ctx, resources); ++i)
            if (pdf_dict_gets(ctx, pdf_dict_get_val(ctx, resources, i), name))
                return false;
        return true;
    };
    bool alone = kw_with(ctx, pdf_load_stream(ctx, form), fz_drop_buffer,
        [&](fz_buffer *bytes) { return !kw_pdf_find_names(ctx, bytes, isElsewhere); });
    for (int i = 0; i < pdf_dict_len(ctx, drawings) && alone; ++i) {
        pdf_obj *const drawing = pdf_dict_get_val(ctx, drawings, i);
        alone = pdf_name_eq(ctx, pdf_dict_get(ctx, drawing, PDF_NAME(Subtype)), PDF_NAME(Image))
            || standsAlone(ctx, drawing, deepest - 1);
    }
    // Patterns, masks and letters may be drawings, too.
    return alone && !pdf_dict_get(ctx, resources, PDF_NAME(Pattern))
        && !kw_pdf_is_below(ctx, resources, [ctx](pdf_obj *object) {
               return pdf_is_dict(ctx, object)
                   && (pdf_dict_get(ctx, object, PDF_NAME(CharProcs))
                       || pdf_dict_get(ctx, object, PDF_NAME(G)));
           });
}

Look lookOf(fz_context *ctx, pdf_annot *widget)
{
    const int deepest = 4; // forms within each other, as Acrobat writes them
    Look look;
    pdf_page *const page = pdf_annot_page(ctx, widget);
    pdf_obj *const field = pdf_annot_obj(ctx, widget), *const content = pdf_dict_getp(ctx, field, "AP/N");
    if (!standsAlone(ctx, content, deepest))
        return look;
    const fz_rect box = pdf_bound_widget(ctx, widget);
    const float size[2] = { box.x1 - box.x0, box.y1 - box.y0 };
    const int numbers[3] = { pdf_dict_get_int(ctx, field, PDF_NAME(F)),
        pdf_to_num(ctx, pdf_dict_get(ctx, field, PDF_NAME(OC))),
        pdf_to_int(ctx, pdf_dict_get_inheritable(ctx, page->obj, PDF_NAME(Rotate))) };
    size_t length = 0;
    char *head = nullptr;
    fz_buffer *bytes = nullptr;
    fz_var(head);
    fz_var(bytes);
    fz_try(ctx)
    {
        head = pdf_sprint_obj(ctx, nullptr, 0, &length, pdf_resolve_indirect_chain(ctx, content), 1, 0);
        bytes = pdf_load_stream(ctx, content);
        fz_sha256 digest;
        fz_sha256_init(&digest);
        fz_sha256_update(&digest, reinterpret_cast<const unsigned char *>(size), sizeof size);
        fz_sha256_update(&digest, reinterpret_cast<const unsigned char *>(numbers), sizeof numbers);
        fz_sha256_update(&digest, reinterpret_cast<const unsigned char *>(head), length);
        fz_sha256_update(&digest, bytes->data, bytes->len);
        fz_sha256_final(&digest, look.digest.data());
        look.known = true;
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, bytes);
        fz_free(ctx, head);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return look;
}

// Whether a picture on the page passes for the seal, under a stroke or two of it.
bool isOutweighed(fz_context *ctx, pdf_page *page, fz_rect box, kw_drawn_seal *seal, float ratio)
{
    const auto slim = [](float w, float h) { return std::min(w, h) / std::max(w, h); };
    const double ink = seal->ink();
    if (ink >= kw_dense_seal || slim(box.x1 - box.x0, box.y1 - box.y0) < slim(ratio, 1) * kw_narrow_strip)
        return false;
    int width = 0, height = 0;
    const fz_matrix matrix = kw_paper_matrix(box, kw_alike_side, &width, &height);
    return kw_with(ctx, kw_new_paper(ctx, width, height), fz_drop_pixmap, [&](fz_pixmap *below) {
        kw_draw_on(ctx, below, [&](fz_device *device) {
            pdf_run_page_contents(ctx, page, device, matrix, nullptr);
            pdf_run_page_annots(ctx, page, device, matrix, nullptr);
        });
        return kw_coloured_ink(below) > ink;
    });
}

float sizeOf(fz_rect box) { return fz_is_empty_rect(box) ? 0 : (box.x1 - box.x0) * (box.y1 - box.y0); }

// Other fields may lie over the seal, with another picture.
bool isCovered(fz_context *ctx, pdf_annot *widget)
{
    const fz_rect box = pdf_bound_widget(ctx, widget);
    int width = 0, height = 0;
    const fz_matrix matrix = kw_paper_matrix(box, kw_alike_side, &width, &height);
    bool any = false, mostOfIt = false;
    for (pdf_annot *above = pdf_next_widget(ctx, widget); above; above = pdf_next_widget(ctx, above)) {
        const fz_rect both = fz_intersect_rect(box, pdf_bound_widget(ctx, above));
        any = any || !fz_is_empty_rect(both);
        mostOfIt = mostOfIt || sizeOf(both) > 0.5f * sizeOf(box);
    }
    if (!any)
        return false;
    fz_pixmap *pixels = kw_new_paper(ctx, width, height), *paper = nullptr, *seal = nullptr;
    bool covered = false;
    fz_var(paper);
    fz_var(seal);
    fz_var(covered);
    fz_try(ctx)
    {
        paper = fz_clone_pixmap(ctx, pixels);
        kw_draw_on(
            ctx, pixels, [&](fz_device *device) { pdf_run_annot(ctx, widget, device, matrix, nullptr); });
        seal = fz_clone_pixmap(ctx, pixels);
        for (pdf_annot *above = pdf_next_widget(ctx, widget); above; above = pdf_next_widget(ctx, above))
            kw_draw_on(
                ctx, pixels, [&](fz_device *device) { pdf_run_annot(ctx, above, device, matrix, nullptr); });
        // Seals may touch each other. But they look much alike: one that lies over another hides a few
        // strokes.
        const int hidden = kw_count_hidden(seal, pixels), ink = kw_count_hidden(seal, paper);
        covered = hidden * 4 > ink || (mostOfIt && hidden * 100 > ink);
    }
    fz_always(ctx)
    {
        fz_drop_pixmap(ctx, seal);
        fz_drop_pixmap(ctx, paper);
        fz_drop_pixmap(ctx, pixels);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return covered;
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
        [&](fz_device *device, fz_matrix matrix) { pdf_run_annot(ctx, widget, device, matrix, nullptr); },
        [](const fz_pixmap *before, const fz_pixmap *after) {
            return kw_count_hidden(before, after) + countHiddenLights(before, after) >= fewest;
        });
}

bool isSeen(fz_context *ctx, pdf_annot *annot)
{
    return !fz_is_empty_rect(kw_drawn_box(ctx, fz_infinite_rect,
        [&](fz_device *device, fz_matrix matrix) { pdf_run_annot(ctx, annot, device, matrix, nullptr); }));
}

pdf_annot *findAnnot(fz_context *ctx, pdf_page *page, pdf_obj *annotation)
{
    const int number = pdf_to_num(ctx, annotation);
    pdf_annot *annot = pdf_first_widget(ctx, page);
    while (annot && pdf_to_num(ctx, pdf_annot_obj(ctx, annot)) != number)
        annot = pdf_next_widget(ctx, annot);
    if (annot)
        return annot;
    annot = pdf_first_annot(ctx, page);
    while (annot && pdf_to_num(ctx, pdf_annot_obj(ctx, annot)) != number)
        annot = pdf_next_annot(ctx, annot);
    return annot;
}

bool isListed(fz_context *ctx, pdf_annot *annot, const std::vector<int> &numbers)
{
    return std::count(numbers.begin(), numbers.end(), pdf_to_num(ctx, pdf_annot_obj(ctx, annot)));
}

void runWidgets(fz_context *ctx, pdf_page *page, fz_device *device, fz_matrix matrix,
    const std::vector<int> &numbers, bool listed)
{
    for (pdf_annot *widget = pdf_first_widget(ctx, page); widget; widget = pdf_next_widget(ctx, widget))
        if (isListed(ctx, widget, numbers) == listed)
            pdf_run_annot(ctx, widget, device, matrix, nullptr);
}

// Leaves only what this page shows, too.
void lighten(fz_context *ctx, pdf_page *page, fz_device *device, fz_matrix matrix)
{
    const float white = 1;
    const fz_rect box = fz_transform_rect(pdf_bound_page(ctx, page), matrix);
    fz_begin_group(ctx, device, box, nullptr, 1, 0, FZ_BLEND_LIGHTEN, 1);
    fz_path *path = fz_new_path(ctx);
    fz_try(ctx)
    {
        fz_rectto(ctx, path, box.x0, box.y0, box.x1, box.y1);
        fz_fill_path(
            ctx, device, path, 0, fz_identity, fz_device_gray(ctx), &white, 1, fz_default_color_params);
    }
    fz_always(ctx) fz_drop_path(ctx, path);
    fz_catch(ctx) fz_rethrow(ctx);
    pdf_run_page_contents(ctx, page, device, matrix, nullptr);
    pdf_run_page_widgets(ctx, page, device, matrix, nullptr);
    fz_end_group(ctx, device);
}

void readText(fz_context *ctx, pdf_annot *annot, std::string *text)
{
    const auto letters = new kw_letters;
    fz_device *device = nullptr;
    fz_var(device);
    fz_try(ctx)
    {
        device = kw_new_letter_device(ctx, letters);
        pdf_run_annot(ctx, annot, device, fz_identity, nullptr);
        fz_close_device(ctx, device);
        for (const kw_letter &letter : letters->all)
            if (letter.code > ' ')
                *text += std::to_string(letter.code) + ' ';
    }
    fz_always(ctx)
    {
        fz_drop_device(ctx, device);
        delete letters;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

// One after the other, with a line's end behind each.
void readFields(
    fz_context *ctx, pdf_document *pdf, int page, const std::vector<int> &fields, std::string *text)
{
    kw_with(ctx, kw_pdf_load_filled_page(ctx, &pdf->super, page), fz_drop_page, [&](fz_page *loaded) {
        pdf_annot *widget = pdf_first_widget(ctx, pdf_page_from_fz_page(ctx, loaded));
        for (; widget; widget = pdf_next_widget(ctx, widget)) {
            if (!isListed(ctx, widget, fields))
                continue;
            readText(ctx, widget, text);
            *text += '\n';
        }
    });
}

float ratioOf(const ses_seal &seal, const fz_image *picture)
{
    return seal.width > 0 && seal.height > 0 ? float(seal.width) / float(seal.height)
                                             : float(picture->w) / float(picture->h);
}

bool showsOnly(fz_context *ctx, pdf_document *pdf, ofd_signature *signature, const ses_seal &seal)
{
    fz_image *picture = ofd_picture_of_seal(ctx, seal);
    auto *const compared = new std::set<std::array<unsigned char, 32>>; // and found to show the seal
    auto *const drawn = new kw_drawn_seal(ctx, picture);
    const ses_seal *ahead = &seal;
    bool shows = true;
    fz_var(shows);
    fz_try(ctx)
    {
        const float ratio = ratioOf(seal, picture);
        forEachWidget(ctx, pdf, signature, [&](pdf_page *page, int, pdf_annot *widget) {
            const Look look = lookOf(ctx, widget);
            const bool isNew = !look.known || compared->insert(look.digest).second;
            return shows = (!isNew
                               || showsPicture(
                                   ctx, widget, drawn, picture, ratio, std::exchange(ahead, nullptr)))
                && !isCovered(ctx, widget)
                && !isOutweighed(ctx, page, pdf_bound_widget(ctx, widget), drawn, ratio);
        });
    }
    fz_always(ctx)
    {
        delete drawn;
        delete compared;
        fz_drop_image(ctx, picture);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return shows;
}

} // namespace

kw_finding<bool> kw_pdf_shows_seal(
    fz_context *ctx, pdf_document *pdf, ofd_signature *signature, const std::string &seal)
{
    ses_seal read;
    if (!ses_read_seal(der_from(seal), &read) || !read.picture.size)
        return { true, nullptr };
    return kw_find_out(
        ctx, "what a signature shows", false, [&] { return showsOnly(ctx, pdf, signature, read); });
}

// What else the check asks, signing sees to.
bool kw_pdf_would_show_seal(fz_context *ctx, pdf_document *pdf, const ofd_sign_request &request)
{
    ses_seal seal;
    if (!ses_read_seal(der_from(request.seal), &seal) || !seal.picture.size)
        return true;
    return kw_find_out(ctx, "what a new seal will show", false, [&] {
        fz_image *const picture = ofd_picture_of_seal(ctx, seal);
        auto *const drawn = new kw_drawn_seal(ctx, picture);
        pdf_page *page = nullptr;
        bool shows = true;
        fz_var(page);
        fz_var(shows);
        fz_try(ctx)
        {
            for (size_t i = 0; i < request.stamps.size() && shows && drawn->ink() < kw_dense_seal; ++i) {
                page = pdf_load_page(ctx, pdf, request.stamps[i].page_id - 1);
                shows = !isOutweighed(ctx, page, ofd_box_rect(ofd_stamp_shown_box(&request.stamps[i])), drawn,
                    ratioOf(seal, picture));
                fz_drop_page(ctx, &page->super);
                page = nullptr;
            }
        }
        fz_always(ctx)
        {
            fz_drop_page(ctx, page ? &page->super : nullptr);
            delete drawn;
            fz_drop_image(ctx, picture);
        }
        fz_catch(ctx) fz_rethrow(ctx);
        return shows;
    }).value;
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
    fz_page *loaded = kw_pdf_load_filled_page(ctx, &pdf->super, page), *compared = nullptr;
    bool covered = false;
    fz_var(compared);
    fz_var(covered);
    fz_try(ctx)
    {
        pdf_page *shown = pdf_page_from_fz_page(ctx, loaded);
        compared = other ? kw_pdf_load_filled_page(ctx, &other->super, page) : nullptr;
        covered = kw_is_covered(
            ctx, fz_bound_page(ctx, loaded),
            [&](fz_device *device, fz_matrix matrix) {
                pdf_run_page_contents(ctx, shown, device, matrix, nullptr);
                runWidgets(ctx, shown, device, matrix, annots, false);
                if (compared)
                    lighten(ctx, pdf_page_from_fz_page(ctx, compared), device, matrix);
            },
            [&](fz_device *device, fz_matrix matrix) {
                for (pdf_annot *one = pdf_first_annot(ctx, shown); one; one = pdf_next_annot(ctx, one))
                    if (isListed(ctx, one, annots))
                        pdf_run_annot(ctx, one, device, matrix, nullptr);
                runWidgets(ctx, shown, device, matrix, annots, true);
            });
    }
    fz_always(ctx)
    {
        fz_drop_page(ctx, compared);
        fz_drop_page(ctx, loaded);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return covered;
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
        pdf_annot *annot = findAnnot(ctx, pdf_page_from_fz_page(ctx, loaded), annotation);
        return annot && isSeen(ctx, annot);
    });
}
