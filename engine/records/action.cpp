/*
 * Frees a chain of actions with their media, but not their pages.
 */
#include "engine/records/action.h"

void ofd_drop_actions(fz_context *ctx, ofd_action *first)
{
    while (first) {
        ofd_action *next = first->next;
        fz_drop_buffer(ctx, first->media);
        delete first;
        first = next;
    }
}
