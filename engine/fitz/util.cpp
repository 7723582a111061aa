/*
 * Small helpers that don't depend on each other's state: numbers written as short decimals, limits
 * and tests for pictures, and the encoding and splitting of text. Some raise through MuPDF, others
 * answer null, false or -1 instead, so look at each before calling it outside fz_try.
 */
#include "engine/fitz/util.h"

#include "engine/fitz/budget.h"
#include "engine/fitz/errors.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstdarg>
#include <cstring>
#include <iconv.h>

// How many decimals a number needs, at most six. For 1.25 the millionths are 1250000: the
// remainders by 1000000 and 100000 are not 0, that by 10000 is, so it answers 2. From 1e12 on, and
// for NaN, it answers 0.
static int decimalsOf(double number)
{
    const double millionths = std::fabs(number) < 1e12 ? std::round(std::fabs(number) * 1e6) : 0;
    int decimals = 0;
    for (double unit = 1e6; decimals < 6 && std::fmod(millionths, unit) != 0; unit /= 10)
        ++decimals;
    return decimals;
}

void ofd_append_number(std::string *text, double number)
{
    // The largest double has 309 digits before the point and is written without decimals, so it
    // fits.
    char digits[340];
    const int length = snprintf(digits, sizeof(digits), "%.*f", decimalsOf(number), number);
    text->append(digits, length);
}

std::string ofd_numbers_text(std::initializer_list<float> numbers)
{
    std::string text;
    for (const float number : numbers) {
        text += text.empty() ? "" : " ";
        ofd_append_number(&text, double(number));
    }
    return text;
}

fz_buffer *ofd_new_bytes(fz_context *ctx, const void *data, size_t length)
{
    fz_buffer *buffer = nullptr;
    fz_var(buffer);
    // Answers null where MuPDF would raise. Null data is replaced by an empty string, so its
    // length must be 0.
    fz_try(ctx) buffer = fz_new_buffer_from_copied_data(
        ctx, static_cast<const unsigned char *>(data ? data : ""), length);
    fz_catch(ctx) buffer = nullptr;
    return buffer;
}

// Knows %f alone and copies everything else as it stands, %% included. The answer is the full
// length even if the buffer was too small, so a size of 0 merely measures.
int kw_snprintf_float(fz_context *, char *buffer, size_t size, const char *format, ...)
{
    if (!format || (!buffer && size))
        return -1;
    std::string text;
    va_list numbers;
    va_start(numbers, format);
    for (const char *at = format; *at; ++at) {
        if (at[0] == '%' && at[1] == 'f') {
            ofd_append_number(&text, va_arg(numbers, double));
            ++at;
        } else {
            text += *at;
        }
    }
    va_end(numbers);
    if (size)
        fz_strlcpy(buffer, text.c_str(), size);
    return int(text.size());
}

fz_irect kw_picture_box(fz_context *ctx, fz_rect area)
{
    const double largest = 1 << 27; // half a gigabyte
    const float width = area.x1 - area.x0, height = area.y1 - area.y0;
    // Written as a negation so that NaN is refused as well. The product is taken as double; 16384
    // x 8192 is exactly the limit and already too large.
    if (!(double(width) * height < largest))
        ofd_throw(ctx, OFD_ERROR_ARGUMENT, "a picture of %g x %g pixels is too large", width, height);
    const fz_irect pixels = fz_round_rect(area);
    // Also catches a box whose sides are swapped: -5 x 5 gives a negative product, which passes
    // the test above.
    if (fz_is_empty_irect(pixels))
        ofd_throw(ctx, OFD_ERROR_ARGUMENT, "the picture is empty");
    kw_make_pixels(int64_t(width) * int64_t(height));
    return pixels;
}

bool kw_is_opaque(const fz_pixmap *pixmap)
{
    for (int y = 0; pixmap->alpha && y < pixmap->h; ++y) {
        // Alpha is the last of the n components of a pixel. A row is joined with AND and tested
        // once: a single 0xfe among 0xff leaves 0xfe. Without alpha the loop does not run, and the
        // answer is true.
        const unsigned char *at = pixmap->samples + y * pixmap->stride + pixmap->n - 1;
        unsigned char all = 0xff;
        for (int x = 0; x < pixmap->w; ++x, at += pixmap->n)
            all &= *at;
        if (all != 0xff)
            return false;
    }
    return true;
}

fz_image *kw_gray_image(fz_context *ctx, fz_image *image)
{
    // Fetched before fz_try: if this raises, there is nothing to drop yet.
    fz_pixmap *pixmap = fz_get_pixmap_from_image(ctx, image, nullptr, nullptr, nullptr, nullptr),
              *gray = nullptr;
    fz_image *result = nullptr;
    fz_var(gray);
    fz_try(ctx)
    {
        const int keep_alpha = 1;
        if (pixmap->n - pixmap->alpha - pixmap->s > 1)
            gray = fz_convert_pixmap(
                ctx, pixmap, fz_device_gray(ctx), nullptr, nullptr, fz_default_color_params, keep_alpha);
        else
            gray = fz_keep_pixmap(ctx, pixmap);
        result = fz_new_image_from_pixmap(ctx, gray, image->mask);
        fz_image_resolution(image, &result->xres, &result->yres);
    }
    fz_always(ctx)
    {
        fz_drop_pixmap(ctx, pixmap);
        fz_drop_pixmap(ctx, gray);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return result;
}

std::string kw_ascii_lower(std::string text)
{
    // Changes ASCII letters only, whatever the locale, so the bytes of longer UTF-8 characters
    // stay as they are.
    for (char &c : text)
        c = char(c >= 'A' && c <= 'Z' ? c + 'a' - 'A' : c);
    return text;
}

bool kw_is_utf8(const char *text, size_t length)
{
    const auto bytes = reinterpret_cast<const unsigned char *>(text);
    for (size_t i = 0; i < length;) {
        uint64_t eight = 0;
        while (length - i >= sizeof eight) { // most of a text is ASCII
            memcpy(&eight, bytes + i, sizeof eight);
            // A set high bit in any of the eight bytes ends the fast way; the bytes are then
            // looked at singly.
            if (eight & 0x8080808080808080)
                break;
            i += sizeof eight;
        }
        if (i == length)
            break;
        const unsigned char first = bytes[i++];
        if (first < 0x80)
            continue;
        const int more = first >= 0xf0 ? 3 : first >= 0xe0 ? 2 : 1;
        // Refuses continuation bytes in first place, 0xc0 and 0xc1, which could only begin
        // needlessly long forms, and a character cut off by the end.
        if (first < 0xc2 || first > 0xf4 || length - i < size_t(more))
            return false;
        // Keeps the payload of the first byte. E4 B8 AD: `more` is 2, the mask 0x0f, and the code
        // grows from 4 over 0x138 to 0x4E2D.
        int code = first & (0x3f >> more);
        for (int k = 0; k < more; ++k, ++i) {
            if ((bytes[i] & 0xc0) != 0x80)
                return false;
            code = code << 6 | (bytes[i] & 0x3f);
        }
        // Refuses forms longer than needed, surrogates, and codes beyond 0x10FFFF. Two bytes need
        // no test, as the first is at least 0xc2.
        if ((more == 2 && (code < 0x800 || (code >= 0xd800 && code < 0xe000)))
            || (more == 3 && (code < 0x10000 || code > 0x10ffff)))
            return false;
    }
    return true;
}

bool kw_to_utf8(const char *encoding, const char *text, size_t length, std::string *result)
{
    const iconv_t converter = iconv_open("UTF-8", encoding);
    if (converter == iconv_t(-1))
        return false;
    std::string converted;
    char *in = const_cast<char *>(text);
    bool fits = true;
    while (length && fits) {
        char piece[4096], *out = piece;
        size_t room = sizeof(piece);
        // E2BIG only says that the piece is full: it is appended and the loop goes on. Any other
        // error, such as a character cut off at the end, makes the whole conversion fail.
        fits = iconv(converter, &in, &length, &out, &room) != size_t(-1) || errno == E2BIG;
        converted.append(piece, out - piece);
    }
    iconv_close(converter);
    // Set only at the end, so a failure leaves it untouched, and it may be the very string that
    // `text` points into, as in kw_utf8_or_gbk.
    if (fits)
        *result = std::move(converted);
    return fits;
}

std::string kw_utf8_or_gbk(std::string text)
{
    if (!kw_is_utf8(text.data(), text.size()))
        kw_to_utf8("GB18030", text.data(), text.size(), &text);
    return text;
}

// The parts point into `text`, which must outlive them. Empty parts between marks are kept, but
// none after a last mark: a,,b gives three parts, a, gives one, and an empty text none.
std::vector<std::string_view> kw_split(std::string_view text, char mark)
{
    std::vector<std::string_view> parts;
    for (size_t from = 0; from < text.size();) {
        const size_t end = std::min(text.find(mark, from), text.size());
        parts.push_back(text.substr(from, end - from));
        from = end + 1;
    }
    return parts;
}
