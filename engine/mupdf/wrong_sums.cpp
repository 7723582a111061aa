// Can go once MuPDF counts such streams in the cookie.
#include "engine/mupdf/wrong_sums.h"
#include "engine/mupdf/redirect.h"

#include <cstdio>
#include <jpeglib.h>

#include <jerror.h>
#include <utility>
#include <zlib.h>

KW_REDIRECT(inflate);
KW_REDIRECT(jpeg_std_error);

static thread_local bool found;

int __wrap_inflate(z_streamp stream, int flush)
{
    const int result = __real_inflate(stream, flush);
    found = found || result == Z_DATA_ERROR;
    return result;
}

// Stray bytes between the parts of a photo are nothing: many cameras write some.
static void noteWarning(j_common_ptr jpeg, int level)
{
    const int code = jpeg->err->msg_code;
    jpeg->err->num_warnings += level < 0;
    found = found
        || (level < 0
            && (code == JWRN_HUFF_BAD_CODE || code == JWRN_ARITH_BAD_CODE || code == JWRN_MUST_RESYNC
                || code == JWRN_HIT_MARKER));
}

jpeg_error_mgr *__wrap_jpeg_std_error(jpeg_error_mgr *errors)
{
    jpeg_error_mgr *const result = __real_jpeg_std_error(errors);
    result->emit_message = noteWarning;
    return result;
}

bool kw_take_wrong_sum() { return std::exchange(found, false); }
