#include "engine/fitz/picture_pages.h"

#include "engine/fitz/tiff_file.h"

#include <algorithm>
#include <cstring>

extern "C" fz_pixmap *fz_load_gif(fz_context *ctx, const unsigned char *data, size_t size);

namespace {

struct PictureFile {
    fz_document super;
    fz_buffer *content;
    int format, count;
};

struct PicturePage {
    fz_page super;
    fz_image *image;
    float width, height; // in points
};

// Formats that may have several pictures, and those whose head alone says nothing of their content; the last
// row is for the others.
const struct Format {
    int format;
    int (*count)(fz_context *ctx, const unsigned char *data, size_t size);
    fz_pixmap *(*load)(fz_context *ctx, const unsigned char *data, size_t size, int number);
} formats[] = {
    { FZ_IMAGE_TIFF, fz_load_tiff_subimage_count, fz_load_tiff_subimage },
    { FZ_IMAGE_PNM, fz_load_pnm_subimage_count, fz_load_pnm_subimage },
    { FZ_IMAGE_JBIG2, fz_load_jbig2_subimage_count, fz_load_jbig2_subimage },
    { FZ_IMAGE_BMP, fz_load_bmp_subimage_count, fz_load_bmp_subimage },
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
        for (size_t at = 8; at + 21 <= size && memcmp(data + at + 4, "IDAT", 4) != 0;
             at += size_t(numberAt(data + at, 4, true)) + 12)
            if (!memcmp(data + at + 4, "pHYs", 4) && data[at + 16] == 1)
                return { numberAt(data + at + 8, 4, true) * metre,
                    numberAt(data + at + 12, 4, true) * metre };
    } else if (format == FZ_IMAGE_JPEG) {
        if (size > 18 && !memcmp(data + 6, "JFIF", 5) && data[13] == 2)
            return { numberAt(data + 14, 2, true) * centimetre, numberAt(data + 16, 2, true) * centimetre };
    } else if (format == FZ_IMAGE_BMP && size > 46 && numberAt(data + 14, 4, false) >= 40) {
        return { numberAt(data + 38, 4, false) * metre, numberAt(data + 42, 4, false) * metre };
    }
    return { 0, 0 };
}

// How a TIFF picture lies on paper. A page of a scanner may be stored on its side.
Resolution readTiff(const PictureFile *file, int number, fz_image *image)
{
    static const uint8_t turns[] = { 0, 1, 5, 3, 7, 6, 4, 8, 2 }; // MuPDF's numbers for those of the file
    float x = 0, y = 0;
    uint16_t unit = RESUNIT_INCH, turn = ORIENTATION_TOPLEFT;
    if (TIFF *const tiff = kw_open_tiff(file->content->data, file->content->len, number)) {
        TIFFGetField(tiff, TIFFTAG_XRESOLUTION, &x);
        TIFFGetField(tiff, TIFFTAG_YRESOLUTION, &y);
        TIFFGetFieldDefaulted(tiff, TIFFTAG_RESOLUTIONUNIT, &unit);
        TIFFGetFieldDefaulted(tiff, TIFFTAG_ORIENTATION, &turn);
        TIFFClose(tiff);
    }
    image->orientation = turn < sizeof turns ? turns[turn] : 0;
    const double inch = unit == RESUNIT_CENTIMETER ? 2.54 : 1;
    return { x * inch, y * inch };
}

// Photos say 72 or 96 whatever they are, and would be metres wide.
void findSize(PicturePage *page, Resolution resolution)
{
    const float usual = 297 / 25.4f * 72, largest = 420 / 25.4f * 72; // the long sides of A4 and A3
    const auto isReal = [](double dpi) { return dpi > 20 && dpi < 10000; };
    if (!isReal(resolution.x) || !isReal(resolution.y)) {
        int x, y;
        fz_image_resolution(page->image, &x, &y);
        resolution = { double(x), double(y) };
    }
    page->width = float(page->image->w) * 72 / resolution.x;
    page->height = float(page->image->h) * 72 / resolution.y;
    const int whole = int(resolution.x + 0.5);
    const float side = std::max(page->width, page->height);
    if (side > largest && (whole == 72 || whole == 96) && whole == int(resolution.y + 0.5)) {
        page->width *= usual / side;
        page->height *= usual / side;
    }
    if (page->image->orientation && page->image->orientation % 2 == 0) // it lies on its side
        std::swap(page->width, page->height);
}

fz_rect boundPage(fz_context *, fz_page *super)
{
    const auto page = reinterpret_cast<PicturePage *>(super);
    return { 0, 0, page->width, page->height };
}

void runPage(fz_context *ctx, fz_page *super, fz_device *device, fz_matrix ctm, fz_cookie *)
{
    const auto page = reinterpret_cast<PicturePage *>(super);
    const fz_matrix place = fz_concat(
        fz_image_orientation_matrix(ctx, page->image), fz_scale(page->width, page->height));
    fz_fill_image(ctx, device, page->image, fz_concat(place, ctm), 1, fz_default_color_params);
}

void dropPage(fz_context *ctx, fz_page *page)
{
    fz_drop_image(ctx, reinterpret_cast<PicturePage *>(page)->image);
}

fz_page *loadPage(fz_context *ctx, fz_document *doc, int, int number)
{
    const auto file = reinterpret_cast<PictureFile *>(doc);
    const Format &format = formatOf(file);
    PicturePage *const page = fz_new_derived_page(ctx, PicturePage, doc);
    page->super.bound_page = boundPage;
    page->super.run_page_contents = runPage;
    page->super.drop_page = dropPage;
    fz_pixmap *pixels = nullptr;
    fz_var(pixels);
    fz_try(ctx)
    {
        const unsigned char *const data = file->content->data;
        const size_t size = file->content->len;
        if (format.load) {
            pixels = format.load(ctx, data, size, number);
            page->image = fz_new_image_from_pixmap(ctx, pixels, nullptr);
        } else {
            page->image = fz_new_image_from_buffer(ctx, file->content);
        }
        findSize(page,
            file->format == FZ_IMAGE_TIFF ? readTiff(file, number, page->image)
                                          : metricResolution(file->format, data, size));
    }
    fz_always(ctx) fz_drop_pixmap(ctx, pixels);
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
        if (fz_read(ctx, stream, head, sizeof head) == sizeof head)
            file->format = fz_recognize_image_format(ctx, head);
        if (file->format == FZ_IMAGE_UNKNOWN)
            fz_throw(ctx, FZ_ERROR_GENERIC, "no such kind of picture is known");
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
