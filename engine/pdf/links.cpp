/*
 * Turns the links of PDF files, packages and other documents into chains of ofd_action, and writes
 * such actions and destinations back into PDF dictionaries. Reading starts at kw_link_actions,
 * which splits by the kind of page; writing ends in kw_pdf_put_dest or in an address. Two
 * conventions meet here and have to be converted at every crossing: ofd_dest counts pages from 1
 * and zoom as a factor, fz_link_dest counts pages from 0 and zoom in percent. Places are kept as
 * the page is shown, and fromShown takes them into the page's own space when they are written.
 */
#include "engine/pdf/links.h"

#include "engine/ofd/read/actions.h"
#include "engine/ofd/read/outline.h"
#include "engine/ofd/read/page.h"
#include "engine/mupdf/open_pages.h"
#include "engine/pdf/attachments.h"
#include "engine/pdf/copy_fields.h"

#include <algorithm>
#include <cmath>

namespace {

// Read both ways: newAction looks up the name by type, linkDest the type by name. "Fit", "FitH"
// and "FitV" stand here twice, and linkDest takes the first, so the plain types have to stay
// before the FIT_B ones.
const struct {
    fz_link_dest_type type;
    const char *name;
} fits[] = { { FZ_LINK_DEST_XYZ, "XYZ" }, { FZ_LINK_DEST_FIT, "Fit" }, { FZ_LINK_DEST_FIT_H, "FitH" },
    { FZ_LINK_DEST_FIT_V, "FitV" }, { FZ_LINK_DEST_FIT_R, "FitR" }, { FZ_LINK_DEST_FIT_B, "Fit" },
    { FZ_LINK_DEST_FIT_BH, "FitH" }, { FZ_LINK_DEST_FIT_BV, "FitV" } };

// MuPDF leaves coordinates that a destination doesn't set as NaN, which would spread through the
// sums below and into the written numbers.
float orZero(float value) { return std::isfinite(value) ? value : 0; }

// MuPDF answers 100 % for "keep the zoom" too, and hardly a link means anything else.
float zoomOf(const fz_link_dest &place)
{
    // Percent becomes a factor, and 0 means that the zoom is kept: 150 gives 1.5, while 100, 0 and
    // NaN give 0.
    const float zoom = orZero(place.zoom);
    return zoom == 100 ? 0 : zoom / 100;
}

// A null place makes an action for the link's address; otherwise `page` is the number from 1. The
// caller owns the result.
ofd_action *newAction(const fz_link *link, const fz_link_dest *place, int page)
{
    ofd_action *action = new ofd_action;
    action->event = KWPW_EVENT_CLICK;
    action->area = link->rect;
    if (!place) {
        action->kind = KWPW_ACTION_URI;
        action->uri = link->uri;
        return action;
    }
    action->kind = KWPW_ACTION_GOTO;
    for (const auto &fit : fits)
        if (fit.type == place->type)
            action->dest.type = fit.name;
    action->dest.page_id = page;
    action->dest.left = orZero(place->x);
    action->dest.top = orZero(place->y);
    // The size becomes a far edge, which linkDest turns back into a size: left 50 and width 100
    // give right 150.
    action->dest.right = action->dest.left + orZero(place->w);
    action->dest.bottom = action->dest.top + orZero(place->h);
    action->dest.zoom = zoomOf(*place);
    return action;
}

// Files that are pinned to the page open like those that links lead to.
void addPins(fz_context *ctx, pdf_page *page, ofd_action **end)
{
    for (pdf_annot *pin = pdf_first_annot(ctx, page); pin; pin = pdf_next_annot(ctx, pin)) {
        pdf_obj *const annot = pdf_annot_obj(ctx, pin), *const file = pdf_dict_get(ctx, annot, PDF_NAME(FS));
        // The number by which the attachment is found again: that of the file specification, or of
        // the annotation when the specification is written directly inside it. With 0 there would
        // be nothing to find it by, so such a pin is skipped.
        const int id = pdf_to_num(ctx, pdf_is_indirect(ctx, file) ? file : annot);
        if (!kw_pdf_is_pin(ctx, annot) || !id
            || pdf_annot_flags(ctx, pin) & (PDF_ANNOT_IS_HIDDEN | PDF_ANNOT_IS_NO_VIEW))
            continue;
        const fz_rect area = pdf_bound_annot(ctx, pin);
        *end = new ofd_action;
        (*end)->kind = KWPW_ACTION_GOTOA;
        (*end)->event = KWPW_EVENT_CLICK;
        (*end)->area = area;
        (*end)->attach_id = id;
        end = &(*end)->next;
    }
}

ofd_action *linksOf(fz_context *ctx, fz_document *doc, fz_page *page)
{
    // `end` points to the pointer that gets the next action, so an empty chain needs no case of
    // its own, and `first` holds all that was made so far when an error has to drop it.
    ofd_action *first = nullptr, **end = &first;
    pdf_page *const own = pdf_page_from_fz_page(ctx, page);
    fz_link *links = own ? kw_pdf_load_links(ctx, own) : fz_load_links(ctx, page);
    fz_var(first);
    fz_try(ctx)
    {
        for (const fz_link *link = links; link; link = link->next) {
            if (!link->uri)
                continue;
            if (fz_is_external_link(ctx, link->uri)) {
                *end = newAction(link, nullptr, 0);
            } else {
                const fz_link_dest place = fz_resolve_link_dest(ctx, doc, link->uri);
                // Chapter and page become one number from 0; it is negative when the link leads to
                // no page, and the link is then left out.
                const int number = fz_page_number_from_location(ctx, doc, place.loc);
                if (number < 0)
                    continue;
                *end = newAction(link, &place, number + 1);
            }
            end = &(*end)->next;
        }
        if (own)
            addPins(ctx, own, end);
    }
    fz_always(ctx) fz_drop_link(ctx, links);
    fz_catch(ctx)
    {
        ofd_drop_actions(ctx, first);
        fz_rethrow(ctx);
    }
    return first;
}

// A copy that names pages by their numbers; null when the action leads to no page, address or attachment.
ofd_action *copyOf(fz_context *ctx, ofd_document *doc, const ofd_action &action, fz_rect area)
{
    // The new action stands alone: `next` isn't taken over, as linksOfPackage builds its own
    // chain.
    ofd_action *copy = new ofd_action;
    copy->kind = action.kind;
    copy->event = KWPW_EVENT_CLICK;
    copy->area = area;
    copy->uri = action.uri;
    copy->attach_id = action.attach_id;
    copy->dest = kw_shown_dest(ctx, doc, action.dest);
    if ((copy->kind == KWPW_ACTION_GOTO && copy->dest.page_id > 0)
        || (copy->kind == KWPW_ACTION_URI && !copy->uri.empty())
        || (copy->kind == KWPW_ACTION_GOTOA && copy->attach_id > 0))
        return copy;
    delete copy;
    return nullptr;
}

ofd_action *linksOfPackage(fz_context *ctx, ofd_page *page)
{
    ofd_action *const found = ofd_page_actions(ctx, page);
    ofd_action *first = nullptr, **end = &first;
    for (const ofd_action *action = found; action; action = action->next) {
        // An action with several regions becomes one action for each, as the result has a single
        // area: three regions give three actions. One without regions still gives one, with its
        // own area.
        const size_t areas = std::max(size_t(1), action->regions.size());
        for (size_t i = 0; i < areas; ++i) {
            *end = copyOf(
                ctx, page->doc, *action, action->regions.empty() ? action->area : action->regions[i]);
            // After a null copy `end` stays, and the next copy fills the same place.
            if (*end)
                end = &(*end)->next;
        }
    }
    ofd_drop_actions(ctx, found);
    return first;
}

// MuPDF's matrix leads from the page's own space, with y upwards, to the page as shown, with y
// downwards and any turn applied; this is the way back. On an upright page 842 points high whose
// box starts at 0, y 100 becomes 742.
fz_matrix fromShown(fz_context *ctx, pdf_obj *page)
{
    fz_rect box;
    fz_matrix shown;
    pdf_page_obj_transform(ctx, page, &box, &shown);
    return fz_invert_matrix(shown);
}

// The reverse of newAction: page_id 3 becomes page 2, and zoom 1.5 becomes 150.
fz_link_dest linkDest(const ofd_dest &dest)
{
    fz_link_dest place = fz_make_link_dest_xyz(0, dest.page_id - 1, dest.left, dest.top, dest.zoom * 100);
    for (const auto &fit : fits)
        if (dest.type == fit.name && place.type == FZ_LINK_DEST_XYZ)
            place.type = fit.type;
    place.w = dest.right - dest.left;
    place.h = dest.bottom - dest.top;
    return place;
}

} // namespace

ofd_dest kw_shown_dest(fz_context *ctx, ofd_document *doc, const ofd_dest &dest)
{
    // Worked on as a copy, since the place may belong to the document. The page's ID is replaced
    // last, because ofd_shown_place is given the destination with the ID still in it.
    ofd_dest copy = *ofd_place_of(ctx, doc, dest);
    const fz_rect shown = ofd_shown_place(ctx, doc, &copy);
    copy.left = shown.x0;
    copy.top = shown.y0;
    copy.right = shown.x1;
    copy.bottom = shown.y1;
    copy.page_id = ofd_page_number_from_id(doc, copy.page_id);
    return copy;
}

// The caller frees the chain with ofd_drop_actions.
ofd_action *kw_link_actions(fz_context *ctx, fz_document *doc, fz_page *page)
{
    ofd_page *own = ofd_page_from_fz_page(page);
    return own ? linksOfPackage(ctx, own) : linksOf(ctx, doc, page);
}

pdf_obj *kw_pdf_add_link(fz_context *ctx, pdf_document *pdf, pdf_obj *page)
{
    pdf_obj *annots = kw_pdf_ensure_array(ctx, page, PDF_NAME(Annots));
    pdf_obj *link = pdf_add_new_dict(ctx, pdf, 6);
    fz_try(ctx)
    {
        pdf_dict_put(ctx, link, PDF_NAME(Type), PDF_NAME(Annot));
        pdf_dict_put(ctx, link, PDF_NAME(Subtype), PDF_NAME(Link));
        pdf_obj *border = pdf_dict_put_array(ctx, link, PDF_NAME(Border), 3); // none is drawn
        for (int i = 0; i < 3; ++i)
            pdf_array_push_int(ctx, border, 0);
        // Added last, so that a failure above leaves no half-made annotation on the page. The
        // array holds its own reference; the one returned is the caller's.
        pdf_array_push(ctx, annots, link);
    }
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, link);
        fz_rethrow(ctx);
    }
    return link;
}

void kw_pdf_place_link(fz_context *ctx, pdf_obj *page, pdf_obj *link, fz_rect area)
{
    // The transformed rectangle has its sides in order again, though y is turned over: on an
    // upright page 842 points high, y 20 to 40 becomes 802 to 822.
    pdf_dict_put_rect(ctx, link, PDF_NAME(Rect), fz_transform_rect(area, fromShown(ctx, page)));
}

// Every kind but KWPW_ACTION_GOTO is written as an address, so those need one in `uri`. A page
// destination needs a page_id that exists in `pdf`.
void kw_pdf_aim_link(fz_context *ctx, pdf_document *pdf, pdf_obj *link, const ofd_action *action)
{
    if (action->kind == KWPW_ACTION_GOTO)
        return kw_pdf_put_dest(ctx, pdf, link, linkDest(action->dest));
    pdf_dict_del(ctx, link, PDF_NAME(Dest)); // it would win over the action
    pdf_obj *address = pdf_dict_put_dict(ctx, link, PDF_NAME(A), 2);
    pdf_dict_put(ctx, address, PDF_NAME(S), PDF_NAME(URI));
    pdf_dict_put_text_string(ctx, address, PDF_NAME(URI), action->uri.c_str());
}

void kw_pdf_add_links(fz_context *ctx, pdf_document *pdf, int page, const ofd_action *first)
{
    pdf_obj *object = pdf_lookup_page_obj(ctx, pdf, page);
    for (const ofd_action *action = first; action; action = action->next) {
        // An empty area can't be clicked on.
        if (action->kind == KWPW_ACTION_NONE || fz_is_empty_rect(action->area))
            continue;
        pdf_obj *link = kw_pdf_add_link(ctx, pdf, object);
        fz_try(ctx)
        {
            kw_pdf_place_link(ctx, object, link, action->area);
            kw_pdf_aim_link(ctx, pdf, link, action);
        }
        fz_always(ctx) pdf_drop_obj(ctx, link);
        fz_catch(ctx) fz_rethrow(ctx);
    }
}

void kw_pdf_pin_file(fz_context *ctx, pdf_document *pdf, int page, fz_rect area, pdf_obj *file)
{
    pdf_obj *object = pdf_lookup_page_obj(ctx, pdf, page), *pin = nullptr, *looks = nullptr;
    fz_buffer *nothing = fz_new_buffer(ctx, 1); // the page shows already what to click on
    fz_var(pin);
    fz_var(looks);
    fz_try(ctx)
    {
        pin = kw_pdf_add_link(ctx, pdf, object);
        kw_pdf_place_link(ctx, object, pin, area);
        // Replaces the subtype that kw_pdf_add_link has set; the border and place are used as they
        // are.
        pdf_dict_put(ctx, pin, PDF_NAME(Subtype), PDF_NAME(FileAttachment));
        pdf_dict_put(ctx, pin, PDF_NAME(FS), file);
        // An empty appearance of the area's size. Without one, viewers draw an icon of their own
        // over the page.
        looks = pdf_new_xobject(
            ctx, pdf, { 0, 0, area.x1 - area.x0, area.y1 - area.y0 }, fz_identity, nullptr, nothing);
        pdf_dict_put(ctx, pdf_dict_put_dict(ctx, pin, PDF_NAME(AP), 1), PDF_NAME(N), looks);
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, nothing);
        pdf_drop_obj(ctx, looks);
        pdf_drop_obj(ctx, pin);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

pdf_obj *kw_pdf_held_dest(fz_context *ctx, pdf_obj *holder)
{
    // Dest is asked first, as it goes before the action. The result is borrowed from the holder.
    if (pdf_obj *dest = pdf_dict_get(ctx, holder, PDF_NAME(Dest)))
        return dest;
    pdf_obj *action = pdf_dict_get(ctx, holder, PDF_NAME(A));
    const bool isGoto = pdf_name_eq(ctx, pdf_dict_get(ctx, action, PDF_NAME(S)), PDF_NAME(GoTo));
    return isGoto ? pdf_dict_get(ctx, action, PDF_NAME(D)) : nullptr;
}

pdf_obj *kw_pdf_dest_page(fz_context *ctx, pdf_document *pdf, pdf_obj *dest)
{
    // A named destination is looked up first; what it gives may be the array itself or a
    // dictionary with the array under D. A page given as a number instead of an object yields
    // null.
    if (pdf_is_name(ctx, dest) || pdf_is_string(ctx, dest))
        dest = pdf_lookup_dest(ctx, pdf, dest);
    if (pdf_is_dict(ctx, dest))
        dest = pdf_dict_get(ctx, dest, PDF_NAME(D));
    pdf_obj *page = pdf_array_get(ctx, dest, 0);
    return pdf_is_dict(ctx, page) ? page : nullptr;
}

fz_link_dest kw_pdf_read_dest(fz_context *ctx, pdf_document *pdf, pdf_obj *dest)
{
    fz_link_dest place = fz_make_link_dest_none();
    char *uri = nullptr;
    fz_var(uri);
    fz_try(ctx)
    {
        // MuPDF resolves destinations from its own link text, so the object is turned into that
        // first. A null destination gives no text and leaves the place at none.
        uri = dest ? pdf_parse_link_dest(ctx, pdf, dest) : nullptr;
        if (uri)
            place = pdf_resolve_link_dest(ctx, pdf, uri);
    }
    fz_always(ctx) fz_free(ctx, uri);
    fz_catch(ctx)
    {
        // Want of memory and the like must not pass for a missing page.
        if (fz_caught(ctx) != FZ_ERROR_GENERIC)
            fz_rethrow(ctx);
        fz_warn(ctx, "a link leads to no page: %s", fz_caught_message(ctx)); // such as one that was deleted
        place = fz_make_link_dest_none();
    }
    return place;
}

void kw_pdf_put_dest(fz_context *ctx, pdf_document *pdf, pdf_obj *holder, fz_link_dest place)
{
    // Looked up before the holder is touched: when there is no such page, the error leaves the old
    // destination in place.
    pdf_obj *page = pdf_lookup_page_obj(ctx, pdf, place.loc.page);
    const fz_matrix matrix = fromShown(ctx, page);
    // An open coordinate becomes the left or top edge of the page as shown.
    const float x = orZero(place.x), y = orZero(place.y);
    const fz_point corner = fz_transform_point_xy(x, y, matrix);
    pdf_dict_del(ctx, holder, PDF_NAME(Dest)); // it would win over the action
    pdf_obj *action = pdf_dict_put_dict(ctx, holder, PDF_NAME(A), 2);
    pdf_dict_put(ctx, action, PDF_NAME(S), PDF_NAME(GoTo));
    pdf_obj *dest = pdf_dict_put_array(ctx, action, PDF_NAME(D), 6);
    pdf_array_push(ctx, dest, page);
    const bool across = place.type == FZ_LINK_DEST_FIT_H || place.type == FZ_LINK_DEST_FIT_BH;
    if (place.type == FZ_LINK_DEST_FIT || place.type == FZ_LINK_DEST_FIT_B) {
        pdf_array_push(ctx, dest, PDF_NAME(Fit));
    } else if (place.type == FZ_LINK_DEST_FIT_R) {
        // The transformed sides come out as left, bottom, right and top, the order that FitR
        // takes.
        const fz_rect shown = { x, y, x + orZero(place.w), y + orZero(place.h) };
        const fz_rect area = fz_transform_rect(shown, matrix);
        pdf_array_push(ctx, dest, PDF_NAME(FitR));
        for (const float side : { area.x0, area.y0, area.x1, area.y1 })
            pdf_array_push_real(ctx, dest, side);
    } else if (across || place.type == FZ_LINK_DEST_FIT_V || place.type == FZ_LINK_DEST_FIT_BV) {
        // On a page turned by 90 degrees a line that is shown across runs upwards in the page's
        // own space. So FIT_H there becomes FitV with corner.x, and FIT_V becomes FitH with
        // corner.y; on an upright page both keep their names.
        const bool upright = matrix.b == 0; // else the page is turned, and its lines with it
        pdf_array_push(ctx, dest, across == upright ? PDF_NAME(FitH) : PDF_NAME(FitV));
        pdf_array_push_real(ctx, dest, across == upright ? corner.y : corner.x);
    } else {
        pdf_array_push(ctx, dest, PDF_NAME(XYZ));
        pdf_array_push_real(ctx, dest, corner.x);
        pdf_array_push_real(ctx, dest, corner.y);
        pdf_array_push_real(ctx, dest, zoomOf(place));
    }
}
