// C++ that gets no memory throws. The exception would go past every fz_always, and leave behind what that
// puts right, such as places that point into a stack that is gone. So it becomes an error of the engine's at
// the innermost fz_try, and all that lived on the way there is destroyed.
#ifndef ENGINE_MUPDF_CPP_ERRORS_H
#define ENGINE_MUPDF_CPP_ERRORS_H

#include "engine/fitz/mupdf.h"

// Raises OFD_ERROR_RESOURCE there. Returns true when the thread stands in no fz_try, where an exception is as
// good, and false where nothing may be raised: in an fz_always.
bool kw_raise_past_objects(fz_context *ctx);

// Sanitizers have an operator new of their own, and have to be told of functions that end without returning.
#ifndef __has_feature
#define __has_feature(name) 0
#endif
#if defined(__SANITIZE_ADDRESS__) || __has_feature(address_sanitizer)
#define KW_SANITIZED
#endif

#endif
