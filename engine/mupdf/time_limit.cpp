#include "engine/mupdf/time_limit.h"

#include "engine/mupdf/form_resources.h"
#include "engine/mupdf/lost_content.h"
#include "engine/mupdf/redirect.h"

#include <cstdlib>
#include <ctime>

KW_REDIRECT(pdf_process_contents);

namespace {

struct Limit {
    fz_cookie *cookie; // null: none
    time_t end;
    unsigned calls;
    bool over;
};
thread_local Limit limit;

time_t now()
{
    timespec time;
    clock_gettime(CLOCK_MONOTONIC_COARSE, &time);
    return time.tv_sec;
}

bool isOver()
{
    if (!limit.cookie)
        return false;
    if (!limit.over && ++limit.calls % 256 == 0 && now() > limit.end) {
        limit.over = true;
        __atomic_store_n(&limit.cookie->abort, 1, __ATOMIC_RELAXED);
    }
    return limit.over;
}

void *allocate(void *, size_t size) { return isOver() ? nullptr : malloc(size); }
void *resize(void *, void *block, size_t size) { return isOver() ? nullptr : realloc(block, size); }
void release(void *, void *block) { free(block); }

} // namespace

const fz_alloc_context kwpw_allocator = { nullptr, allocate, resize, release };

void kwpw_begin_time_limit(fz_cookie *cookie, int seconds) { limit = { cookie, now() + seconds, 0, false }; }

bool kwpw_has_time_limit() { return limit.cookie != nullptr; }

bool kwpw_end_time_limit()
{
    limit.cookie = nullptr;
    return limit.over;
}

// The library has the two objects in this order, whatever its header says.
void __wrap_pdf_process_contents(fz_context *ctx, pdf_processor *processor, pdf_document *doc,
    pdf_obj *resources, pdf_obj *content, fz_cookie *cookie)
{
    // A form within a page has the page's time, and its record.
    fz_cookie own = {}, *const used = cookie ? cookie : limit.cookie ? limit.cookie : &own;
    kw_found_resources found;
    kw_begin_resources(ctx, &found, resources);
    fz_try(ctx) kw_run_in_time(ctx, used, kw_longest_page, [&] {
        kw_pdf_note_lost(ctx, content, used,
            [&] { __real_pdf_process_contents(ctx, processor, doc, found.all, content, used); });
    });
    fz_always(ctx) kw_end_resources(ctx, &found);
    fz_catch(ctx) fz_rethrow(ctx);
    // What MuPDF raises where it has no cookie to note it in.
    if (own.incomplete)
        fz_throw(ctx, FZ_ERROR_TRYLATER, "the page is still being loaded");
    if (own.errors & kw_content_lost)
        ofd_throw(ctx, OFD_ERROR_PAGE, "the page's content cannot be read");
}
