// What an operation may cost. The table gives each one budget of processor time and memory, which grows with
// the files that it reads (mupdf/time_limit.h), and all draws on it: what MuPDF takes and looks up, what C++
// takes, each step from one XML element to the next. So no loop over what a document says goes on for ever,
// whoever writes it. Time is the processor's: another program that keeps it busy costs a document nothing.
#ifndef ENGINE_FITZ_BUDGET_H
#define ENGINE_FITZ_BUDGET_H

#include "engine/fitz/mupdf.h"

#include <cstdint>

// For loops that neither ask for memory nor look anything up. The first raises OFD_ERROR_RESOURCE when the
// budget is used up. The second needs no context, and destroys the objects on its way (mupdf/cpp_errors.h).
void kw_spend(fz_context *ctx, unsigned steps = 1);
void kw_spend(unsigned steps = 1);
[[noreturn]] void kwpw_give_up_page(fz_context *ctx); // for what would take more than there can be

// For who is about to keep or to write what was read: raises the same when the operation was refused anything
// so far. Somebody may have taken that for a fault of the document, and gone on without a part of it.
void kw_refuse_remains(fz_context *ctx);
bool kw_was_refused(); // for who would remember what was read as damaged

void kw_read_file_of(int64_t bytes); // the operation reads another file
void kw_make_pixels(int64_t count);  // it was asked for a picture that large
void kw_begin_part();                // such as another page: of a large file each has some time of its own
void kw_hold_lock(int count);        // of MuPDF's, by this thread: nothing is raised past them
void kw_destroy_objects(int count);  // an error passes them: nothing else is raised, nor refused

#endif
