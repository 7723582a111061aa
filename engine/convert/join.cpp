/*
 * Runs every document that `next` hands out through one loop, `joinAll`, which is given the steps
 * of a package writer or of a PDF maker. The loop counts in `joined`; a count of 0 tells the steps
 * that the first document is still being added, and after the loop it stands for failure. Both
 * ways check that count before they finish their output. The finished file is then read back
 * inside the callback of `kw_replace_file`, so a raise there reaches that function before its work
 * is done.
 */
#include "engine/convert/join.h"

#include "engine/fitz/errors.h"
#include "engine/fitz/progress.h"
#include "engine/fitz/replace_file.h"
#include "engine/pdf/docinfo.h"
#include "engine/pdf/make_ofd.h"
#include "engine/pdf/make_pdf.h"
#include "engine/pdf/save.h"

namespace {

// Has `add` take the pages of each document, then `addRest` what else it has; a document without the latter
// is not whole.
template <class Add, class AddRest>
void joinAll(fz_context *ctx, kw_joining *work, const Add &add, const AddRest &addRest)
{
    // On the heap because a raise jumps over destructors; the pointer itself doesn't change inside
    // the try.
    std::vector<int> *pages = new std::vector<int>;
    kw_source source = {};
    bool whole = true;
    fz_var(whole);
    while (whole && work->next(&source, pages)) {
        // Tells a document that failed before its pages were in from one that failed after. If the
        // third of three raises in `add`, the first two still count; if it raises in `addRest`,
        // nothing is joined.
        bool added = false;
        fz_var(added);
        fz_try(ctx)
        {
            add(source.doc, *pages);
            added = true;
            addRest(source, *pages);
            kw_add_secrets(ctx, source.doc, *pages, &work->secrets);
            // Counted last, so that `joined` is still 0 while `addRest` runs for the first
            // document that succeeds.
            ++work->joined;
        }
        fz_catch(ctx)
        {
            fz_warn(ctx, "a document is left out: %s", fz_caught_message(ctx));
            whole = !added;
        }
    }
    delete pages;
    // Both ends, a document that is not whole and work that was to stop, become the 0 that
    // `checkJoined` raises on.
    if (!whole || !kw_may_go_on(0, 0))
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
        joinAll(
            ctx, work,
            [&](fz_document *source, const std::vector<int> &pages) {
                ofd_make_pages(ctx, writer, source, pages, work->making);
            },
            [&](const kw_source &source, const std::vector<int> &pages) {
                // If the first document could not be added, the next one finds 0 here too and
                // gives its information instead.
                if (!work->joined)
                    ofd_copy_information(ctx, writer, source.doc);
                kw_copy_restrictions(ctx, source, ofd_written_document(writer));
                kw_copy_attachments(ctx, source, pages, ofd_written_document(writer));
            });
        checkJoined(ctx, work);
        // Must come before the two checks below, which read the output as a complete file.
        ofd_close_package_writer(ctx, writer);
        kw_read_pictures_back(ctx, out, true);
        kw_read_back(ctx, out, work->secrets);
    }
    fz_always(ctx) ofd_drop_package_writer(ctx, writer);
    fz_catch(ctx) fz_rethrow(ctx);
}

// `kw_replace_file` passes on one pointer only, so maker and secrets travel together. The secrets
// are a reference and must outlive the call.
struct Made {
    kw_pdf_maker *maker;
    const kw_secrets &secrets;
};

void writeDocument(fz_context *ctx, fz_output *out, void *user)
{
    const Made &made = *static_cast<const Made *>(user);
    kw_pdf_write_made(ctx, out, made.maker);
    kw_read_pictures_back(ctx, out, false);
    kw_read_back(ctx, out, made.secrets);
}

} // namespace

void kw_join_into_ofd(fz_context *ctx, kw_joining *work, const char *path)
{
    kw_replace_file(ctx, path, writePackage, work);
}

void kw_join_into_pdf(fz_context *ctx, kw_joining *work, const char *path)
{
    kw_pdf_maker *maker = kw_pdf_new_file_maker(work->making);
    fz_try(ctx)
    {
        joinAll(
            ctx, work,
            [&](fz_document *source, const std::vector<int> &pages) {
                kw_pdf_make_pages(ctx, maker, source, pages);
                kw_pdf_add_bookmarks(ctx, maker, source, pages);
            },
            [&](const kw_source &source, const std::vector<int> &pages) {
                if (!work->joined)
                    kw_pdf_copy_doc_info(ctx, maker->pdf, source.doc, maker->covered);
                kw_copy_restrictions(source, maker);
                kw_copy_attachments(ctx, source, pages, maker);
            });
        checkJoined(ctx, work);
        // The whole PDF is made before the path is touched; in the callback it is only written and
        // read back.
        kw_pdf_finish(ctx, maker);
        Made made = { maker, work->secrets };
        kw_replace_file(ctx, path, writeDocument, &made);
    }
    fz_always(ctx)
    {
        // The first call gives up what the maker holds, the second the struct itself.
        kw_pdf_drop_maker(ctx, maker);
        delete maker;
    }
    fz_catch(ctx) fz_rethrow(ctx);
}
