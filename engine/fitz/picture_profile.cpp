/*
 * Takes the ICC profile out of a JPEG, PNG or TIFF, and answers questions about a picture from its
 * parts without decoding pixels. kw_new_profile_of_picture picks a reader by the format, and
 * kw_brings_profile compares what it finds with the profile of a colour space.
 * kw_may_bring_profile and kw_picture_moves walk over the parts of a file alone. Nothing is kept
 * between calls, and a profile returned belongs to the caller.
 */
#include "engine/fitz/picture_profile.h"

#include <cstring>

namespace {

size_t numberAt(const unsigned char *at, int bytes)
{
    size_t value = 0;
    for (int i = 0; i < bytes; ++i)
        value = value << 8 | at[i];
    return value;
}

// In parts, each after a name, its number and their count.
fz_buffer *newFromJpeg(fz_context *ctx, const unsigned char *file, size_t length)
{
    static const char name[] = "ICC_PROFILE"; // and its 0
    // 18 bytes: marker and length, the name with its 0, then number and count.
    const size_t head = 4 + sizeof name + 2;
    fz_buffer *profile = fz_new_buffer(ctx, 4096);
    fz_try(ctx)
    {
        for (size_t at = 2; at + head < length && file[at] == 0xff && file[at + 1] != 0xda;) {
            // The length counts its own two bytes but not the marker. At its highest, 65535, the
            // part takes 65537 bytes and brings 65519 of the profile.
            const size_t part = 2 + numberAt(file + at + 2, 2);
            if (at + part > length)
                break;
            if (file[at + 1] == 0xe2 && part > head && !memcmp(file + at + 4, name, sizeof name))
                fz_append_data(ctx, profile, file + at + head, part - head);
            at += part;
        }
    }
    fz_catch(ctx)
    {
        fz_drop_buffer(ctx, profile);
        fz_rethrow(ctx);
    }
    return profile;
}

// Deflated, after a name that ends with 0 and another byte.
fz_buffer *newFromPng(fz_context *ctx, const unsigned char *file, size_t length)
{
    const size_t frame = 12; // bytes around each part
    for (size_t at = 8; at + frame < length && memcmp(file + at + 4, "IDAT", 4) != 0;) {
        const size_t part = numberAt(file + at, 4);
        // Subtracted rather than added, so that a huge length cannot wrap; the loop's condition
        // keeps the right side above 0.
        if (part > length - at - frame)
            break;
        const unsigned char *const begin = file + at + 8, *const end = begin + part;
        const auto name = static_cast<const unsigned char *>(memchr(begin, 0, part));
        if (!memcmp(file + at + 4, "iCCP", 4) && name && name + 2 < end) {
            // name points at the 0 that ends it; the byte behind it is the method, and the zlib
            // data begin after that.
            fz_stream *packed = fz_open_memory(ctx, name + 2, size_t(end - name - 2)), *stream = nullptr;
            fz_buffer *profile = nullptr;
            fz_var(stream);
            fz_try(ctx)
            {
                stream = fz_open_flated(ctx, packed, 15);
                profile = fz_read_best(ctx, stream, 4096, nullptr, 0);
            }
            fz_always(ctx)
            {
                fz_drop_stream(ctx, stream);
                fz_drop_stream(ctx, packed);
            }
            fz_catch(ctx) fz_rethrow(ctx);
            return profile;
        }
        at += frame + part;
    }
    return nullptr;
}

fz_buffer *newFromTiff(fz_context *ctx, const unsigned char *file, size_t length)
{
    TIFF *const tiff = kw_open_tiff(file, length, 0);
    fz_buffer *profile = nullptr;
    fz_try(ctx) profile = tiff ? kw_new_profile_of_tiff(ctx, tiff) : nullptr;
    fz_always(ctx)
    {
        if (tiff)
            TIFFClose(tiff);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return profile;
}

} // namespace

fz_buffer *kw_new_profile_of_tiff(fz_context *ctx, TIFF *picture)
{
    uint32_t length = 0;
    const void *profile = nullptr;
    uint16_t colours = PHOTOMETRIC_MINISWHITE;
    TIFFGetField(picture, TIFFTAG_PHOTOMETRIC, &colours);
    // Copied, because the bytes belong to libtiff and go when newFromTiff closes the file. A
    // picture in Lab yields null even where it has a profile.
    return colours != PHOTOMETRIC_CIELAB && TIFFGetField(picture, TIFFTAG_ICCPROFILE, &length, &profile)
        ? fz_new_buffer_from_copied_data(ctx, static_cast<const unsigned char *>(profile), length)
        : nullptr;
}

fz_buffer *kw_new_profile_of_picture(fz_context *ctx, const unsigned char *file, size_t length)
{
    const int format = length > 8 ? fz_recognize_image_format(ctx, const_cast<unsigned char *>(file))
                                  : int(FZ_IMAGE_UNKNOWN);
    return format == FZ_IMAGE_JPEG ? newFromJpeg(ctx, file, length)
        : format == FZ_IMAGE_PNG   ? newFromPng(ctx, file, length)
        : format == FZ_IMAGE_TIFF  ? newFromTiff(ctx, file, length)
                                   : nullptr;
}

bool kw_brings_profile(fz_context *ctx, const fz_buffer *file, const fz_colorspace *space)
{
    // The space must be an ICC one, as this member of the union is read unasked. For a PNG the
    // unpacked bytes are compared, however they were packed.
    const fz_buffer *const used = space->u.icc.buffer;
    fz_buffer *own = kw_new_profile_of_picture(ctx, file->data, file->len);
    const bool same = used && own && used->len == own->len && !memcmp(used->data, own->data, own->len);
    fz_drop_buffer(ctx, own);
    return same;
}

// In doubt the answer is yes: a head that ends before the pixels of a JPEG or PNG may still be
// followed by a profile. A JPEG says no at its scan or at a byte that is no marker, while a TIFF
// or GIF is not looked into.
bool kw_may_bring_profile(fz_context *ctx, const fz_buffer *head)
{
    unsigned char *const data = head->data;
    const size_t length = head->len;
    const int format = length > 8 ? fz_recognize_image_format(ctx, data) : int(FZ_IMAGE_UNKNOWN);
    // The pixels end what may have one; where they come later the whole file tells.
    if (format == FZ_IMAGE_JPEG)
        for (size_t at = 2; at + 4 <= length && data[at + 1] != 0xe2; at += 2 + numberAt(data + at + 2, 2))
            if (data[at] != 0xff || data[at + 1] == 0xda)
                return false;
    if (format == FZ_IMAGE_PNG)
        for (size_t at = 8; at + 8 <= length && memcmp(data + at + 4, "iCCP", 4) != 0;
             at += 12 + numberAt(data + at, 4))
            if (!memcmp(data + at + 4, "IDAT", 4))
                return kw_picture_moves(ctx, head);
    return format == FZ_IMAGE_JPEG || format == FZ_IMAGE_PNG || format == FZ_IMAGE_TIFF
        || format == FZ_IMAGE_GIF;
}

static bool hasOddParts(const unsigned char *png, size_t length)
{
    const size_t least = 20000, most = 110000; // a gamma of 0.2 to 1.1
    for (size_t at = 8; at + 12 <= length && memcmp(png + at + 4, "IDAT", 4) != 0;
         at += 12 + numberAt(png + at, 4)) {
        // The file holds the gamma times 100000, so the usual 45455 is within the range. Other
        // parts get the lowest value allowed and pass, which leaves them to the test for acTL, the
        // mark of an animation.
        const size_t gamma = memcmp(png + at + 4, "gAMA", 4) ? least : numberAt(png + at + 8, 4);
        if (!memcmp(png + at + 4, "acTL", 4) || gamma < least || gamma > most)
            return true;
    }
    return false;
}

static bool hasSeveralPictures(const unsigned char *gif, size_t length)
{
    // The lowest three bits give the size: 7 means 256 colours of three bytes, or 6 << 7 = 768.
    const auto tableSize = [](int flags) { return flags & 0x80 ? size_t(6) << (flags & 7) : size_t(0); };
    int pictures = 0;
    for (size_t at = 13 + tableSize(gif[10]); at + 10 < length && (gif[at] == 0x2c || gif[at] == 0x21);) {
        const bool isPicture = gif[at] == 0x2c;
        pictures += isPicture;
        // A picture has 10 bytes of head, its colour table and one byte of code size; an extension
        // has two bytes. Behind both come blocks, each led by its length, up to one of length 0.
        at += isPicture ? 11 + tableSize(gif[at + 9]) : 2;
        while (at < length && gif[at])
            at += size_t(1) + gif[at];
        ++at;
    }
    return pictures > 1;
}

// More than 13 bytes are asked for because hasSeveralPictures reads the GIF's flags at byte 10
// unchecked.
bool kw_picture_moves(fz_context *ctx, const fz_buffer *file)
{
    const int format = file->len > 13 ? fz_recognize_image_format(ctx, file->data) : int(FZ_IMAGE_UNKNOWN);
    return format == FZ_IMAGE_PNG ? hasOddParts(file->data, file->len)
                                  : format == FZ_IMAGE_GIF && hasSeveralPictures(file->data, file->len);
}
