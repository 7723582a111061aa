/*
 * Shifts engine codes by 1000 when they are raised and back when they are caught:
 * OFD_ERROR_ARGUMENT travels as 1006 and returns as 6.
 */
#include "engine/fitz/errors.h"

#include <cstdarg>

static const int engineBase = 1000;

void ofd_throw(fz_context *ctx, int code, const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    fz_vthrow(ctx, engineBase + code, format, arguments);
}

void kw_refuse_page(fz_context *ctx, int number) { ofd_throw(ctx, OFD_ERROR_PAGE, "第%d页无法读取", number); }

void kw_refuse_large_page(fz_context *ctx, int number)
{
    ofd_throw(ctx, OFD_ERROR_SLOW_PAGE, "第%d页过于复杂，无法处理", number);
}

int ofd_caught(fz_context *ctx)
{
    const int code = fz_caught(ctx);
    if (code >= engineBase)
        return code - engineBase;
    // Codes below the base are MuPDF's and pass unchanged, except for this one.
    return code == FZ_ERROR_TRYLATER ? int(OFD_ERROR_TRY_LATER) : code;
}
