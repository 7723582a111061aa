/*
 * Decides whether an annotation shows for a use, and draws its appearance with the parser for page
 * content. Drawing borrows the run context of the page: the root matrix and the seal image are
 * replaced for the time being and put back even after an error. Only OFD_ERROR_TRY_LATER reaches
 * the caller; other errors become a warning, so one broken annotation does not stop the page.
 */
#include "engine/ofd/run/annot_run.h"

#include "engine/ofd/read/values.h"
#include "engine/ofd/run/page_run.h"

#include <cstring>
#include <strings.h>

bool ofd_annot_is_shown(const ofd_annot *annot, const char *usage, int parts)
{
    const bool shown = !ofd_is_false(fz_xml_att(annot->element, "Visible"));
    if (annot->hidden)
        return false;
    // For uses other than printing, only the hidden flag and Visible count; parts are not looked
    // at.
    if (strcmp(usage, "Print"))
        return shown;
    const char *subtype = fz_xml_att(annot->element, "Subtype");
    // The reverse of the others: a RectMask prints when Visible is false, and only if the print
    // masks are asked for.
    if (subtype && !strcmp(subtype, "RectMask"))
        return parts & PART_PRINT_MASKS && !shown;
    // For a mask either of the two parts is enough.
    const int own = ofd_annot_is_mask(annot) ? PART_ANNOTS | PART_PRINT_MASKS : ofd_annot_print_part(annot);
    return parts & own && shown && annot->print;
}

// Marks on text and stamps let the page shine through unless they say otherwise.
static int blendOf(const ofd_annot *annot)
{
    const int own = ofd_annot_get_blend_mode(annot);
    const char *type = fz_xml_att(annot->element, "Type"), *subtype = fz_xml_att(annot->element, "Subtype");
    // A blend mode of the annotation's own goes before its type; 1 is multiply, any other is
    // normal.
    if (own >= 0 || !type)
        return own == 1 ? FZ_BLEND_MULTIPLY : FZ_BLEND_NORMAL;
    ofd_xml *first = fz_xml_down(ofd_annot_appearance(annot));
    bool multiply = !strcasecmp(type, "Highlight");
    if (!strcasecmp(type, "Watermark"))
        multiply = !subtype || strcmp(subtype, "None");
    else if (!strcasecmp(type, "Stamp"))
        multiply = !subtype
            || !((!strcmp(subtype, "None") && fz_xml_is_tag(first, "TextObject"))
                || (!strcmp(subtype, "PDFWidgetSign") && fz_xml_is_tag(first, "CompositeObject")));
    return multiply ? FZ_BLEND_MULTIPLY : FZ_BLEND_NORMAL;
}

void ofd_run_annot(fz_context *ctx, ofd_annot *annot, ofd_run_context *run)
{
    ofd_xml *appearance = ofd_annot_appearance(annot);
    const fz_rect area = ofd_annot_drawn_area(annot);
    if (!appearance || fz_is_empty_rect(area))
        return;

    const fz_matrix page = run->root;
    fz_image *const seal = run->seal;
    ofd_gsave(ctx, run);
    fz_try(ctx)
    {
        ofd_gstate *state = ofd_state(run);
        // The appearance counts from the corner of its area: with an area at 10, 20 its origin
        // lands on 10, 20 of the page. The area itself is in page coordinates, so the clip below
        // uses the unshifted matrix.
        run->root = fz_pre_translate(page, area.x0, area.y0);
        run->seal = annot->seal;
        state->matrix = state->position = run->root;
        state->clip = fz_transform_rect(area, page);
        state->blend = annot->page->doc->run_flags & RUN_UNBLENDED ? int(FZ_BLEND_NORMAL) : blendOf(annot);
        ofd_parse_children(ctx, annot->page->doc, annot->page, run, appearance);
    }
    fz_always(ctx)
    {
        run->root = page;
        run->seal = seal;
        ofd_grestore(ctx, run);
    }
    fz_catch(ctx)
    {
        if (ofd_caught(ctx) == OFD_ERROR_TRY_LATER)
            fz_rethrow(ctx);
        fz_warn(ctx, "[ofd_run_annot_with_usage] error:%s", fz_caught_message(ctx));
    }
}
