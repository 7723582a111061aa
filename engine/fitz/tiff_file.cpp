/*
 * Lets libtiff work on a block of memory instead of a file. A Bytes object is the handle that
 * libtiff passes to the callbacks below; it lives from openQuietly until TIFFClose calls close(),
 * which deletes it. Reading leaves `room` at 0, while packing a fax sets it to the size of the
 * caller's buffer.
 */
#include "engine/fitz/tiff_file.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

namespace {

struct Bytes {
    unsigned char *data;
    size_t size, at, room; // none: they are only read
};
Bytes &bytesOf(thandle_t handle) { return *static_cast<Bytes *>(handle); }

tmsize_t read(thandle_t handle, void *to, tmsize_t size)
{
    Bytes &bytes = bytesOf(handle);
    // A seek may have gone beyond the end, hence the min: then nothing is left. With size 100 and
    // at 90, a wish for 20 bytes gets 10.
    const size_t left = bytes.size - std::min(bytes.at, bytes.size), count = std::min(size_t(size), left);
    memcpy(to, bytes.data + bytes.size - left, count);
    bytes.at += count;
    return tmsize_t(count);
}

tmsize_t write(thandle_t handle, void *from, tmsize_t size)
{
    Bytes &bytes = bytesOf(handle);
    // Compared by subtraction, after the first test has made sure that it cannot wrap. With room
    // 100 and at 90, 20 bytes are refused whole.
    if (bytes.at > bytes.room || size_t(size) > bytes.room - bytes.at)
        return -1;
    memcpy(bytes.data + bytes.at, from, size_t(size));
    bytes.at += size_t(size);
    bytes.size = std::max(bytes.size, bytes.at);
    return size;
}

toff_t seek(thandle_t handle, toff_t by, int from)
{
    Bytes &bytes = bytesOf(handle);
    // An offset backwards arrives as a huge unsigned number, and the sum wraps to the right place:
    // -8 from the end of 100 bytes gives 92.
    bytes.at = size_t(by) + (from == SEEK_CUR ? bytes.at : from == SEEK_END ? bytes.size : 0);
    return bytes.at;
}

int close(thandle_t handle)
{
    delete &bytesOf(handle);
    return 0;
}

toff_t sizeOf(thandle_t handle) { return bytesOf(handle).size; }

int map(thandle_t handle, void **data, toff_t *size)
{
    *data = bytesOf(handle).data;
    *size = bytesOf(handle).size;
    return 1;
}

void unmap(thandle_t, void *, toff_t) { }

// Answering 1 says that the message is dealt with, so libtiff does not pass it on to its global
// handlers.
int keepQuiet(TIFF *, void *, const char *, const char *, va_list) { return 1; }

// Takes the bytes over.
TIFF *openQuietly(Bytes *bytes, const char *mode)
{
    TIFFOpenOptions *options = TIFFOpenOptionsAlloc();
    TIFF *file = nullptr;
    if (options) {
        TIFFOpenOptionsSetMaxSingleMemAlloc(options, tmsize_t(1) << 30);
        TIFFOpenOptionsSetErrorHandlerExtR(options, keepQuiet, nullptr);
        TIFFOpenOptionsSetWarningHandlerExtR(options, keepQuiet, nullptr);
        file = TIFFClientOpenExt("", mode, bytes, read, write, seek, close, sizeOf, map, unmap, options);
        TIFFOpenOptionsFree(options);
    }
    // Without a TIFF no TIFFClose will follow to delete the bytes.
    if (!file)
        delete bytes;
    return file;
}

} // namespace

TIFF *kw_open_tiff(const unsigned char *data, size_t size, int picture)
{
    // The const is cast away only for the shared struct: with a room of 0, write() refuses every
    // byte.
    TIFF *file = openQuietly(new Bytes{ const_cast<unsigned char *>(data), size, 0, 0 }, "r");
    if (file && picture > 0 && !TIFFSetDirectory(file, tdir_t(picture))) {
        TIFFClose(file);
        return nullptr;
    }
    return file;
}

size_t kw_pack_fax(unsigned char *rows, int width, int height, unsigned char *fax, size_t room)
{
    Bytes *const bytes = new Bytes{ fax, 0, 0, room };
    TIFF *file = openQuietly(bytes, "w");
    if (!file)
        return 0;
    // With as many rows to a strip as the picture has, the whole fax is one strip and lies in one
    // piece.
    const std::pair<uint32_t, int> fields[] = { { TIFFTAG_IMAGEWIDTH, width },
        { TIFFTAG_IMAGELENGTH, height }, { TIFFTAG_ROWSPERSTRIP, height }, { TIFFTAG_BITSPERSAMPLE, 1 },
        { TIFFTAG_SAMPLESPERPIXEL, 1 }, { TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE },
        { TIFFTAG_COMPRESSION, COMPRESSION_CCITTFAX4 } };
    for (const auto &[field, value] : fields)
        TIFFSetField(file, field, value);
    // What libtiff wrote when it opened the file. It stands before the fax and takes part of the
    // room until the end.
    const size_t head = bytes->size;
    const tmsize_t length = tmsize_t(width + 7) / 8 * height;
    const size_t size = TIFFWriteEncodedStrip(file, 0, rows, length) == length ? bytes->size - head : 0;
    // TIFFClose would write its directory behind the fax; now write() refuses that. It has to be
    // set before closing, which deletes `bytes`.
    bytes->room = 0; // for the rest of such a file
    TIFFClose(file);
    memmove(fax, fax + head, size);
    return size;
}
