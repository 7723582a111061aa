#include "engine/mupdf/time_limit.h"

#include "engine/fitz/progress.h"
#include "engine/mupdf/form_resources.h"
#include "engine/mupdf/lost_content.h"
#include "engine/mupdf/odd_operators.h"
#include "engine/mupdf/redirect.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <ctime>
#include <malloc.h>
#include <unistd.h>

KW_REDIRECT(pdf_process_contents);
KW_REDIRECT(pdf_eval_function);
KW_REDIRECT(fz_store_scavenge);
KW_REDIRECT(fz_open_flated);
// What it draws a shape with that it has laid out; both stand in none of its headers.
extern "C" void __real_fz_convert_rasterizer(fz_context *ctx, void *rasterizer, int even_odd,
    fz_pixmap *target, unsigned char *color, void *overprint);
extern "C" void __wrap_fz_convert_rasterizer(fz_context *ctx, void *rasterizer, int even_odd,
    fz_pixmap *target, unsigned char *color, void *overprint);

namespace {

struct Limit {
    fz_cookie *cookie; // null: none
    time_t end;
    int64_t bytes; // what the thread may have taken by then
    unsigned calls;
    bool over;
};
struct Thread {
    Limit limit;
    kwpw_memory_limit memory;
};
thread_local Thread own; // finding it takes as long as getting a block: each does so once

time_t now()
{
    timespec time;
    clock_gettime(CLOCK_MONOTONIC_COARSE, &time);
    return time.tv_sec;
}

void end(Limit &limit)
{
    limit.over = true;
    __atomic_store_n(&limit.cookie->abort, 1, __ATOMIC_RELAXED);
}

bool isOver(Thread &thread, unsigned calls)
{
    Limit &limit = thread.limit;
    if (!limit.cookie)
        return false;
    const bool looks = (limit.calls += calls) >= 256;
    if (looks)
        limit.calls = 0;
    if (!limit.over
        && (thread.memory.taken > limit.bytes || (looks && (now() > limit.end || !kw_may_go_on(0, 0)))))
        end(limit);
    return limit.over;
}

// Blocks count as what they really take, so that freeing them is no guess.
int64_t sizeOf(void *block) { return int64_t(malloc_usable_size(block)); }

bool isRefused(Thread &thread, int64_t more)
{
    return isOver(thread, 1) || (thread.memory.most && more > 0 && thread.memory.taken > thread.memory.most);
}

void *resize(void *, void *block, size_t size)
{
    Thread &thread = own;
    const int64_t before = sizeOf(block), more = int64_t(size) - before;
    thread.memory.taken += more;
    void *const resized = isRefused(thread, more) ? nullptr : realloc(block, size);
    thread.memory.taken += (resized ? sizeOf(resized) - before : 0) - more;
    return resized;
}

// As above, but without asking for the size of each new block: that takes as long as getting one.
void *allocate(void *, size_t size)
{
    const int64_t more = int64_t(std::max<size_t>((size + 23) & ~size_t(15), 32)) - 8; // as malloc rounds it
    Thread &thread = own;
    thread.memory.taken += more;
    void *const block = isRefused(thread, more) ? nullptr : malloc(size);
    thread.memory.taken -= block ? 0 : more;
    return block;
}

void release(void *, void *block)
{
    own.memory.taken -= sizeOf(block);
    free(block);
}

std::atomic<fz_stream_next_fn *> unpack; // MuPDF's; the same for all streams

int unpackInTime(fz_context *ctx, fz_stream *stream, size_t most)
{
    if (isOver(own, 16))
        kwpw_give_up_page(ctx);
    return unpack.load(std::memory_order_relaxed)(ctx, stream, most);
}

} // namespace

const fz_alloc_context kwpw_allocator = { nullptr, allocate, resize, release };

kwpw_memory_limit kwpw_begin_memory_limit()
{
    static const int64_t half = int64_t(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE) / 2;
    const kwpw_memory_limit before = own.memory;
    if (!before.most)
        own.memory = { 0, std::max(kw_most_for_page, half) };
    return before;
}

void kwpw_end_memory_limit(kwpw_memory_limit before) { own.memory.most = before.most; }

void kwpw_begin_time_limit(fz_cookie *cookie, int seconds)
{
    own.limit = { cookie, now() + seconds, own.memory.taken + kw_most_for_page, 0, false };
}

void kwpw_give_up_page(fz_context *ctx)
{
    if (own.limit.cookie)
        end(own.limit);
    ofd_throw(ctx, OFD_ERROR_RESOURCE, "the page takes too long");
}

fz_buffer *kw_read_drawing(fz_context *ctx, fz_stream *stream)
{
    fz_cookie cookie = {};
    fz_buffer *const bytes = fz_new_buffer(ctx, 1 << 14);
    fz_try(ctx) kw_run_in_time(ctx, &cookie, kw_longest_page, [&] {
        while (const size_t count = fz_available(ctx, stream, 1 << 16)) {
            fz_append_data(ctx, bytes, stream->rp, count);
            stream->rp += count;
        }
    });
    fz_catch(ctx)
    {
        fz_drop_buffer(ctx, bytes);
        fz_rethrow(ctx);
    }
    return bytes;
}

bool kwpw_has_time_limit() { return own.limit.cookie != nullptr; }

bool kwpw_end_time_limit()
{
    own.limit.cookie = nullptr;
    return own.limit.over;
}

// The library has the two objects in this order, whatever its header says.
void __wrap_pdf_process_contents(fz_context *ctx, pdf_processor *processor, pdf_document *doc,
    pdf_obj *resources, pdf_obj *content, fz_cookie *cookie)
{
    // A form within a page has the page's time, and its record.
    fz_cookie local = {}, *const used = cookie ? cookie : own.limit.cookie ? own.limit.cookie : &local;
    // Letters that are filled with a pattern of letters are drawn within their text, which goes on behind
    // them.
    pdf_text_object_state *const text = kw_text_drawn_by(processor);
    fz_matrix before[2];
    if (text)
        pdf_tos_save(ctx, text, before);
    kw_found_resources found;
    kw_begin_resources(ctx, &found, resources);
    fz_try(ctx) kw_run_in_time(ctx, used, kw_longest_page, [&] {
        kw_pdf_note_lost(ctx, content, used,
            [&] { __real_pdf_process_contents(ctx, processor, doc, found.all, content, used); });
    });
    fz_always(ctx)
    {
        kw_end_resources(ctx, &found);
        if (text)
            pdf_tos_restore(ctx, text, before);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    // What MuPDF raises where it has no cookie to note it in.
    if (local.incomplete)
        fz_throw(ctx, FZ_ERROR_TRYLATER, "the page is still being loaded");
    if (local.errors & kw_content_lost)
        ofd_throw(ctx, OFD_ERROR_PAGE, "the page's content cannot be read");
}

// A shading asks a function thousands of times, which may be a program of any length.
void __wrap_pdf_eval_function(
    fz_context *ctx, pdf_function *function, const float *in, int inputs, float *out, int outputs)
{
    if (isOver(own, 64))
        kwpw_give_up_page(ctx);
    __real_pdf_eval_function(ctx, function, in, inputs, out, outputs);
}

// MuPDF gives up what it keeps, one thing after the other, for memory that a page gets no more.
int __wrap_fz_store_scavenge(fz_context *ctx, size_t size, int *phase)
{
    return isOver(own, 0) ? 0 : __real_fz_store_scavenge(ctx, size, phase);
}

// A few bytes may unpack to more blanks than anybody can read, and these take no memory.
fz_stream *__wrap_fz_open_flated(fz_context *ctx, fz_stream *packed, int window)
{
    fz_stream *const stream = __real_fz_open_flated(ctx, packed, window);
    unpack.store(stream->next, std::memory_order_relaxed);
    stream->next = unpackInTime;
    return stream;
}

// Shapes that are drawn from a recording take no memory, and there may be a million.
void __wrap_fz_convert_rasterizer(
    fz_context *ctx, void *rasterizer, int even_odd, fz_pixmap *target, unsigned char *color, void *overprint)
{
    if (!isOver(own, 16))
        __real_fz_convert_rasterizer(ctx, rasterizer, even_odd, target, color, overprint);
}
