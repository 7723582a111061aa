/*
 * Turns a picture file into a MuPDF document with a page for each of its pictures. kw_open_picture
 * reads the whole stream into one buffer, tells the format by the first eight bytes and counts the
 * pictures through the table of formats; whatever is asked later comes from that buffer. To load a
 * page, newImage gets the pixels, then headOf and lookOf work out how large and which way round
 * they lie, and runPage draws them so. kw_look_at_picture does the second step alone.
 */
#include "engine/fitz/picture_pages.h"

#include "engine/fitz/lost_pictures.h"
#include "engine/fitz/tiff_file.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <zlib.h>

extern "C" {
fz_pixmap *fz_load_gif(fz_context *ctx, const unsigned char *data, size_t size);
fz_pixmap *fz_load_bmp(fz_context *ctx, const unsigned char *data, size_t size);
}

namespace {

// Its fz_document must stay the first member, since pointers to the one are cast to the other. The
// file owns content, which dropFile gives up.
struct PictureFile {
    fz_document super;
    fz_buffer *content;
    int format, count;
};

struct PicturePage {
    fz_page super;
    fz_image *image;
    kw_picture_look look;
};

// Formats that may have several pictures, and those whose head alone says nothing of their content; the last
// row is for the others.
const struct Format {
    int format;
    // Null in the last row, where formatOf stops: such a file counts as one picture, and newImage
    // hands its bytes to MuPDF as they are.
    int (*count)(fz_context *ctx, const unsigned char *data, size_t size);
    fz_pixmap *(*load)(fz_context *ctx, const unsigned char *data, size_t size, int number);
} formats[] = {
    { FZ_IMAGE_TIFF, fz_load_tiff_subimage_count, fz_load_tiff_subimage },
    { FZ_IMAGE_PNM, fz_load_pnm_subimage_count, fz_load_pnm_subimage },
    { FZ_IMAGE_JBIG2, fz_load_jbig2_subimage_count, fz_load_jbig2_subimage },
    { FZ_IMAGE_BMP, fz_load_bmp_subimage_count,
        [](fz_context *ctx, const unsigned char *data, size_t size, int number) {
            return number ? fz_load_bmp_subimage(ctx, data, size, number) : fz_load_bmp(ctx, data, size);
        } },
    { FZ_IMAGE_GIF, [](fz_context *, const unsigned char *, size_t) { return 1; },
        [](fz_context *ctx, const unsigned char *data, size_t size, int) {
            return fz_load_gif(ctx, data, size);
        } },
    { FZ_IMAGE_UNKNOWN, nullptr, nullptr },
};

const Format &formatOf(const PictureFile *file)
{
    const Format *row = formats;
    while (row->count && row->format != file->format)
        ++row;
    return *row;
}

// Pixels an inch. What a file says in metres or centimetres is no whole number of them.
struct Resolution {
    double x, y;
};

unsigned numberAt(const unsigned char *at, int bytes, bool bigEnd)
{
    unsigned value = 0;
    for (int i = 0; i < bytes; ++i)
        value = value << 8 | at[bigEnd ? i : bytes - 1 - i];
    return value;
}

// 0 where the file says nothing in metres.
Resolution metricResolution(int format, const unsigned char *data, size_t size)
{
    const double metre = 0.0254, centimetre = 2.54;
    if (format == FZ_IMAGE_PNG) {
        // A PNG's parts follow a signature of 8 bytes: four of length, four of type, the content,
        // four of checksum, hence the step of length and 12. The 21 bytes are a whole pHYs part
        // with its 9 of content, the last being 1 for metres. 2835 pixels a metre give 72.009 an
        // inch.
        for (size_t at = 8; at + 21 <= size && memcmp(data + at + 4, "IDAT", 4) != 0;
             at += size_t(numberAt(data + at, 4, true)) + 12)
            if (!memcmp(data + at + 4, "pHYs", 4) && data[at + 16] == 1)
                return { numberAt(data + at + 8, 4, true) * metre,
                    numberAt(data + at + 12, 4, true) * metre };
    } else if (format == FZ_IMAGE_JPEG) {
        // The unit at byte 13 is 2 for centimetres: 118 of them give 299.72 an inch. For inches
        // this returns 0, and headOf takes what MuPDF has read.
        if (size > 18 && !memcmp(data + 6, "JFIF", 5) && data[13] == 2)
            return { numberAt(data + 14, 2, true) * centimetre, numberAt(data + 16, 2, true) * centimetre };
    } else if (format == FZ_IMAGE_BMP && size > 46 && numberAt(data + 14, 4, false) >= 40) {
        return { numberAt(data + 38, 4, false) * metre, numberAt(data + 42, 4, false) * metre };
    }
    return { 0, 0 };
}

// How a picture lies on paper, as its head says.
struct Head {
    int width, height; // as its rows are stored
    uint8_t orientation;
    Resolution resolution;
};

// A page of a scanner may be stored on its side.
Head readTiff(const PictureFile *file, int number)
{
    // The file's number is the index: 6 becomes 4 and 8 becomes 2, both quarter turns. 0 and
    // numbers above 8 become 0.
    static const uint8_t turns[] = { 0, 1, 5, 3, 7, 6, 4, 8, 2 }; // MuPDF's numbers for those of the file
    float x = 0, y = 0;
    uint32_t width = 0, height = 0;
    uint16_t unit = RESUNIT_INCH, turn = ORIENTATION_TOPLEFT;
    if (TIFF *const tiff = kw_open_tiff(file->content->data, file->content->len, number)) {
        TIFFGetField(tiff, TIFFTAG_IMAGEWIDTH, &width);
        TIFFGetField(tiff, TIFFTAG_IMAGELENGTH, &height);
        TIFFGetField(tiff, TIFFTAG_XRESOLUTION, &x);
        TIFFGetField(tiff, TIFFTAG_YRESOLUTION, &y);
        TIFFGetFieldDefaulted(tiff, TIFFTAG_RESOLUTIONUNIT, &unit);
        TIFFGetFieldDefaulted(tiff, TIFFTAG_ORIENTATION, &turn);
        TIFFClose(tiff);
    }
    const double inch = unit == RESUNIT_CENTIMETER ? 2.54 : 1;
    return { int(std::min<uint32_t>(width, INT_MAX)), int(std::min<uint32_t>(height, INT_MAX)),
        turn < sizeof turns ? turns[turn] : uint8_t(0), { x * inch, y * inch } };
}

// Also turns down the 0 of a file that says nothing, and a value that is not a number, as both
// comparisons are then false.
bool isReal(double dpi) { return dpi > 20 && dpi < 10000; }

// The metric value goes first, since MuPDF's xres and yres are whole numbers; these step in when
// either direction is not real. For a TIFF the image is not looked at.
Head headOf(const PictureFile *file, int number, const fz_image *image)
{
    if (file->format == FZ_IMAGE_TIFF)
        return readTiff(file, number);
    Resolution resolution = metricResolution(file->format, file->content->data, file->content->len);
    if (!isReal(resolution.x) || !isReal(resolution.y))
        resolution = { double(image->xres), double(image->yres) };
    return { image->w, image->h, image->orientation, resolution };
}

// Whoever shows a picture goes by this, whether as a page, within one or in a window.
kw_picture_look lookOf(fz_context *ctx, const Head &head)
{
    const float usual = 297 / 25.4f * 72, largest = 420 / 25.4f * 72; // the long sides of A4 and A3
    const double widest = 5;                                          // what else pixels may be is an error
    Resolution resolution = head.resolution;
    const double shape = resolution.x / resolution.y;
    if (!isReal(resolution.x) || !isReal(resolution.y) || shape > widest || shape < 1 / widest)
        resolution = { 96, 96 };
    kw_picture_look look = { head.width, head.height, float(head.width * 72 / resolution.x),
        float(head.height * 72 / resolution.y), fz_identity };
    // The width stays and the height is stretched: a fax of 1728 by 1100 pixels at 204 by 98 an
    // inch counts 2290 down. Where the resolution is 0 by 0, shape is not a number, this test
    // fails and the pixels stay as stored.
    if (std::fabs(shape - 1) > 0.01) // a fax's pixels are higher than wide
        look.pixels_down = std::max(1, int(std::min(head.height * shape + 0.5, double(INT_MAX))));
    // Photos say 72 or 96 whatever they are, and would be metres wide.
    const int whole = int(resolution.x + 0.5);
    const float side = std::max(look.width, look.height);
    // Rounded first, since metres give 72.009 for 72. At 72, a photo of 4000 by 3000 pixels would
    // be 4000 points long, more than A3's 1190.6, and becomes 841.9 by 631.4. The 96 put in above
    // is treated alike, so a picture that says nothing shrinks from 1588 pixels on.
    if (side > largest && (whole == 72 || whole == 96) && whole == int(resolution.y + 0.5)) {
        look.width *= usual / side;
        look.height *= usual / side;
    }
    fz_image stored = {};
    stored.orientation = head.orientation;
    look.turn = fz_image_orientation_matrix(ctx, &stored);
    // The swap comes last because the sizes above are those of the rows as stored: 842 by 595
    // points are seen as 595 by 842.
    if (look.turn.a == 0) { // it lies on its side
        std::swap(look.width, look.height);
        std::swap(look.pixels_across, look.pixels_down);
    }
    return look;
}

fz_rect boundPage(fz_context *, fz_page *super)
{
    const kw_picture_look &look = reinterpret_cast<PicturePage *>(super)->look;
    return { 0, 0, look.width, look.height };
}

void runPage(fz_context *ctx, fz_page *super, fz_device *device, fz_matrix ctm, fz_cookie *)
{
    const auto page = reinterpret_cast<PicturePage *>(super);
    // The image fills the unit square, so it is turned there first and then stretched to the page,
    // whose sides lookOf has already swapped. In the other order a picture on its side would not
    // fit its page.
    const fz_matrix place = fz_concat(page->look.turn, fz_scale(page->look.width, page->look.height));
    fz_fill_image(ctx, device, page->image, fz_concat(place, ctm), 1, fz_default_color_params);
}

void dropPage(fz_context *ctx, fz_page *page)
{
    fz_drop_image(ctx, reinterpret_cast<PicturePage *>(page)->image);
}

// Whether a part of its pixels is missing or wrong, where no decoder tells.
bool lacksPixels(int format, const unsigned char *data, size_t size)
{
    if (format == FZ_IMAGE_PNG) {
        for (size_t at = 8; at + 12 <= size && memcmp(data + at + 4, "IEND", 4) != 0;) {
            const size_t length = numberAt(data + at, 4, true), sum = at + 8 + length;
            // A capital first letter marks a part that a reader cannot do without, such as IHDR or
            // IDAT.
            const bool counts = data[at + 4] < 'a'; // others do without the rest
            if (counts
                && (sum + 4 > size
                    || crc32(0, data + at + 4, uInt(length + 4)) != numberAt(data + sum, 4, true)))
                return true;
            at = sum + 4;
        }
    } else if (format == FZ_IMAGE_BMP && size > 54 && !memcmp(data, "BM", 2)
        && numberAt(data + 14, 4, false) >= 40) {
        // Rows are filled up to four bytes: 5 pixels of 24 bits are 120 bits and take 16 bytes.
        // The height is negative where the top row comes first; its absolute value is taken in 64
        // bits, as the lowest 32-bit number has none in 32.
        const uint64_t begin = numberAt(data + 10, 4, false), width = numberAt(data + 18, 4, false),
                       height = uint64_t(std::abs(int64_t(int32_t(numberAt(data + 22, 4, false))))),
                       row = (width * numberAt(data + 28, 2, false) + 31) / 32 * 4,
                       packing = numberAt(data + 30, 4, false), stated = numberAt(data + 34, 4, false);
        const bool isPacked = packing != 0 && packing != 3, isTiny = height < 2;
        // The last row may be short: with 100 rows of 16 bytes from byte 54 on, damage begins
        // below 1638 bytes. For packed pixels the stated length decides. Fewer than two rows are
        // not judged.
        return !isTiny && begin + (isPacked ? stated : row * (height - 1)) > size;
    }
    return false;
}

// The caller owns what comes back. Damage is merely noted in kw_has_met_damage, and the picture is
// loaded all the same.
fz_image *newImage(fz_context *ctx, const PictureFile *file, int number)
{
    if (lacksPixels(file->format, file->content->data, file->content->len))
        kw_has_met_damage = true;
    const Format &format = formatOf(file);
    if (!format.load)
        return fz_new_image_from_buffer(ctx, file->content);
    if (file->format == FZ_IMAGE_TIFF)
        if (fz_image *const scan = kw_new_scan_of_tiff(
                ctx, file->content->data, file->content->len, number, true))
            return scan;
    fz_pixmap *pixels = format.load(ctx, file->content->data, file->content->len, number);
    fz_image *image = nullptr;
    fz_try(ctx) image = fz_new_image_from_pixmap(ctx, pixels, nullptr);
    fz_always(ctx) fz_drop_pixmap(ctx, pixels);
    fz_catch(ctx) fz_rethrow(ctx);
    return image;
}

fz_page *loadPage(fz_context *ctx, fz_document *doc, int, int number)
{
    const auto file = reinterpret_cast<PictureFile *>(doc);
    PicturePage *const page = fz_new_derived_page(ctx, PicturePage, doc);
    // Set before anything below can raise, so that fz_drop_page finds dropPage; the image is still
    // null then, which MuPDF drops without harm.
    page->super.bound_page = boundPage;
    page->super.run_page_contents = runPage;
    page->super.drop_page = dropPage;
    fz_try(ctx)
    {
        page->image = newImage(ctx, file, number);
        page->look = lookOf(ctx, headOf(file, number, page->image));
    }
    fz_catch(ctx)
    {
        fz_drop_page(ctx, &page->super);
        fz_rethrow(ctx);
    }
    return &page->super;
}

int countPages(fz_context *, fz_document *doc, int) { return reinterpret_cast<PictureFile *>(doc)->count; }

void dropFile(fz_context *ctx, fz_document *doc)
{
    fz_drop_buffer(ctx, reinterpret_cast<PictureFile *>(doc)->content);
}

} // namespace

fz_document *kw_open_picture(fz_context *ctx, fz_stream *stream)
{
    PictureFile *const file = fz_new_derived_document(ctx, PictureFile);
    file->super.drop_document = dropFile;
    file->super.count_pages = countPages;
    file->super.load_page = loadPage;
    fz_try(ctx)
    {
        unsigned char head[8];
        // A shorter stream leaves the format at 0 as allocated, which is FZ_IMAGE_UNKNOWN, and so
        // raises below.
        if (fz_read(ctx, stream, head, sizeof head) == sizeof head)
            file->format = fz_recognize_image_format(ctx, head);
        if (file->format == FZ_IMAGE_UNKNOWN)
            fz_throw(ctx, FZ_ERROR_GENERIC, "no such kind of picture is known");
        // The eight bytes belong to the picture, so content has to begin with them again.
        fz_seek(ctx, stream, 0, SEEK_SET);
        file->content = fz_read_all(ctx, stream, 0);
        const Format &format = formatOf(file);
        file->count = format.count ? format.count(ctx, file->content->data, file->content->len) : 1;
    }
    fz_catch(ctx)
    {
        fz_drop_document(ctx, &file->super);
        fz_rethrow(ctx);
    }
    return &file->super;
}

// Documents opened here carry the address of dropFile, which is local to this file and so serves
// as a mark. Ask this first where the kind is in doubt: the two functions below cast without a
// check.
bool kw_is_picture(const fz_document *doc) { return doc && doc->drop_document == dropFile; }

kw_picture_look kw_look_at_picture(fz_context *ctx, fz_document *doc, int number)
{
    const auto file = reinterpret_cast<PictureFile *>(doc);
    const unsigned char *const data = file->content->data;
    const size_t size = file->content->len;
    if (file->format == FZ_IMAGE_TIFF)
        return lookOf(ctx, readTiff(file, number));
    if (file->format == FZ_IMAGE_PNG && size > 24) // MuPDF tells nothing of one that is cut off
        return lookOf(ctx,
            { int(numberAt(data + 16, 4, true) & INT_MAX), int(numberAt(data + 20, 4, true) & INT_MAX), 0,
                metricResolution(file->format, data, size) });
    fz_image *const head = fz_new_image_from_buffer(ctx, file->content);
    const kw_picture_look look = lookOf(ctx, headOf(file, number, head));
    fz_drop_image(ctx, head);
    return look;
}

fz_image *kw_load_picture(fz_context *ctx, fz_document *doc, int number)
{
    return newImage(ctx, reinterpret_cast<PictureFile *>(doc), number);
}

fz_matrix kw_turn_of_picture(fz_context *ctx, fz_buffer *bytes)
{
    fz_stream *stream = fz_open_buffer(ctx, bytes);
    fz_document *file = nullptr;
    fz_image *image = nullptr;
    fz_matrix turn = fz_identity;
    fz_var(file);
    fz_var(image);
    fz_try(ctx)
    {
        file = kw_open_picture(ctx, stream);
        turn = kw_look_at_picture(ctx, file, 0).turn;
        // MuPDF decodes PNG and JPEG when their pixels are asked for, not when the image is made.
        // So a small copy is asked for and dropped at once, and a broken file raises here instead
        // of giving a turn.
        image = kw_load_picture(ctx, file, 0);
        int width = 1, height = 1;
        fz_matrix small = fz_scale(1, 1); // photos are read in a fraction of their size
        fz_drop_pixmap(ctx, fz_get_pixmap_from_image(ctx, image, nullptr, &small, &width, &height));
    }
    fz_always(ctx)
    {
        fz_drop_image(ctx, image);
        fz_drop_document(ctx, file);
        fz_drop_stream(ctx, stream);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return turn;
}
