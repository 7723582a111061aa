#include "engine/ofd/sign/covered_text.h"

#include "engine/fitz/paper.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/paths.h"
#include "engine/ofd/run/page_run.h"
#include "engine/ofd/sign/parts.h"

#include <cstdlib>

// Pixels of the page's longer side, and how far a sheet reaches around what it hides: lines and letters are
// thinner.
static const float longestSide = 1200;
static const int margin = 3;

static const unsigned char *pixelAt(const fz_pixmap *pixels, int x, int y)
{
    return pixels->samples + y * pixels->stride + x * pixels->n;
}

// The same on white and on black paper.
static bool isOpaque(const fz_pixmap *onWhite, const fz_pixmap *onBlack, int x, int y)
{
    const unsigned char *a = pixelAt(onWhite, x, y), *b = pixelAt(onBlack, x, y);
    return std::abs(a[0] - b[0]) + std::abs(a[1] - b[1]) + std::abs(a[2] - b[2]) < 3 * 32;
}

static bool isBelowSheet(const fz_pixmap *onWhite, const fz_pixmap *onBlack, int x, int y)
{
    const int left = std::max(0, x - margin), right = std::min(onWhite->w - 1, x + margin);
    const int top = std::max(0, y - margin), bottom = std::min(onWhite->h - 1, y + margin);
    for (int v = top; v <= bottom; ++v)
        for (int u = left; u <= right; ++u)
            if (!isOpaque(onWhite, onBlack, u, v))
                return false;
    return true;
}

// Where the page is blank, nothing is hidden.
static bool hidesAny(const fz_pixmap *onWhite, const fz_pixmap *onBlack, const fz_pixmap *content)
{
    const int blank = 3 * 200, fewest = 4; // a decimal point changes a sum
    int count = 0;
    for (int y = 0; y < onWhite->h && count < fewest; ++y)
        for (int x = 0; x < onWhite->w && count < fewest; ++x) {
            const unsigned char *pixel = content ? pixelAt(content, x, y) : nullptr;
            count += (!pixel || pixel[0] + pixel[1] + pixel[2] < blank) && isOpaque(onWhite, onBlack, x, y)
                && isBelowSheet(onWhite, onBlack, x, y);
        }
    return count == fewest;
}

static void drawAnnots(fz_context *ctx, ofd_page *page, fz_pixmap *pixels, fz_matrix matrix)
{
    kw_draw_on(ctx, pixels, [&](fz_device *device) {
        ofd_run_page(ctx, page, device, matrix, nullptr, "View", PART_ANNOTS);
        ofd_run_page(ctx, page, device, matrix, nullptr, "Print", PART_ANNOTS | PART_PRINT_MASKS);
    });
}

static bool isCovered(fz_context *ctx, ofd_page *page)
{
    int width = 0, height = 0;
    const fz_matrix matrix = kw_paper_matrix(ofd_bound_page(ctx, &page->super), longestSide, &width, &height);
    fz_pixmap *onWhite = kw_new_paper(ctx, width, height), *onBlack = nullptr, *content = nullptr;
    bool covered = false;
    fz_var(onBlack);
    fz_var(content);
    fz_var(covered);
    fz_try(ctx)
    {
        onBlack = kw_new_paper(ctx, width, height);
        fz_clear_pixmap_with_value(ctx, onBlack, 0);
        drawAnnots(ctx, page, onWhite, matrix);
        drawAnnots(ctx, page, onBlack, matrix);
        if (hidesAny(onWhite, onBlack, nullptr)) { // else the page need not be drawn
            content = kw_new_paper(ctx, width, height);
            kw_draw_on(ctx, content, [&](fz_device *device) {
                ofd_run_page(ctx, page, device, matrix, nullptr, "View", PART_LAYERS | PART_TEMPLATES);
            });
            covered = hidesAny(onWhite, onBlack, content);
        }
    }
    fz_always(ctx)
    {
        fz_drop_pixmap(ctx, content);
        fz_drop_pixmap(ctx, onBlack);
        fz_drop_pixmap(ctx, onWhite);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return covered;
}

static bool isPageCovered(fz_context *ctx, ofd_document *doc, int number)
{
    ofd_page *page = nullptr;
    bool covered = false;
    fz_var(page);
    fz_var(covered);
    fz_try(ctx)
    {
        page = ofd_load_page(ctx, doc, number - 1);
        covered = isCovered(ctx, page);
    }
    fz_always(ctx) fz_drop_page(ctx, page ? &page->super : nullptr);
    fz_catch(ctx) fz_warn(ctx, "cannot see what annotations hide: %s", fz_caught_message(ctx));
    return covered;
}

int ofd_find_covered_page(fz_context *ctx, ofd_document *doc, const ofd_signature *signature)
{
    for (const fixpage *page : doc->pages) {
        const std::string path = ofd_page_get_annot_path(ctx, doc, page);
        if (!path.empty() && signature->open_annotations.count(ofd_part_name(doc, path))
            && isPageCovered(ctx, doc, page->number))
            return page->number;
    }
    return 0;
}
