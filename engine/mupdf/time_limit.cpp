#include "engine/mupdf/time_limit.h"

#include "engine/fitz/progress.h"
#include "engine/mupdf/cpp_errors.h"
#include "engine/mupdf/form_resources.h"
#include "engine/mupdf/lost_content.h"
#include "engine/mupdf/marked_places.h"
#include "engine/mupdf/odd_operators.h"
#include "engine/mupdf/redirect.h"
#include "engine/mupdf/unpack_at_once.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <ctime>
#include <exception>
#include <ft2build.h>
#include <iterator>
#include <jbig2.h>
#include <malloc.h>
#include <mupdf/ucdn.h>
#include FT_FREETYPE_H
#include <new>
#include <unistd.h>

KW_REDIRECT(pdf_process_contents);
KW_REDIRECT(pdf_eval_function);
KW_REDIRECT(fz_store_scavenge);
KW_REDIRECT(fz_open_flated);
KW_REDIRECT(pdf_dict_get);
KW_REDIRECT(pdf_dict_get_inheritable);
KW_REDIRECT(pdf_array_get);
KW_REDIRECT(pdf_deep_copy_obj);
KW_REDIRECT(fz_advance_glyph);
KW_REDIRECT(fz_paint_shade);
KW_REDIRECT(FT_Get_Char_Index);
KW_REDIRECT(jbig2_data_in);
KW_REDIRECT(fz_run_display_list);
KW_REDIRECT(ucdn_get_script);
// What MuPDF draws a shape with that it has laid out, and what does a row of that. They stand in none of its
// headers.
extern "C" {
using kw_draw_shape = void(fz_context *ctx, void *rasterizer, int even_odd, fz_pixmap *target,
    unsigned char *color, void *overprint);
kw_draw_shape __real_fz_convert_rasterizer, __wrap_fz_convert_rasterizer;
using kw_paint_row = void(unsigned char *to, const unsigned char *shape, int channels, int width,
    const unsigned char *color, int alpha, const fz_overprint *overprint);
using kw_find_painter = kw_paint_row *(
    int channels, int alpha, const unsigned char *color, const fz_overprint *overprint);
kw_find_painter __real_fz_get_span_color_painter, __wrap_fz_get_span_color_painter;
using kw_copy_row = void(unsigned char *to, int to_alpha, const unsigned char *from, int from_alpha,
    int channels, int width, int alpha, const fz_overprint *overprint);
using kw_find_copier = kw_copy_row *(
    int to_alpha, int from_alpha, int channels, int alpha, const fz_overprint *overprint);
kw_find_copier __real_fz_get_span_painter, __wrap_fz_get_span_painter;
}

namespace {

const int64_t second = 1000000000; // in the processor's time
const int64_t timeForByte = 10000, timeForPixel = 100;
const unsigned stepsForLook = 32;
const int64_t smallFile = 1 << 20; // has no more
const int64_t leastMemory = 850 << 20, memoryForByte = 200, memoryForPixel = 16;

struct Limit {
    fz_cookie *cookie; // null: none
    int64_t end;
    int64_t bytes; // what the thread may have taken by then
    bool over;
    bool aborted; // by whoever asked for the page: it may be sound
};
struct Thread {
    Limit page;
    kw_budget budget;
    unsigned steps; // since the clock was read
    time_t tick;    // of the coarse clock, which costs nothing
    long part;
    int locks, grants;
    int destroying;   // objects that an error passes: MuPDF would leave them, and that error, half done
    int exceptions;   // that were under way when the budget was opened
    bool late;        // it was refused memory because its time is over: making room helps nobody
    bool scans;       // it reads JBIG2: who gets room for rows fills it, and asks nobody meanwhile
    int64_t ahead;    // time that this takes
    int64_t untilEnd; // looks at the clock, for kw_end_budget_after; 0: it counts none
};
thread_local Thread own; // finding it takes as long as getting a block: each does so once

int64_t processorTime()
{
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return time.tv_sec * second + time.tv_nsec;
}

void end(Limit &page)
{
    page.over = true;
    __atomic_store_n(&page.cookie->abort, 1, __ATOMIC_RELAXED);
}

bool isTimeOver(Thread &thread)
{
    if (thread.untilEnd && !--thread.untilEnd) {
        thread.budget.left = processorTime() - thread.budget.started - thread.budget.own - 1;
        thread.tick = 0;
    }
    timespec tick;
    clock_gettime(CLOCK_MONOTONIC_COARSE, &tick);
    if (tick.tv_sec == thread.tick && tick.tv_nsec == thread.part)
        return false;
    thread.tick = tick.tv_sec;
    thread.part = tick.tv_nsec;
    kw_budget &budget = thread.budget;
    const int64_t time = processorTime() + thread.ahead, beyond = time - budget.started - budget.own;
    const bool isSpent = budget.most && beyond > budget.left;
    if (thread.page.cookie) {
        thread.page.aborted = __atomic_load_n(&thread.page.cookie->abort, __ATOMIC_RELAXED);
        if (isSpent || thread.page.aborted || time > thread.page.end || !kw_may_go_on(0, 0))
            end(thread.page);
        return thread.page.over;
    }
    // Whoever undoes what was begun needs some time, too, but no one gets any for ever.
    budget.lacks = budget.lacks || isSpent;
    if (isSpent)
        budget.left = beyond + (budget.some / 2 >> std::min(budget.refusals++, 30));
    return isSpent;
}

// Now and then whether the time is over.
bool spend(Thread &thread, unsigned steps)
{
    if ((thread.steps += steps) < stepsForLook)
        return false;
    thread.steps = 0;
    return thread.page.over || isTimeOver(thread);
}

bool isOver(Thread &thread, unsigned steps)
{
    Limit &page = thread.page;
    if (page.cookie && !page.over && thread.budget.taken > page.bytes)
        end(page);
    return page.over || spend(thread, steps);
}

bool isDestroying(const Thread &thread)
{
    return thread.destroying || std::uncaught_exceptions() > thread.exceptions;
}

// Blocks count as what they really take, so that freeing them is no guess.
int64_t sizeOf(void *block) { return int64_t(malloc_usable_size(block)); }

bool isRefused(Thread &thread, int64_t more)
{
    const int64_t small = 1 << 16, forSmall = 32 << 20; // with which an operation is undone
    const kw_budget &budget = thread.budget;
    if (thread.grants && more < forSmall)
        return false;
    const int64_t rows = 1 << 20, timeForRows = 40; // for each byte
    if (thread.scans && more > rows) {
        thread.ahead = more * timeForRows;
        thread.tick = 0;
    }
    thread.late = isOver(thread, thread.ahead ? stepsForLook : 1);
    thread.ahead = 0;
    const bool isTooMuch = budget.most && more > 0
        && budget.taken > budget.most + (more < small ? forSmall : 0);
    return (thread.late || isTooMuch) && !isDestroying(thread);
}

void *resize(void *, void *block, size_t size)
{
    Thread &thread = own;
    const int64_t before = sizeOf(block), more = int64_t(size) - before;
    thread.budget.taken += more;
    void *const resized = isRefused(thread, more) ? nullptr : realloc(block, size);
    thread.budget.taken += (resized ? sizeOf(resized) - before : 0) - more;
    return resized;
}

// The same without asking for it, which takes as long as getting the block: as malloc rounds it.
int64_t sizeOfNew(size_t size) { return int64_t(std::max<size_t>((size + 23) & ~size_t(15), 32)) - 8; }

void *allocate(void *, size_t size)
{
    const int64_t more = sizeOfNew(size);
    Thread &thread = own;
    thread.budget.taken += more;
    void *const block = isRefused(thread, more) ? nullptr : malloc(size);
    thread.budget.taken -= block ? 0 : more;
    return block;
}

void release(void *, void *block)
{
    own.budget.taken -= sizeOf(block);
    free(block);
}

std::atomic<fz_stream_next_fn *> unpack; // MuPDF's; the same for all streams

int unpackInTime(fz_context *ctx, fz_stream *stream, size_t most)
{
    kw_spend(ctx, 16);
    return unpack.load(std::memory_order_relaxed)(ctx, stream, most);
}

} // namespace

const fz_alloc_context kwpw_allocator = { nullptr, allocate, resize, release };

// Null: it has not used up its budget so far.
static uint64_t *findExhausted(kw_costs *document)
{
    uint64_t *const end = std::end(document->exhausted),
                    *const found = std::find(document->exhausted, end, document->asked);
    return document->asked && found < end ? found : nullptr;
}

kw_budget kw_open_budget(kw_costs *document, fz_context *ctx, double seconds)
{
    const kw_budget before = own.budget;
    if (before.most) {
        own.budget.document = document ? document : before.document;
        own.budget.ctx = ctx ? ctx : before.ctx;
        return before;
    }
    const int64_t callsCount = 1000; // what callers make of a document is no file
    const auto time = int64_t(seconds * second), forAllParts = 16 * time; // of a book in a small file
    own.budget = { leastMemory, 0, processorTime(), time / 6, time / 6, forAllParts,
        document && findExhausted(document) ? 0 : time, 0, nullptr, ctx, 0, false };
    kw_read_file_of(document ? document->read += callsCount : 0);
    own.budget.document = document;
    own.tick = 0;
    own.destroying = 0;
    own.exceptions = std::uncaught_exceptions();
    return before;
}

kw_budget kw_current_budget() { return own.budget; }

void kw_close_budget(const kw_budget &before)
{
    kw_costs *const document = own.budget.document;
    if (!before.most && document && document->asked) {
        const bool isSpent = own.budget.refusals
            || processorTime() - own.budget.started - own.budget.own > own.budget.left;
        uint64_t *const known = findExhausted(document);
        if (isSpent && !known)
            document->exhausted[document->next++ % std::size(document->exhausted)] = document->asked;
        else if (!isSpent && known)
            *known = 0;
    }
    own.budget.document = before.document;
    own.budget.ctx = before.ctx;
    if (!before.most)
        own.budget.most = 0;
}

void kw_read_file_of(int64_t bytes)
{
    static const int64_t half = int64_t(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE) / 2,
                         mostMemory = std::max(kw_most_for_page, half); // else the system ends the reader
    kw_budget &budget = own.budget;
    if (!budget.most)
        return;
    bytes = std::clamp<int64_t>(bytes, 0, int64_t(1) << 40);
    budget.most = std::min(budget.most + bytes * memoryForByte, mostMemory);
    const int64_t more = (std::max(budget.read + bytes, smallFile) - std::max(budget.read, smallFile))
        * timeForByte;
    budget.left += more;
    budget.parts += more;
    budget.read += bytes;
    if (budget.document)
        budget.document->read += bytes;
}

void kw_make_pixels(int64_t count)
{
    own.budget.most += own.budget.most ? count * memoryForPixel : 0;
    own.budget.left += count * timeForPixel;
}

void kw_begin_part()
{
    if (!own.budget.most)
        return;
    kw_budget &budget = own.budget;
    const int64_t time = processorTime(), taken = time - budget.started;
    budget.left -= std::max<int64_t>(taken - budget.own, 0);
    budget.parts -= std::min(taken, budget.own);
    budget.own = std::min(budget.some, budget.parts);
    budget.started = time;
}

void kw_spend(fz_context *ctx, unsigned steps)
{
    if (spend(own, steps) && !isDestroying(own))
        kwpw_give_up_page(ctx);
}

bool kw_was_refused() { return own.budget.lacks; }

void kw_refuse_remains(fz_context *ctx)
{
    if (own.budget.most && own.budget.lacks)
        ofd_throw(ctx, OFD_ERROR_RESOURCE, "a part of the document took too much");
}

// Nothing is raised where something is being cleared away, or past a lock.
static void refuse(Thread &thread)
{
    if (thread.locks || isDestroying(thread))
        return;
    if (kw_raise_past_objects(thread.budget.ctx))
        throw std::bad_alloc();
}

void kw_spend(unsigned steps)
{
    Thread &thread = own;
    if (spend(thread, steps))
        refuse(thread);
}

int64_t kw_end_budget_after(int64_t steps)
{
    const int64_t before = own.untilEnd * stepsForLook;
    own.untilEnd = steps ? steps / stepsForLook + 1 : 0;
    own.steps = stepsForLook - 1 - unsigned(steps % stepsForLook);
    return before;
}

void kw_hold_lock(int count) { own.locks += count; }
void kw_destroy_objects(int count) { own.destroying += count; }
void kw_grant_memory(int count) { own.grants += count; }

#ifndef KW_SANITIZED
static void *again(size_t size) // where nothing can be refused
{
    void *const block = malloc(size);
    if (!block)
        throw std::bad_alloc();
    own.budget.taken += sizeOf(block);
    return block;
}
void *operator new(size_t size)
{
    Thread &thread = own;
    void *const block = malloc(size ? size : 1);
    const int64_t more = thread.budget.most ? sizeOfNew(size) : 0;
    thread.budget.taken += more;
    if (!block || (more && isRefused(thread, more))) {
        thread.budget.taken -= more;
        free(block);
        refuse(thread);
        return again(size);
    }
    return block;
}
void *operator new[](size_t size) { return operator new(size); }
void operator delete(void *block) noexcept { release(nullptr, block); }
void operator delete[](void *block) noexcept { release(nullptr, block); }
void operator delete(void *block, size_t size) noexcept
{
    own.budget.taken -= block ? sizeOfNew(size) : 0;
    free(block);
}
void operator delete[](void *block, size_t size) noexcept { operator delete(block, size); }
#endif

void kwpw_begin_time_limit(fz_cookie *cookie, int seconds)
{
    own.page = { cookie, processorTime() + seconds * second, own.budget.taken + kw_most_for_page, false,
        false };
    own.tick = 0;
}

void kwpw_give_up_page(fz_context *ctx)
{
    if (own.page.cookie)
        end(own.page);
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

bool kwpw_has_time_limit() { return own.page.cookie != nullptr; }

bool kwpw_end_time_limit()
{
    const bool over = own.page.over && !own.page.aborted;
    own.page = {};
    return over;
}

// The library has the two objects in this order, whatever its header says.
void __wrap_pdf_process_contents(fz_context *ctx, pdf_processor *processor, pdf_document *doc,
    pdf_obj *resources, pdf_obj *content, fz_cookie *cookie)
{
    // A form within a page has the page's time, and its record.
    fz_cookie local = {}, *const used = cookie ? cookie : own.page.cookie ? own.page.cookie : &local;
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
    kw_spend(ctx, 64);
    __real_pdf_eval_function(ctx, function, in, inputs, out, outputs);
}

// Most loops over a document's objects pass here.
pdf_obj *__wrap_pdf_dict_get(fz_context *ctx, pdf_obj *dict, pdf_obj *key)
{
    kw_spend(ctx);
    pdf_obj *const value = __real_pdf_dict_get(ctx, dict, key);
    kw_pdf_marked_places = key == PDF_NAME(QuadPoints) ? value : nullptr;
    return value;
}

pdf_obj *__wrap_pdf_dict_get_inheritable(fz_context *ctx, pdf_obj *dict, pdf_obj *key)
{
    kw_spend(ctx, 4);
    return __real_pdf_dict_get_inheritable(ctx, dict, key);
}

pdf_obj *__wrap_pdf_array_get(fz_context *ctx, pdf_obj *array, int index)
{
    kw_spend(ctx);
    return __real_pdf_array_get(ctx, array, index);
}

// Who changes an object puts it into a new table first, and leaves a copy in the old one. While that is made
// both tables own it, and would both drop it.
pdf_obj *__wrap_pdf_deep_copy_obj(fz_context *ctx, pdf_obj *object)
{
    pdf_obj *copy = nullptr;
    fz_var(copy);
    kw_grant_memory(1);
    fz_try(ctx) copy = __real_pdf_deep_copy_obj(ctx, object);
    fz_always(ctx) kw_grant_memory(-1);
    fz_catch(ctx) fz_rethrow(ctx);
    return copy;
}

// Who lays out lines looks through the rest of the text for each of them.
float __wrap_fz_advance_glyph(fz_context *ctx, fz_font *font, int glyph, int vertical)
{
    kw_spend(ctx);
    return __real_fz_advance_glyph(ctx, font, glyph, vertical);
}

// A font may list each of its letters ten thousand times.
FT_UInt __wrap_FT_Get_Char_Index(FT_Face face, FT_ULong letter)
{
    kw_spend();
    return __real_FT_Get_Char_Index(face, letter);
}

// So does who asks in which script a line is: numbers belong to none. Where so many follow each other, they
// are read as Latin ones.
int __wrap_ucdn_get_script(uint32_t letter)
{
    const int most = 1000;
    thread_local int others = 0;
    const int script = __real_ucdn_get_script(letter);
    const bool belongs = script != UCDN_SCRIPT_COMMON && script != UCDN_SCRIPT_INHERITED;
    if (!belongs && ++others <= most)
        return script;
    others = 0;
    return belongs ? script : UCDN_SCRIPT_LATIN;
}

// MuPDF gives up what it keeps, one thing after the other, for memory that a page gets no more.
int __wrap_fz_store_scavenge(fz_context *ctx, size_t size, int *phase)
{
    const int found = own.late ? 0 : __real_fz_store_scavenge(ctx, size, phase);
    own.budget.lacks = own.budget.lacks || (!found && !own.page.over); // a page tells by itself
    return found;
}

// A few bytes may unpack to more blanks than anybody can read, and these take no memory.
fz_stream *__wrap_fz_open_flated(fz_context *ctx, fz_stream *packed, int window)
{
    const int usual = 15;
    if (fz_stream *const plain = window == usual ? kw_unpack_at_once(ctx, packed) : nullptr)
        return plain;
    fz_stream *const stream = __real_fz_open_flated(ctx, packed, window);
    unpack.store(stream->next, std::memory_order_relaxed);
    stream->next = unpackInTime;
    return stream;
}

// Forty bytes may say that the whole picture is drawn once more.
int __wrap_jbig2_data_in(Jbig2Ctx *jbig2, const unsigned char *data, size_t size)
{
    const size_t most = 64;
    int result = 0;
    own.scans = true;
    for (size_t at = 0; at < size && result >= 0; at += most)
        result = isOver(own, 32) ? -1 : __real_jbig2_data_in(jbig2, data + at, std::min(most, size - at));
    own.scans = false;
    return result;
}

// Shapes that are drawn from a recording take no memory. There may be a million, and one may have a million
// edges.
static thread_local struct {
    fz_context *ctx; // null: no shape is being drawn
    kw_paint_row *paint;
    kw_copy_row *copy;
} shape;

static void paintInTime(unsigned char *to, const unsigned char *from, int channels, int width,
    const unsigned char *color, int alpha, const fz_overprint *overprint)
{
    if (isOver(own, 2))
        kwpw_give_up_page(shape.ctx);
    shape.paint(to, from, channels, width, color, alpha, overprint);
}

static void copyInTime(unsigned char *to, int toAlpha, const unsigned char *from, int fromAlpha, int channels,
    int width, int alpha, const fz_overprint *overprint)
{
    if (isOver(own, 2))
        kwpw_give_up_page(shape.ctx);
    shape.copy(to, toAlpha, from, fromAlpha, channels, width, alpha, overprint);
}

kw_paint_row *__wrap_fz_get_span_color_painter(
    int channels, int alpha, const unsigned char *color, const fz_overprint *overprint)
{
    kw_paint_row *const found = __real_fz_get_span_color_painter(channels, alpha, color, overprint);
    if (!shape.ctx || !found)
        return found;
    shape.paint = found;
    return paintInTime;
}

kw_copy_row *__wrap_fz_get_span_painter(
    int toAlpha, int fromAlpha, int channels, int alpha, const fz_overprint *overprint)
{
    kw_copy_row *const found = __real_fz_get_span_painter(toAlpha, fromAlpha, channels, alpha, overprint);
    if (!shape.ctx || !found)
        return found;
    shape.copy = found;
    return copyInTime;
}

void __wrap_fz_convert_rasterizer(
    fz_context *ctx, void *rasterizer, int even_odd, fz_pixmap *target, unsigned char *color, void *overprint)
{
    if (isOver(own, 16))
        return;
    shape.ctx = ctx;
    fz_try(ctx) __real_fz_convert_rasterizer(ctx, rasterizer, even_odd, target, color, overprint);
    fz_always(ctx) shape.ctx = nullptr;
    fz_catch(ctx) fz_rethrow(ctx);
}

void __wrap_fz_paint_shade(fz_context *ctx, fz_shade *shade, fz_colorspace *space, fz_matrix place,
    fz_pixmap *target, fz_color_params params, fz_irect box, const fz_overprint *overprint,
    fz_shade_color_cache **cache)
{
    if (!isOver(own, 32)) // one may fill the page
        __real_fz_paint_shade(ctx, shade, space, place, target, params, box, overprint, cache);
}

// MuPDF takes the end of the budget for a fault of one shape, and goes on to the next.
void __wrap_fz_run_display_list(fz_context *ctx, fz_display_list *list, fz_device *device, fz_matrix place,
    fz_rect area, fz_cookie *cookie)
{
    fz_cookie unasked = {};
    const bool isAlone = !cookie && own.budget.most && !kwpw_has_time_limit();
    fz_cookie *const asked = isAlone ? &unasked : cookie;
    const auto run = [=] { __real_fz_run_display_list(ctx, list, device, place, area, asked); };
    if (isAlone)
        kw_run_in_time(ctx, asked, kw_any_time, run);
    else
        run();
}
