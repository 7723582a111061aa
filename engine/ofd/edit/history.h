// Takes changes of a package back: those of an operation that failed half-way, and those that were made since
// a step began. While a snapshot or a step is open, every part is recorded before it is changed.
//
// What points into the parts (annotations, outline entries, tags, page objects, form fields, signatures) is
// read anew afterwards: records of it that callers still hold are gone. Pages stay.
#ifndef ENGINE_OFD_EDIT_HISTORY_H
#define ENGINE_OFD_EDIT_HISTORY_H

#include "engine/fitz/budget.h"
#include "engine/fitz/errors.h"
#include "engine/ofd/package.h"

// ---- for one operation ----

//     ofd_snapshot *before = ofd_begin_snapshot(ctx, doc);
//     const int code = ...;
//     ofd_end_snapshot(ctx, doc, before, code != 0);   // true: the package is as it was
ofd_snapshot *ofd_begin_snapshot(fz_context *ctx, ofd_document *doc);
void ofd_end_snapshot(fz_context *ctx, ofd_document *doc, ofd_snapshot *snapshot, bool restore);

// The same for `steps()`, which answer a code or raise: unless they answer 0, the package is as it was.
template <class Steps> int ofd_change_as_one(fz_context *ctx, ofd_document *doc, const Steps &steps)
{
    ofd_snapshot *const before = ofd_begin_snapshot(ctx, doc);
    int code = OFD_ERROR_GENERIC;
    fz_var(code);
    fz_try(ctx)
    {
        const int answer = steps();
        kw_refuse_remains(ctx);
        code = answer;
    }
    fz_always(ctx) ofd_end_snapshot(ctx, doc, before, code != 0);
    fz_catch(ctx) fz_rethrow(ctx);
    return code;
}

// ---- for one page ----

// Keeps the page's own content as it stands, above what was kept of it before; of another page's, nothing
// stays.
void ofd_keep_content(fz_context *ctx, ofd_page *page);
// Puts back what was kept last, or lets all go. An error code when nothing was kept that could come back.
int ofd_end_content(fz_context *ctx, ofd_document *doc, bool restore);

// ---- steps to undo ----

enum { HISTORY_NOTHING_DONE = 105, HISTORY_NOTHING_UNDONE = 104 };

// Each answers 0 or an error code. The limit is the number of steps that are kept; it only grows, and is 1 at
// first.
int ofd_history_set_limit(ofd_document *doc, int limit);
int ofd_history_get_limit(const ofd_document *doc);
int ofd_history_get_current(const ofd_document *doc); // steps that are done
int ofd_history_get_count(const ofd_document *doc);   // with those that were undone
// A step without changes is none. A new one forgets those that were undone.
int ofd_history_begin_step(fz_context *ctx, ofd_document *doc);
int ofd_history_end_step(fz_context *ctx, ofd_document *doc);
int ofd_history_undo(fz_context *ctx, ofd_document *doc);
int ofd_history_redo(fz_context *ctx, ofd_document *doc);

#endif
