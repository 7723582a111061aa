// Can go once MuPDF counts such streams in the cookie.
#include "engine/mupdf/wrong_sums.h"
#include "engine/mupdf/redirect.h"

#include <utility>
#include <zlib.h>

KW_REDIRECT(inflate);

static thread_local bool found;

int __wrap_inflate(z_streamp stream, int flush)
{
    const int result = __real_inflate(stream, flush);
    found = found || result == Z_DATA_ERROR;
    return result;
}

bool kw_take_wrong_sum() { return std::exchange(found, false); }
