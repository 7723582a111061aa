// What check_raising.py and check_redirections.py must find, and what they must let pass.
#include "engine/fitz/mupdf.h"

#include <string>

// fz_throw jumps to the nearest fz_try up the stack and runs no C++ destructors on the way.
static void raise(fz_context *ctx, const char *text) { fz_throw(ctx, FZ_ERROR_GENERIC, "%s", text); }

// The jump begins and ends in here, so it does not pass over the objects of a caller.
static void catchAll(fz_context *ctx)
{
    fz_try(ctx) raise(ctx, "caught");
    fz_catch(ctx) fz_warn(ctx, "%s", fz_caught_message(ctx));
}

void faultThroughOther(fz_context *ctx)
{
    const std::string text = "a text that lies on the heap";
    raise(ctx, text.c_str());
}

void faultOfTemporary(fz_context *ctx) { raise(ctx, std::string("a text that lies on the heap").c_str()); }

void faultInTry(fz_context *ctx)
{
    fz_try(ctx)
    {
        const std::string text = "a text that lies on the heap";
        raise(ctx, text.c_str());
    }
    fz_catch(ctx) fz_warn(ctx, "%s", fz_caught_message(ctx));
}

void soundOutsideTry(fz_context *ctx)
{
    const std::string text = "a text that lies on the heap";
    // The jump lands in this same function, so the string is still valid in the catch and is
    // destroyed on return.
    fz_try(ctx) raise(ctx, text.c_str());
    fz_catch(ctx) fz_warn(ctx, "%s", text.c_str());
    catchAll(ctx);
}

void soundBefore(fz_context *ctx)
{
    {
        // The inner block ends the string's life before the raise.
        const std::string text = "a text that lies on the heap";
        fz_warn(ctx, "%s", text.c_str());
    }
    raise(ctx, "raised");
}

extern "C" void __wrap_fz_lost() { }
