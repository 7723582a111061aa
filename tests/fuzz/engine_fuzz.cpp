// What the engine reads from strangers, for libFuzzer. Run it by hand (preset "fuzz"):
//
//     fuzz_engine -rss_limit_mb=4096 -timeout=20 folder-with-packages-and-pages
//
// An input that begins with "<" is the content of a page, any other a whole package. What it finds becomes a
// test.
#include "engine/fitz/zip_reader.h"
#include "engine/ofd/read/document.h"
#include "engine/ofd/write/save.h"
#include "tests/engine/package_builder.h"

#include <cstdint>

static void readAllParts(fz_context *ctx, fz_archive *archive)
{
    for (int i = 0; i < fz_count_archive_entries(ctx, archive); ++i) {
        fz_try(ctx)
            fz_drop_buffer(ctx, fz_read_archive_entry(ctx, archive, fz_list_archive_entry(ctx, archive, i)));
        fz_catch(ctx) { }
    }
}

static void runPage(fz_context *ctx, fz_document *doc, int number)
{
    fz_page *page = nullptr;
    fz_pixmap *pixmap = nullptr;
    fz_var(page);
    fz_var(pixmap);
    fz_try(ctx)
    {
        page = fz_load_page(ctx, doc, number);
        const fz_rect box = fz_bound_page(ctx, page);
        if (box.x1 - box.x0 < 2000 && box.y1 - box.y0 < 2000)
            pixmap = fz_new_pixmap_from_page(ctx, page, fz_scale(0.3f, 0.3f), fz_device_rgb(ctx), 0);
    }
    fz_always(ctx)
    {
        fz_drop_pixmap(ctx, pixmap);
        fz_drop_page(ctx, page);
    }
    fz_catch(ctx) { }
}

static void readPackage(fz_context *ctx, const unsigned char *data, size_t size)
{
    fz_stream *stream = nullptr;
    ofd_document *doc = nullptr;
    fz_var(stream);
    fz_var(doc);
    fz_try(ctx)
    {
        stream = fz_open_memory(ctx, data, size);
        doc = ofd_open_document_with_stream(ctx, stream, 0);
        readAllParts(ctx, doc->archive);
        for (int i = 0; i < fz_mini(ofd_count_pages(ctx, doc), 4); ++i)
            runPage(ctx, &doc->super, i);
        fz_drop_buffer(ctx, ofd_write_document_to_buffer(ctx, doc));
    }
    fz_always(ctx)
    {
        if (doc)
            fz_drop_document(ctx, &doc->super);
        fz_drop_stream(ctx, stream);
    }
    fz_catch(ctx) { }
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    const TestContext ctx;
    const auto silent = [](void *, const char *) {};
    fz_set_warning_callback(ctx, silent, nullptr);
    fz_set_error_callback(ctx, silent, nullptr);
    std::string package;
    if (size && *data == '<') {
        package = PackageBuilder()
                      .page("")
                      .part("Doc_0/Pages/Page_0/Content.xml",
                          std::string(reinterpret_cast<const char *>(data), size))
                      .bytes();
        data = reinterpret_cast<const uint8_t *>(package.data());
        size = package.size();
    }
    readPackage(ctx, data, size);
    return 0;
}
