#include "engine/mupdf/cpp_errors.h"

#include "engine/fitz/budget.h"
#include "engine/fitz/errors.h"
#include "engine/mupdf/redirect.h"

#include <cstdint>
#include <cxxabi.h>
#include <unwind.h>

#ifdef KW_SANITIZED
#include <sanitizer/asan_interface.h>
#endif

KW_REDIRECT(fz_push_try);

namespace {

struct Place { // of an fz_try: below the frame of its function
    fz_context *ctx;
    uintptr_t address;
};
thread_local Place
    places[sizeof(fz_error_context::stack) / sizeof(fz_error_stack_slot) + 1]; // by their depth
thread_local _Unwind_Exception exception;

// What C++ knows of its exceptions in flight, as its ABI has it (2.2.2 of the one for Itanium). A
// "catch (...)" on the way that throws on counts one more, which nobody will catch: this thread would raise
// nothing again.
struct Flight {
    void *caught;
    unsigned uncaught;
};
thread_local Flight flight;
Flight *currentFlight() { return reinterpret_cast<Flight *>(abi::__cxa_get_globals()); }

_Unwind_Reason_Code goOn(int, _Unwind_Action action, _Unwind_Exception_Class, _Unwind_Exception *,
    _Unwind_Context *frame, void *to)
{
    const auto place = static_cast<const Place *>(to);
    if ((action & _UA_END_OF_STACK) || _Unwind_GetCFA(frame) > place->address) {
        kw_destroy_objects(-1);
        *currentFlight() = flight;
        ofd_throw(place->ctx, OFD_ERROR_RESOURCE, "the document asks for too much");
    }
    return _URC_NO_REASON;
}

} // namespace

fz_jmp_buf *__wrap_fz_push_try(fz_context *ctx)
{
    fz_jmp_buf *const buffer = __real_fz_push_try(ctx);
    places[ctx->error.top - ctx->error.stack_base] = { ctx,
        reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) };
    return buffer;
}

bool kw_raise_past_objects(fz_context *ctx)
{
    if (!ctx || ctx->error.top == ctx->error.stack_base)
        return true;
    Place *const place = &places[ctx->error.top - ctx->error.stack_base];
    if (place->ctx != ctx || ctx->error.top->state) // that of another context, or an fz_always
        return false;
    kw_destroy_objects(1);
    flight = *currentFlight();
#ifdef KW_SANITIZED
    __asan_handle_no_return();
#endif
    _Unwind_ForcedUnwind(&exception, goOn, place);
    kw_destroy_objects(-1);
    return false;
}
