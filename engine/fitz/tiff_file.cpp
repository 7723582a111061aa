#include "engine/fitz/tiff_file.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {

struct Bytes {
    const unsigned char *data;
    size_t size, at;
};
Bytes &bytesOf(thandle_t handle) { return *static_cast<Bytes *>(handle); }

tmsize_t read(thandle_t handle, void *to, tmsize_t size)
{
    Bytes &bytes = bytesOf(handle);
    const size_t left = bytes.size - std::min(bytes.at, bytes.size), count = std::min(size_t(size), left);
    memcpy(to, bytes.data + bytes.size - left, count);
    bytes.at += count;
    return tmsize_t(count);
}

tmsize_t write(thandle_t, void *, tmsize_t) { return -1; }

toff_t seek(thandle_t handle, toff_t by, int from)
{
    Bytes &bytes = bytesOf(handle);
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
    *data = const_cast<unsigned char *>(bytesOf(handle).data);
    *size = bytesOf(handle).size;
    return 1;
}

void unmap(thandle_t, void *, toff_t) { }

int keepQuiet(TIFF *, void *, const char *, const char *, va_list) { return 1; }

} // namespace

TIFF *kw_open_tiff(const unsigned char *data, size_t size, int picture)
{
    TIFFOpenOptions *options = TIFFOpenOptionsAlloc();
    if (!options)
        return nullptr;
    TIFFOpenOptionsSetMaxSingleMemAlloc(options, tmsize_t(1) << 30);
    TIFFOpenOptionsSetErrorHandlerExtR(options, keepQuiet, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options, keepQuiet, nullptr);
    Bytes *const bytes = new Bytes{ data, size, 0 };
    TIFF *file = TIFFClientOpenExt("", "r", bytes, read, write, seek, close, sizeOf, map, unmap, options);
    TIFFOpenOptionsFree(options);
    if (!file) {
        delete bytes;
    } else if (picture > 0 && !TIFFSetDirectory(file, tdir_t(picture))) {
        TIFFClose(file);
        file = nullptr;
    }
    return file;
}
