#include "engine/pdf/links.h"

#include <cmath>

static ofd_action *newAction(const fz_link *link, const fz_link_dest *place, int page)
{
    static const char *const fits[] = { "Fit", "Fit", "FitH", "FitH", "FitV", "FitV", "FitR", "XYZ" };
    const auto orZero = [](float value) { return std::isfinite(value) ? value : 0; };
    ofd_action *action = new ofd_action;
    action->event = EVENT_CLICK;
    action->area = link->rect;
    if (!place) {
        action->kind = ACTION_URI;
        action->uri = link->uri;
        return action;
    }
    action->kind = ACTION_GOTO;
    action->dest.type = fits[place->type];
    action->dest.page_id = page;
    action->dest.left = orZero(place->x);
    action->dest.top = orZero(place->y);
    action->dest.right = action->dest.left + orZero(place->w);
    action->dest.bottom = action->dest.top + orZero(place->h);
    // MuPDF answers 100 % for "keep the zoom" too, and hardly a link means anything else.
    const float zoom = orZero(place->zoom);
    action->dest.zoom = zoom == 100 ? 0 : zoom / 100;
    return action;
}

ofd_action *pdf_link_actions(fz_context *ctx, fz_document *doc, fz_page *page)
{
    ofd_action *first = nullptr, **end = &first;
    fz_link *links = fz_load_links(ctx, page);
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
                const int number = fz_page_number_from_location(ctx, doc, place.loc);
                if (number < 0)
                    continue;
                *end = newAction(link, &place, number + 1);
            }
            end = &(*end)->next;
        }
    }
    fz_always(ctx) fz_drop_link(ctx, links);
    fz_catch(ctx)
    {
        ofd_drop_actions(ctx, first);
        fz_rethrow(ctx);
    }
    return first;
}
