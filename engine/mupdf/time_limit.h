// What an operation may cost. It has one budget of time and memory, which grows with the files that it reads,
// and all draws on that: what MuPDF takes and looks up, what C++ takes (operator new is ours in this
// library), every step from one XML element to the next. So no loop over what a document says goes on for
// ever, whoever writes it. Time is the processor's: another program that keeps it busy costs a document
// nothing.
//
// Each page has a time of its own besides: a thousand of them take as long as they take. Who draws one sets a
// limit, which also ends it within MuPDF, where a few lines of PDF can call each other billions of times. Who
// reads PDF content without one (texts, conversions, prints) gets it all the same: the calls of
// pdf_process_contents are redirected to us. That can go once MuPDF looks at the cookie's "abort" whenever
// PDF content calls a form, and every reader of content can hand it a cookie.
#ifndef ENGINE_MUPDF_TIME_LIMIT_H
#define ENGINE_MUPDF_TIME_LIMIT_H

#include "engine/fitz/errors.h"
#include "engine/fitz/mupdf.h"

#include <cstdint>

// For every context that draws pages.
extern const fz_alloc_context kwpw_allocator;

struct kw_budget {       // of a thread
    int64_t most, taken; // bytes; 0: no operation is open
    int64_t started, own,
        left;     // processor time: when its latest part began, what each has, what is left besides
    int64_t read; // bytes of files
    int64_t *files;
    int refusals;
};
// `files`: the bytes that a document has come from, which grow with what the operation reads. Operations
// within others share theirs. `seconds`: what the smallest file has. Answers what is to be given back at the
// end.
kw_budget kw_open_budget(int64_t *files, double seconds = 6);
void kw_close_budget(const kw_budget &before);
void kw_read_file_of(int64_t bytes); // the operation reads another file, or data that its caller gave
void kw_make_pixels(int64_t count);  // it was asked for a picture that large
void kw_begin_part();                // such as another page

// For loops that neither ask for memory nor look anything up. The first raises OFD_ERROR_RESOURCE when the
// budget is used up, the second is for code that must not raise, and throws.
void kw_spend(fz_context *ctx, unsigned steps = 1);
void kw_spend(unsigned steps = 1);
void kw_hold_lock(int count); // of MuPDF's, by this thread: nothing is thrown past them

// From now on this thread gets no memory once the seconds are over, once whoever waits for its work has it
// stopped (fitz/progress.h), or once it has taken more than any page needs, and the cookie says "abort".
void kwpw_begin_time_limit(fz_cookie *cookie, int seconds);
bool kwpw_end_time_limit(); // whether they were over
bool kwpw_has_time_limit();
[[noreturn]] void kwpw_give_up_page(fz_context *ctx); // as if they were over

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
