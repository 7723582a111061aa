// Measures for callers that place things on pages, template pages, and the repair of XML namespaces.
#include "engine/fitz/text_advances.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/namespaces.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"
#include "engine/table/whole.h"

#include <cmath>
#include <numeric>

// Converts lengths at the document's own scale, as the measures below do in their own ways; a null
// document gives 0. Measuring leaves the document as it is. Hiding a template,
// kwpw_document_show_same and the repair of namespaces change what a handle holds or shows, and
// hiding a template has to throw away earlier drawings for that reason.
float kwpw_pixels_to_mm(kwpw_document *doc, float pixels) { return doc ? kwpw_mm(doc, pixels) : 0; }
float kwpw_mm_to_pixels(kwpw_document *doc, float mm) { return doc ? kwpw_px(doc, mm) : 0; }
float kwpw_mm_to_pixels_b(kwpw_document *doc, float mm) { return kwpw_mm_to_pixels(doc, mm); }

kwpw_result kwpw_measure_text(
    kwpw_document *doc, const char *text, float font_size, float *width, float *height)
{
    // Written as a negation so that NaN is refused, too. The answer is KWPW_OK with both outputs
    // untouched, so callers should set them beforehand.
    if (!doc || !text || !(font_size >= 1))
        return KWPW_OK;
    return kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        const float size = font_size * kwpw_scale(doc);
        const std::vector<float> advances = kw_text_advances(ctx, "宋体", text); // a watermark's usual font
        // The advances are parts of the font size: four of 1.0 at size 12 and scale 1 give a width
        // of 48, and the height is 14.4.
        if (width)
            *width = size * std::accumulate(advances.begin(), advances.end(), 0.0f);
        if (height)
            *height = size * 1.2f;
    });
}

kwpw_result kwpw_rotated_extent(
    kwpw_document *doc, float width, float height, float scale, float angle, float *dx, float *dy)
{
    if (!doc || !dx || !dy)
        return KWPW_BAD_ARGUMENT;
    ofd_rotated_extent(width, height, scale, angle, dx, dy);
    return KWPW_OK;
}

// The rectangle scaled by e and turned by f degrees about its centre.
kwpw_result kwpw_convert_rect(kwpw_document *doc, float x, float y, float width, float height, float e,
    float f, float *a, float *b, float *c, float *d, float *tx, float *ty)
{
    // A sum is finite only if each of its terms is, so one test covers all six numbers.
    if (!doc || !std::isfinite(x + y + width + height + e + f))
        return KWPW_BAD_ARGUMENT;
    const fz_matrix turned = fz_concat(fz_scale(e, e), fz_rotate(f));
    // Moves the centre to the origin, scales and turns there, and moves it to its place. For x 10,
    // y 20, width 4, height 2, e 2 and f 0, the centre goes to 12, 21; a and d are 2, tx is 12 - 4
    // = 8 and ty is 21 - 2 = 19.
    const fz_matrix matrix = fz_concat(fz_concat(fz_translate(-width / 2, -height / 2), turned),
        fz_translate(x + width / 2, y + height / 2));
    const struct {
        float *place, value;
    } values[] = { { a, matrix.a }, { b, matrix.b }, { c, matrix.c }, { d, matrix.d }, { tx, matrix.e },
        { ty, matrix.f } };
    for (const auto &each : values) {
        if (each.place)
            *each.place = each.value;
    }
    return KWPW_OK;
}

int kwpw_document_has_watermark(kwpw_document *doc)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    return kwpw_ask(doc, __func__, 0, &kwpw_kind::has_watermark);
}

// ---- template pages ----

static int templates(kwpw_document *doc, int **ids, int (*get)(fz_context *ctx, ofd_document *doc, int **ids))
{
    if (!doc || !ids)
        return KWPW_BAD_ARGUMENT;
    *ids = nullptr;
    // *ids is already null here, so a document without templates leaves no stray pointer.
    return kwpw_ask(doc, __func__, KWPW_NOT_PROVIDED, get, ids);
}

int kwpw_document_get_foreground_templates(kwpw_document *doc, int **ids)
{
    return templates(doc, ids, ofd_get_foreground_templates);
}

int kwpw_document_get_background_templates(kwpw_document *doc, int **ids)
{
    return templates(doc, ids, ofd_get_background_templates);
}

kwpw_result kwpw_document_set_template_hidden(kwpw_document *doc, int template_id, int hidden)
{
    if (!doc || (hidden != 0 && hidden != 1))
        return KWPW_BAD_ARGUMENT;
    // Anything but 0 is a failure. The fallback -1 sends documents that cannot do this the same
    // way.
    if (kwpw_ask(doc, __func__, -1, ofd_set_template_hidden, template_id, hidden != 0))
        return KWPW_FAILED;
    // Drawings made before still show the template as it was.
    kwpw_forget_drawings(doc);
    return KWPW_OK;
}

// The copy has a lock of its own and belongs to the caller alone.
// The same document of the package in the same version, without the layers that the user hides.
kwpw_result kwpw_document_show_same(kwpw_document *doc, kwpw_document *copy)
{
    if (!doc || !copy)
        return KWPW_BAD_ARGUMENT;
    kwpw_hand_on_damage(doc, copy);
    // The same handle, or one that is no OFD document, has no body to choose and no layers to
    // match; only the verdicts are taken over.
    if (doc == copy || !doc->ofd || !copy->ofd) {
        kwpw_take_verdicts(doc, copy);
        return KWPW_OK;
    }
    copy->doc_index = doc->doc_index;
    copy->doc_version = doc->doc_version;
    // The index and version must be set before this, and the layers are hidden only after it, when
    // the copy has its body.
    const kwpw_result result = kwpw_activate_body(copy);
    if (result == KWPW_OK)
        ofd_hide_same_layers(doc->ofd, copy->ofd);
    // Done after a failure as well.
    kwpw_take_verdicts(doc, copy);
    return result;
}

// ---- namespaces ----

kwpw_result kwpw_document_fix_namespaces(kwpw_document *doc)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    // What kwpw_ask falls back on: an editable document counts as having nothing to fix, any other
    // as not supported.
    const kwpw_result nothingToFix = kwpw_is_editable(doc) ? KWPW_OK : KWPW_NOT_PROVIDED;
    return kwpw_ask(doc, __func__, nothingToFix, ofd_fix_all_namespaces);
}

kwpw_result kwpw_document_check_namespaces(kwpw_document *doc)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    return kwpw_ask(doc, __func__, false, ofd_fixing_xml_namespace_) ? KWPW_NEEDS_REPAIR : KWPW_OK;
}
