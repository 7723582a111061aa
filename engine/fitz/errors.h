// The engine's own error codes on MuPDF's error road. MuPDF gives the codes 4 to 7 meanings of its own and
// swallows code 6 inside a page run, so the engine's codes travel shifted and come back as they were thrown.
#ifndef ENGINE_FITZ_ERRORS_H
#define ENGINE_FITZ_ERRORS_H

#include "engine/fitz/mupdf.h"

#include <type_traits>

enum ofd_error {
    OFD_ERROR_GENERIC = 2,
    OFD_ERROR_TRY_LATER = 4, // the package is still being downloaded
    OFD_ERROR_RESOURCE = 5,
    OFD_ERROR_ARGUMENT = 6,
    OFD_ERROR_NO_NODE = 7, // an XML node is missing
    OFD_ERROR_NO_ENTRY = 8,
    OFD_ERROR_NO_PART = 9, // a package part is missing
    OFD_ERROR_WRONG_USER = 15,
    OFD_ERROR_WRONG_PASSWORD = 16,
    OFD_ERROR_NOT_OPENED = 17, // the password was not given yet
    OFD_ERROR_NO_PASSWORD = 18,
    OFD_ERROR_NO_ACTIVE_DOC = 107,
    OFD_ERROR_FILE_CHANGED = 110, // another program has written into the open file
    OFD_ERROR_UNPACKED = 111,     // an unpacked package is read only
    OFD_ERROR_PAGE = 112,         // a page cannot be read; the message names it, for the user
    OFD_ERROR_DAMAGED = 113,      // saving would lose something; the message says what, for the user
    OFD_ERROR_SLOW_PAGE = 114,    // a page is too much; the message names it, for the user
};

// Raises an engine code with a message. Like fz_throw it does not return.
[[noreturn]] void ofd_throw(fz_context *ctx, int code, const char *format, ...)
    __attribute__((format(printf, 3, 4)));
// A bit of fz_cookie::errors, set when a page was run: a part of its content is gone. Smaller numbers count
// what could not be drawn.
const int kw_content_lost = 1 << 30;
// That this page, counted from 1, cannot be read: it must not pass for a blank one.
[[noreturn]] void kw_refuse_page(fz_context *ctx, int number);
// That it takes more time or room than a page may.
[[noreturn]] void kw_refuse_large_page(fz_context *ctx, int number);
// The code of the caught error: an engine code as it was thrown; MuPDF's "try later" is OFD_ERROR_TRY_LATER.
int ofd_caught(fz_context *ctx);

// Runs `steps(object)`, which may raise, has `drop(ctx, object)` follow in any case, and answers the same.
template <class T, class Drop, class Steps>
auto kw_with(fz_context *ctx, T *object, const Drop &drop, const Steps &steps)
{
    using Result = decltype(steps(object));
    if constexpr (std::is_void_v<Result>) {
        fz_try(ctx) steps(object);
        fz_always(ctx) drop(ctx, object);
        fz_catch(ctx) fz_rethrow(ctx);
    } else {
        static_assert(std::is_trivially_destructible_v<Result>);
        Result result = {};
        fz_var(result);
        fz_try(ctx) result = steps(object);
        fz_always(ctx) drop(ctx, object);
        fz_catch(ctx) fz_rethrow(ctx);
        return result;
    }
}

// The same with a new T: errors pass by the destructors of what lives in a function.
template <class T, class Steps> auto kw_with_new(fz_context *ctx, const Steps &steps)
{
    T *const made = new T{};
    return kw_with(
        ctx, made, [](fz_context *, T *object) { delete object; }, steps);
}

#endif
