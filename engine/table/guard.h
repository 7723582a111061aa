// The road of every operation that may meet an engine error: caught, logged and answered in one place.
#ifndef ENGINE_TABLE_GUARD_H
#define ENGINE_TABLE_GUARD_H

#include "engine/mupdf/time_limit.h"
#include "engine/mupdf/wrong_sums.h"
#include "engine/table/handles.h"

#include <type_traits>

// A small code of the OFD or PDF functions, as the table answers it.
kwpw_result kwpw_answer(const kwpw_document *doc, int code);
// For fz_catch: remembers and logs the error and gives the operation's answer.
kwpw_result kwpw_caught(kwpw_document *doc, const char *operation);
// The same for what nothing has raised.
kwpw_result kwpw_fail(kwpw_document *doc, kwpw_result code, const std::string &text);
// get_last_failure tells why this thread's last operation on files failed, whose handles are gone.
void kwpw_forget_failure();
kwpw_result kwpw_fail_to_open(); // answers that
// The same for a step that has caught the reason itself: answers its code.
int kwpw_written(kwpw_document *doc, int code);

// Hands out the buffer's bytes as a new block that the caller frees, with a zero byte behind them; answers
// their number.
int kwpw_copy_bytes(fz_context *ctx, fz_buffer *buffer, void **data);
// The same, and the buffer is dropped.
int kwpw_hand_out(fz_context *ctx, fz_buffer *buffer, void **data);
int kwpw_hand_out(fz_context *ctx, fz_buffer *buffer, char **text);

// Runs `steps(ctx)`, which may raise; the code that they answer, if any, is the operation's. They follow the
// rule of errors.h, so they hold plain values and references only.
//     return kwpw_guard(doc, __func__, [&](fz_context *ctx) { *count = fz_count_pages(ctx, doc->doc); });
template <class Steps> kwpw_result kwpw_guard(kwpw_document *doc, const char *operation, const Steps &steps)
{
    static_assert(std::is_trivially_destructible_v<Steps>, "an engine error would jump over a destructor");
    if (!doc || !doc->ctx)
        return KWPW_BAD_ARGUMENT;
    kwpw_result result = KWPW_OK;
    fz_var(result);
    const kw_budget before = kw_open_budget(&doc->costs, doc->ctx);
    fz_try(doc->ctx)
    {
        if constexpr (std::is_void_v<decltype(steps(doc->ctx))>)
            steps(doc->ctx);
        else
            result = kwpw_answer(doc, steps(doc->ctx));
    }
    fz_catch(doc->ctx) result = kwpw_caught(doc, operation);
    kw_close_budget(before);
    const bool isTorn = kw_take_wrong_sum(); // or nobody read on
    doc->damage.torn |= isTorn && !kw_was_refused();
    return result;
}

#endif
