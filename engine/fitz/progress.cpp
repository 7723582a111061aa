/*
 * Lets long work ask a callback whether to go on; callback and read switch are kept per thread, so
 * work on another thread doesn't see them.
 */
#include "engine/fitz/progress.h"

#include "engine/fitz/budget.h"
#include "engine/fitz/errors.h"

static thread_local struct {
    int (*step)(void *user, int done, int total);
    void *user;
} watcher;

void kw_watch_progress(int (*step)(void *user, int done, int total), void *user) { watcher = { step, user }; }

bool kw_may_go_on(int done, int total)
{
    // Reads ask with a total of 0, so they begin no part.
    if (total)
        kw_begin_part();
    return !watcher.step || !watcher.step(watcher.user, done, total);
}

static thread_local bool watchesReads;

void kw_watch_reads(bool on) { watchesReads = on; }
bool kw_may_read() { return !watchesReads || kw_may_go_on(0, 0); }

void kw_step(fz_context *ctx, int done, int total)
{
    if (!kw_may_go_on(done, total))
        ofd_throw(ctx, OFD_ERROR_GENERIC, "stopped");
}
