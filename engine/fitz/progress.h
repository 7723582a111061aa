// Long work tells after each page how far it is. Who waits for it says there whether it is to go on.
#ifndef ENGINE_FITZ_PROGRESS_H
#define ENGINE_FITZ_PROGRESS_H

#include "engine/fitz/mupdf.h"

// For the work that this thread begins from now on; null: nobody waits. Anything but 0 stops it.
void kw_watch_progress(int (*step)(void *user, int done, int total), void *user);

bool kw_may_go_on(int done, int total);
// While a document is opened, each read of a file asks, too: a drive may take its time, and nothing would
// have to be undone.
void kw_watch_reads(bool on);
bool kw_may_read();
void kw_step(fz_context *ctx, int done, int total); // raises when the work is to stop

#endif
