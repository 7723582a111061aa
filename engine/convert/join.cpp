#include "engine/convert/join.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/progress.h"
#include "engine/fitz/replace_file.h"
#include "engine/pdf/make_ofd.h"
#include "engine/pdf/make_pdf.h"
#include "engine/pdf/save.h"

namespace {

// Has `add` take the pages of each document. Doesn't raise.
template <class Add> void joinAll(fz_context *ctx, kw_joining *work, const Add &add)
{
    std::vector<int> pages;
    while (fz_document *source = work->next(&pages)) {
        fz_try(ctx)
        {
            add(source, pages);
            ++work->joined;
        }
        fz_catch(ctx) fz_warn(ctx, "a document is left out: %s", fz_caught_message(ctx));
    }
    if (!kw_may_go_on(0, 0))
        work->joined = 0;
}

void checkJoined(fz_context *ctx, const kw_joining *work)
{
    if (!work->joined)
        ofd_throw(ctx, OFD_ERROR_GENERIC, "no file was joined");
}

void writePackage(fz_context *ctx, fz_output *out, void *user)
{
    kw_joining *work = static_cast<kw_joining *>(user);
    ofd_package_writer *writer = ofd_new_package_writer(ctx, out, true);
    fz_try(ctx)
    {
        joinAll(ctx, work, [&](fz_document *source, const std::vector<int> &pages) {
            ofd_make_pages(ctx, writer, source, pages);
        });
        checkJoined(ctx, work);
        ofd_close_package_writer(ctx, writer);
    }
    fz_always(ctx) ofd_drop_package_writer(ctx, writer);
    fz_catch(ctx) fz_rethrow(ctx);
}

} // namespace

void kw_join_into_ofd(fz_context *ctx, kw_joining *work, const char *path)
{
    kw_replace_file(ctx, path, writePackage, work);
}

void kw_join_into_pdf(fz_context *ctx, kw_joining *work, const char *path)
{
    kw_pdf_maker *maker = new kw_pdf_maker;
    fz_try(ctx)
    {
        joinAll(ctx, work, [&](fz_document *source, const std::vector<int> &pages) {
            kw_pdf_make_pages(ctx, maker, source, pages);
        });
        checkJoined(ctx, work);
        kw_pdf_subset_fonts(ctx, maker);
        kw_pdf_replace_file(ctx, maker->pdf, path);
    }
    fz_always(ctx)
    {
        kw_pdf_drop_maker(ctx, maker);
        delete maker;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}
