// A page of a test package as pixels, asked for by millimetres.
#ifndef TESTS_ENGINE_PICTURE_H
#define TESTS_ENGINE_PICTURE_H

#include "engine/ofd/read/page.h"
#include "engine/ofd/run/page_run.h"
#include "tests/engine/open_package.h"

#include <string>

// Renders one page into an RGB pixmap while constructing, so that tests can then read single
// pixels by their distance from the page's upper left corner. Both constructors load page 0, fill
// a pixmap of the page's bounds with white, run the page through a draw device and drop everything
// but the pixels. The package lends its fitz context to this even where the page comes from a
// file.
class Picture {
public:
    static const int everything = PART_LAYERS | PART_TEMPLATES | PART_ANNOTS | PART_SEALS;

    // Ten pixels a millimetre. usage as for printing, parts as in page_run.h.
    explicit Picture(const PackageBuilder &builder, const char *usage = "View", int parts = everything)
        : package(builder)
    {
        fz_context *ctx = package.ctx;
        ofd_page *page = ofd_load_page(ctx, package, 0);
        // Page units are points: a millimetre is 72/25.4 of them, and times 254/72 that makes 10
        // pixels, the factor at() relies on.
        const fz_matrix matrix = fz_scale(254.0f / 72, 254.0f / 72);
        pixels = whitePage(ctx, &page->super, matrix);
        fz_device *device = fz_new_draw_device(ctx, matrix, pixels);
        ofd_run_page(ctx, page, device, fz_identity, nullptr, usage, parts);
        fz_close_device(ctx, device); // raises when a clip was left on the device
        fz_drop_device(ctx, device);
        fz_drop_page(ctx, &page->super);
    }
    // The first page of a file of another kind.
    explicit Picture(const std::string &file)
        : package(PackageBuilder())
    {
        fz_context *ctx = package.ctx;
        fz_document *doc = fz_open_document(ctx, file.c_str());
        fz_page *page = fz_load_page(ctx, doc, 0);
        const fz_matrix matrix = fz_scale(254.0f / 72, 254.0f / 72);
        pixels = whitePage(ctx, page, matrix);
        fz_device *device = fz_new_draw_device(ctx, matrix, pixels);
        fz_run_page(ctx, page, device, fz_identity, nullptr);
        fz_close_device(ctx, device);
        fz_drop_device(ctx, device);
        fz_drop_page(ctx, page);
        fz_drop_document(ctx, doc);
    }
    ~Picture() { fz_drop_pixmap(package.ctx, pixels); }
    Picture(const Picture &) = delete;
    Picture &operator=(const Picture &) = delete;

    // "rgb" with a digit for each: 0 none, 9 full.
    std::string at(double x, double y) const
    {
        const int px = int(x * 10), py = int(y * 10);
        if (px < 0 || py < 0 || px >= pixels->w || py >= pixels->h)
            return "outside";
        const unsigned char *p = pixels->samples + py * pixels->stride + px * 3;
        std::string color;
        // Rounds to the nearest of ten steps: 128 gives (1152 + 127) / 255 = 5, and 255 gives 9.
        for (int i = 0; i < 3; ++i)
            color += char('0' + (p[i] * 9 + 127) / 255);
        return color;
    }

private:
    static fz_pixmap *whitePage(fz_context *ctx, fz_page *page, fz_matrix matrix)
    {
        fz_pixmap *pixels = fz_new_pixmap_with_bbox(ctx, fz_device_rgb(ctx),
            fz_round_rect(fz_transform_rect(fz_bound_page(ctx, page), matrix)), nullptr, 0);
        fz_clear_pixmap_with_value(ctx, pixels, 0xff);
        return pixels;
    }

    // Owns the context in which the pixels are dropped; the destructor's body runs before the
    // members go, so it still exists then.
    OpenPackage package;
    fz_pixmap *pixels;
};

#endif
