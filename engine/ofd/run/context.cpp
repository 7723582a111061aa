/*
 * Keeps what drawing hands down from object to object: a stack of graphics states, the chain of
 * contents being drawn, and a budget for repeated content. Its calls come in pairs that callers
 * must keep: ofd_gsave with ofd_grestore, ofd_enter with ofd_leave, a pushed clip with a pop,
 * ofd_begin_blend with ofd_end_blend. ofd_leave belongs only to an ofd_enter that answered true.
 */
#include "engine/ofd/run/context.h"

#include <algorithm>

static const int initialStates = 20;
static const int firstBudget = 20000, largestBudget = 300000, budgetPerObject = 50;

ofd_run_context *ofd_new_run_context(
    fz_context *ctx, fz_device *dev, fz_cookie *cookie, fz_matrix page_matrix, const char *usage)
{
    // MuPDF clears this memory, so top, depth and repeated start at 0 without being set.
    ofd_run_context *run = fz_malloc_struct(ctx, ofd_run_context);
    fz_try(ctx) run->states = static_cast<ofd_gstate *>(fz_malloc(ctx, initialStates * sizeof(ofd_gstate)));
    fz_catch(ctx)
    {
        fz_free(ctx, run);
        fz_rethrow(ctx);
    }
    run->dev = dev;
    run->cookie = cookie;
    run->usage = usage;
    run->root = page_matrix;
    run->capacity = initialStates;
    run->budget = firstBudget;
    run->drawn = new std::unordered_set<ofd_xml *>;
    run->states[0] = ofd_gstate{ page_matrix, page_matrix, fz_empty_rect, FZ_BLEND_NORMAL, {} };
    return run;
}

void ofd_drop_run_context(fz_context *ctx, ofd_run_context *run)
{
    if (!run)
        return;
    delete run->drawn;
    fz_free(ctx, run->states);
    fz_free(ctx, run);
}

void ofd_gsave(fz_context *ctx, ofd_run_context *run)
{
    // Growing may move the array, so a pointer from ofd_state must not be used across this call.
    // The capacity is raised only after the memory is there; if that fails, the old stack still
    // holds.
    if (run->top + 1 == run->capacity) {
        run->states = static_cast<ofd_gstate *>(
            fz_realloc(ctx, run->states, size_t(run->capacity) * 2 * sizeof(ofd_gstate)));
        run->capacity *= 2;
    }
    run->states[run->top + 1] = run->states[run->top];
    ++run->top;
}

void ofd_grestore(fz_context *ctx, ofd_run_context *run)
{
    if (run->top > 0)
        --run->top;
    else
        fz_warn(ctx, "ofd context param underflow in page or annotation content!");
}

bool ofd_enter(fz_context *ctx, ofd_run_context *run, ofd_xml *content, bool repeats)
{
    const int limit = int(sizeof run->nested / sizeof *run->nested);
    // Only contents still being drawn are compared. The same content may come again later, once it
    // has been left.
    for (int i = 0; i < run->depth; ++i) {
        if (run->nested[i] == content) {
            fz_warn(ctx, "content that contains itself is left out");
            return false;
        }
    }
    if (run->depth == limit)
        return false;
    // The insert has to come first: after a true repeats it would be skipped, and the content
    // would not be remembered as drawn.
    const bool again = !run->drawn->insert(content).second || repeats;
    run->again[run->depth] = again;
    run->repeated += again;
    run->nested[run->depth++] = content;
    return true;
}

// Takes back exactly what the matching ofd_enter added, which is why each level keeps its own
// flag.
void ofd_leave(ofd_run_context *run) { run->repeated -= run->again[--run->depth]; }

bool ofd_may_draw(ofd_run_context *run, int objects)
{
    // Content drawn for the first time earns budget, and repeated content spends it. From 20000, a
    // hundred first calls make 25000; a repeat of 30000 objects then leaves -5000 and is refused,
    // until further first calls have earned enough.
    if (!run->repeated) {
        run->budget = std::min(run->budget + budgetPerObject, largestBudget);
        return true;
    }
    run->budget -= objects;
    return run->budget >= 0;
}

void ofd_pop_clip(fz_context *ctx, ofd_run_context *run)
{
    // Callers pop while they clean up, where an error must not get out, so it becomes a warning.
    fz_try(ctx) fz_pop_clip(ctx, run->dev);
    fz_catch(ctx) fz_warn(ctx, "%s", fz_caught_message(ctx));
}

void ofd_push_rect_clip(fz_context *ctx, ofd_run_context *run, fz_rect rect)
{
    fz_path *path = fz_new_path(ctx);
    fz_try(ctx)
    {
        fz_rectto(ctx, path, rect.x0, rect.y0, rect.x1, rect.y1);
        // The rectangle is already in device units, hence the identity.
        fz_clip_path(ctx, run->dev, path, 0, fz_identity, fz_infinite_rect);
    }
    fz_always(ctx) fz_drop_path(ctx, path);
    fz_catch(ctx) fz_rethrow(ctx);
}

int ofd_push_boundary_clip(fz_context *ctx, ofd_run_context *run, fz_rect covered)
{
    const float unseen = 0.01f;
    const fz_rect clip = ofd_state(run)->clip;
    // No clip is needed when the object keeps within the current one, up to 0.01 of a unit. The
    // answer, 0 or 1, is the number of clips to pop.
    if (covered.x0 >= clip.x0 - unseen && covered.y0 >= clip.y0 - unseen && covered.x1 <= clip.x1 + unseen
        && covered.y1 <= clip.y1 + unseen)
        return 0;
    ofd_push_rect_clip(ctx, run, clip);
    return 1;
}

bool ofd_begin_blend(fz_context *ctx, ofd_run_context *run, fz_rect area)
{
    const int blend = ofd_state(run)->blend;
    if (blend == FZ_BLEND_NORMAL)
        return false;
    // Within a clip: MuPDF's PDF device leaves the blend mode switched on until the next clip ends.
    ofd_push_rect_clip(ctx, run, area);
    fz_begin_group(ctx, run->dev, area, nullptr, 1, 0, blend, 1);
    return true;
}

void ofd_end_blend(fz_context *ctx, ofd_run_context *run, bool began)
{
    if (!began)
        return;
    // The group lies inside the clip and ends first. Its error is caught, so that the clip is
    // popped in any case.
    fz_try(ctx) fz_end_group(ctx, run->dev);
    fz_catch(ctx) fz_warn(ctx, "%s", fz_caught_message(ctx));
    ofd_pop_clip(ctx, run);
}
