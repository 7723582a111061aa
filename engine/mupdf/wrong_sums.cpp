// Can go once MuPDF counts such streams in the cookie.
#include "engine/mupdf/wrong_sums.h"

#include "engine/fitz/lost_pictures.h"
#include "engine/mupdf/redirect.h"

#include <cstdio>
#include <jpeglib.h>

#include <jerror.h>
#include <utility>
#include <zlib.h>

KW_REDIRECT(inflate);
KW_REDIRECT(jpeg_std_error);

// Nothing more comes, and letters are missing. Honest programs leave out no more than the sum.
static bool endsWithinBlock(z_streamp stream)
{
    const long outside = -65536;
    return stream->avail_in == 0 && stream->avail_out > 0 && inflateMark(stream) != outside;
}

// Who has all the letters that he wants does not come again for the sum behind them.
static int inflateWithSum(z_streamp stream, int flush)
{
    const int result = __real_inflate(stream, flush);
    if (result != Z_OK || stream->avail_out || !stream->avail_in)
        return result;
    const int next = __real_inflate(stream, flush);
    return next == Z_BUF_ERROR ? result : next;
}

int __wrap_inflate(z_streamp stream, int flush)
{
    const int result = inflateWithSum(stream, flush);
    kw_has_met_damage = kw_has_met_damage || result == Z_DATA_ERROR
        || (result == Z_BUF_ERROR && endsWithinBlock(stream));
    return result;
}

// Stray bytes between the parts of a photo are nothing: many cameras write some. Before a mark within its
// lines, they are lines that made no sense.
static void noteWarning(j_common_ptr jpeg, int level)
{
    const int code = jpeg->err->msg_code;
    const int mark = code == JWRN_EXTRANEOUS_DATA ? jpeg->err->msg_parm.i[1] : 0;
    jpeg->err->num_warnings += level < 0;
    kw_has_met_damage = kw_has_met_damage
        || (level < 0
            && (code == JWRN_HUFF_BAD_CODE || code == JWRN_ARITH_BAD_CODE || code == JWRN_MUST_RESYNC
                || code == JWRN_HIT_MARKER || (mark >= JPEG_RST0 && mark <= JPEG_RST0 + 7)));
}

jpeg_error_mgr *__wrap_jpeg_std_error(jpeg_error_mgr *errors)
{
    jpeg_error_mgr *const result = __real_jpeg_std_error(errors);
    result->emit_message = noteWarning;
    return result;
}

bool kw_take_wrong_sum() { return std::exchange(kw_has_met_damage, false); }
