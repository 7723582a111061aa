// Each row of a fax may end with a mark, and may begin with a whole byte. To the standard, marks are always
// accepted, whether they are announced or not, and the bits that fill a byte stand before the mark (ISO
// 32000-2, 7.4.6). MuPDF counts the bits without the mark, or looks for an announced one to the end of the
// data: the page is blank. Can go once it reads rows with and without marks, whatever is announced.
#include "engine/mupdf/faxes.h"

#include "engine/fitz/lost_pictures.h"
#include "engine/mupdf/redirect.h"

#include <algorithm>
#include <cstring>

extern "C" {
using OpenFax = fz_stream *(fz_context *ctx, fz_stream *data, int k, int end_of_line, int encoded_byte_align,
    int columns, int rows, int end_of_block, int black_is_1);
OpenFax __real_fz_open_faxd, __wrap_fz_open_faxd;
}

// It takes no more than any row has: behind a picture within a page's content that content goes on.
fz_stream *__wrap_fz_open_faxd(fz_context *ctx, fz_stream *data, int k, int, int wholeBytes, int columns,
    int rows, int endOfBlock, int blackIsOne)
{
    const bool hasMarks = fz_available(ctx, data, 2) >= 2 && !data->rp[0] && data->rp[1] < 0x20;
    return __real_fz_open_faxd(
        ctx, data, k, 0, wholeBytes && !hasMarks, columns, rows, endOfBlock, blackIsOne);
}

namespace {

struct Fax {
    fz_stream *data, *rows;     // packed, and what MuPDF makes of it up to the next damage
    const unsigned char *begin; // of the data
    fz_compression_params how;
    size_t length, wanted, given; // bytes of a row, of all, and so far
    size_t lost;                  // that are given as white
    unsigned char white[256];
};

void openRows(fz_context *ctx, Fax *fax, bool beginsWithMark)
{
    const auto &how = fax->how.u.fax;
    fax->rows = (beginsWithMark ? __real_fz_open_faxd : __wrap_fz_open_faxd)(ctx, fax->data, how.k,
        beginsWithMark, how.encoded_byte_align && !beginsWithMark, how.columns, how.rows, how.end_of_block,
        how.black_is_1);
}

// Behind a mark. Some rows build on the one before them.
bool findNextRow(fz_context *ctx, Fax *fax)
{
    const int kind = fax->how.u.fax.k, markZeros = 11;
    if (!fax->rows)
        return false;
    fz_drop_stream(ctx, fax->rows); // gives back what it has not used
    fax->rows = nullptr;
    unsigned char *const data = fax->data->rp;
    const size_t end = kind < 0 ? 0 : size_t(fax->data->wp - data) * 8;
    const auto isSet = [&](size_t bit) { return bit < end && data[bit / 8] & 0x80 >> bit % 8; };
    int zeros = 0;
    for (size_t bit = 0; bit < end; ++bit) {
        if (!isSet(bit)) {
            ++zeros;
            continue;
        }
        if (zeros >= markZeros && (kind == 0 || isSet(bit + 1))) {
            fax->data->rp += (bit - markZeros) / 8;
            openRows(ctx, fax, true);
            return true;
        }
        fax->lost += zeros >= markZeros ? fax->length : 0;
        zeros = 0;
    }
    return false;
}

// Whether the rows end with a mark: more zeros than any code has.
bool hasEnd(const Fax *fax)
{
    const ptrdiff_t near = 8;
    const unsigned char *const end = fax->data->rp;
    int zeros = 0;
    for (const unsigned char *at = end - std::min(near, end - fax->begin); at != end; ++at)
        for (int bit = 128; bit; bit /= 2) {
            zeros = *at & bit ? 0 : zeros + 1;
            if (zeros > 10)
                return true;
        }
    return false;
}

// Whether they end before the data do: the codes made no sense. Who builds on the row before has no marks to
// go on from.
bool isBroken(fz_context *ctx, Fax *fax)
{
    const size_t padding = 16;
    return fax->how.u.fax.k < 0 && fax->given < fax->wanted && !hasEnd(fax)
        && fz_available(ctx, fax->data, 64) > padding
        && std::any_of(fax->data->rp + padding, fax->data->wp, [](unsigned char byte) { return byte; });
}

int next(fz_context *ctx, fz_stream *stream, size_t most)
{
    const auto fax = static_cast<Fax *>(stream->state);
    size_t count = 0;
    while (!fax->lost && fax->rows && !(count = fz_available(ctx, fax->rows, most))) {
        kw_has_met_damage = kw_has_met_damage || isBroken(ctx, fax);
        fax->lost = (fax->length - fax->given % fax->length) % fax->length;
        if (!findNextRow(ctx, fax))
            return EOF;
    }
    if (count) {
        stream->rp = fax->rows->rp;
        fax->rows->rp += count;
    } else if (fax->lost) {
        count = std::min(fax->lost, sizeof fax->white);
        stream->rp = fax->white;
        fax->lost -= count;
    } else
        return EOF;
    fax->given += count;
    stream->wp = stream->rp + count;
    stream->pos += int64_t(count);
    return *stream->rp++;
}

void drop(fz_context *ctx, void *state)
{
    const auto fax = static_cast<Fax *>(state);
    fz_drop_stream(ctx, fax->rows);
    fz_drop_stream(ctx, fax->data);
    fz_free(ctx, fax);
}

// MuPDF takes what it cannot read for a white row, and ends there.
void checkFirstRows(fz_context *ctx, Fax *fax, int height)
{
    const size_t some = size_t(std::clamp(height / 2, 1, 16)) * fax->length;
    openRows(ctx, fax, false);
    if (fz_skip(ctx, fax->rows, some) < some && !findNextRow(ctx, fax))
        fz_throw(ctx, FZ_ERROR_GENERIC, "no row of the picture can be read");
    fz_drop_stream(ctx, fax->rows);
    fax->rows = nullptr;
    fax->lost = 0;
    fz_seek(ctx, fax->data, 0, SEEK_SET);
}

} // namespace

fz_stream *kw_open_fax(fz_context *ctx, const fz_compressed_buffer *picture, int height, bool must_begin)
{
    const auto &how = picture->params.u.fax;
    Fax *fax = fz_malloc_struct(ctx, Fax);
    fax->how = picture->params;
    fax->wanted = height * size_t(std::max(how.columns, 1) + 7) / 8;
    fax->length = size_t(std::max(how.columns, 1) + 7) / 8;
    memset(fax->white, how.black_is_1 ? 0 : 0xff, sizeof fax->white);
    fz_try(ctx)
    {
        fax->data = fz_open_buffer(ctx, picture->buffer);
        fax->begin = fax->data->rp;
        if (must_begin)
            checkFirstRows(ctx, fax, height);
        openRows(ctx, fax, false);
    }
    fz_catch(ctx)
    {
        drop(ctx, fax);
        fz_rethrow(ctx);
    }
    return fz_new_stream(ctx, fax, next, drop);
}
