// The budget of an operation (fitz/budget.h), and the limit of a page within it. That also ends a drawing
// within MuPDF, where a few lines of PDF can call each other billions of times.
//
// Who reads PDF content without a limit of his own (texts, conversions, prints) gets one all the same: the
// calls of pdf_process_contents are redirected to us. That can go once MuPDF looks at the cookie's "abort"
// whenever PDF content calls a form, and every reader of content can hand it a cookie.
#ifndef ENGINE_MUPDF_TIME_LIMIT_H
#define ENGINE_MUPDF_TIME_LIMIT_H

#include "engine/fitz/budget.h"
#include "engine/fitz/errors.h"
#include "engine/fitz/mupdf.h"

#include <cstdint>

// For every context that draws pages.
extern const fz_alloc_context kwpw_allocator;

// Of a document: by these goes what its operations may cost.
struct kw_costs {
    int64_t read;   // bytes of all files that it has come from
    uint64_t asked; // what the operation is, and of which page
    // Those that used up their budget. Who asks the same again gets less, and soon hears the same; whatever
    // else is asked has all that it had before.
    uint64_t exhausted[16];
    unsigned next; // to be replaced there
};
// Of a thread, in bytes and in the processor's time.
struct kw_budget {
    int64_t most, taken;  // bytes; 0: no operation is open
    int64_t started, own; // when the latest part of the work began, and what that has for itself
    int64_t some;         // the most that a part has, and who undoes what was refused
    int64_t parts, left;  // for all parts that take no longer, and for those that do
    int64_t read;         // bytes of files
    kw_costs *document;   // or null
    fz_context *ctx;      // in which its errors are raised; null outside
    int refusals;
    bool lacks; // something that was asked for, whoever went on without it
};
// Operations within others share theirs. `seconds`: what the smallest file has. Answers what is to be given
// back at the end.
kw_budget kw_open_budget(kw_costs *document, fz_context *ctx, double seconds = 7.5);
kw_budget kw_current_budget();
void kw_close_budget(const kw_budget &before);

// For tests, which break operations off anywhere: this thread's time is over after so many more steps; 0: it
// isn't. Answers how many were left.
int64_t kw_end_budget_after(int64_t steps);

// For libraries that write to address zero when they get no memory: between 1 and -1 the thread gets small
// blocks whatever it has used.
void kw_grant_memory(int count);

// From now on this thread gets no memory once the seconds are over, once whoever waits for its work has it
// stopped (fitz/progress.h), or once it has taken more than any page needs, and the cookie says "abort".
void kwpw_begin_time_limit(fz_cookie *cookie, int seconds);
bool kwpw_end_time_limit(); // whether they were over
bool kwpw_has_time_limit();

// Seconds for reading a page, whoever does it; and for drawing or writing it where nobody waits for it.
const int kw_longest_page = 15, kw_longest_writing = 60, kw_any_time = 1 << 30;
// Bytes: the largest picture that is read, and a copy, find room. No drawing is longer.
const int64_t kw_most_for_page = int64_t(3) << 29;
// Runs the steps within that time, or raises OFD_ERROR_RESOURCE; with the number of their page, from 1,
// OFD_ERROR_SLOW_PAGE. Steps within others share their time.
template <class Steps>
void kw_run_in_time(fz_context *ctx, fz_cookie *cookie, int seconds, const Steps &steps, int page = 0)
{
    if (kwpw_has_time_limit()) {
        steps();
        return;
    }
    bool over = false;
    fz_var(over);
    kwpw_begin_time_limit(cookie, seconds);
    fz_try(ctx) steps();
    fz_always(ctx) over = kwpw_end_time_limit();
    fz_catch(ctx)
    {
        if (!over)
            fz_rethrow(ctx);
    }
    if (over && page)
        kw_refuse_large_page(ctx, page);
    if (over)
        ofd_throw(ctx, OFD_ERROR_RESOURCE, "the page takes too long");
}

// All that a drawing says, however well it is packed: what MuPDF takes for a bomb is a plan of 100 MB. Raises
// OFD_ERROR_RESOURCE when it takes more time or memory than a page may.
fz_buffer *kw_read_drawing(fz_context *ctx, fz_stream *stream);

#endif
