// Making documents: new ones, the same in other formats, and files with a choice of a document's pages.
#include "engine/fitz/progress.h"
#include "engine/fitz/replace_file.h"
#include "engine/ofd/edit/attachments.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/write/fonts_subset.h"
#include "engine/ofd/write/save.h"
#include "engine/pdf/attachments.h"
#include "engine/pdf/form_template.h"
#include "engine/pdf/make_ofd.h"
#include "engine/pdf/make_pdf.h"
#include "engine/pdf/pages.h"
#include "engine/pdf/save.h"
#include "engine/pdf/whole_page.h"
#include "engine/table/guard.h"
#include "engine/table/handle_life.h"
#include "engine/table/page_list.h"
#include "engine/table/page_picture.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <strings.h>

namespace {

// What one conversion has to do. Lives outside the steps that may raise.
struct conversion {
    kwpw_document *doc;
    std::vector<int> pages;
    float resolution = 0;
    bool embed = true; // fonts of this machine that the document uses
    kw_pdf_maker maker;
};

// A resolution of 0 takes the screen's.
fz_buffer *drawPicture(fz_context *ctx, conversion *work, int number, const char *format)
{
    const float dpi = work->resolution > 0 ? std::min(work->resolution, 2400.f) : 96;
    fz_page *page = kwpw_load_fz_page(ctx, work->doc, number);
    fz_buffer *picture = nullptr;
    fz_var(picture);
    fz_try(ctx) picture = kwpw_page_picture(ctx, page, format, dpi);
    fz_always(ctx) fz_drop_page(ctx, page);
    fz_catch(ctx) fz_rethrow(ctx);
    return picture;
}

fz_buffer *makePicture(fz_context *ctx, conversion *work, const char *format)
{
    if (work->pages.size() != 1)
        ofd_throw(ctx, OFD_ERROR_ARGUMENT, "a picture shows one page");
    return drawPicture(ctx, work, work->pages[0], format);
}

// Hands each attachment of the document over.
template <class Add> void copyAttachments(fz_context *ctx, const kwpw_document *doc, const Add &add)
{
    for (int i = 0;; ++i) {
        kwpw_attachment *attachment = doc->ofd ? ofd_get_attachment(ctx, doc->ofd, i, -1)
            : doc->pdf                         ? kw_pdf_get_attachment(ctx, doc->pdf, i)
                                               : nullptr;
        if (!attachment)
            return;
        fz_try(ctx)
        {
            kwpw_load_attachment(ctx, doc, attachment);
            if (attachment->content)
                add(attachment);
        }
        fz_always(ctx) ofd_drop_attachment(ctx, attachment);
        fz_catch(ctx) fz_rethrow(ctx);
    }
}

fz_buffer *makePdf(fz_context *ctx, conversion *work, const char *)
{
    kw_pdf_make_pages(ctx, &work->maker, work->doc->doc, work->pages);
    copyAttachments(ctx, work->doc, [&](kwpw_attachment *attachment) {
        kw_pdf_add_attachment(ctx, work->maker.pdf, attachment, ATTACHMENT_RENAME);
    });
    kw_pdf_subset_fonts(ctx, &work->maker);
    return kw_pdf_write_to_buffer(ctx, work->maker.pdf);
}

void addAttachments(fz_context *ctx, const conversion *work, ofd_document *made)
{
    copyAttachments(ctx, work->doc, [&](kwpw_attachment *attachment) {
        if (ofd_add_attachment(ctx, made, attachment, ATTACHMENT_RENAME))
            ofd_throw(ctx, OFD_ERROR_RESOURCE, "an attachment cannot be written");
    });
}

// Forms are small: their package is made in memory.
void writeForm(fz_context *ctx, fz_output *out, const conversion *work)
{
    ofd_document *made = kw_pdf_new_form_template(ctx, work->doc->pdf, work->pages);
    fz_buffer *bytes = nullptr;
    fz_var(bytes);
    fz_try(ctx)
    {
        addAttachments(ctx, work, made);
        bytes = ofd_write_document_to_buffer(ctx, made);
        if (!bytes)
            ofd_throw(ctx, OFD_ERROR_RESOURCE, "the form cannot be written");
        fz_write_buffer(ctx, out, bytes);
    }
    fz_always(ctx)
    {
        fz_drop_buffer(ctx, bytes);
        fz_drop_document(ctx, &made->super);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

void writeOfd(fz_context *ctx, fz_output *out, void *user)
{
    const auto work = static_cast<conversion *>(user);
    if (work->doc->pdf && kw_pdf_has_fields(ctx, work->doc->pdf))
        return writeForm(ctx, out, work);
    ofd_package_writer *writer = ofd_new_package_writer(ctx, out, work->embed);
    fz_try(ctx)
    {
        ofd_make_pages(ctx, writer, work->doc->doc, work->pages);
        ofd_copy_information(ctx, writer, work->doc->doc);
        addAttachments(ctx, work, ofd_written_document(writer));
        ofd_close_package_writer(ctx, writer);
    }
    fz_always(ctx) ofd_drop_package_writer(ctx, writer);
    fz_catch(ctx) fz_rethrow(ctx);
}

// Text and the like: MuPDF writes them.
fz_buffer *makeOther(fz_context *ctx, conversion *work, const char *format)
{
    fz_buffer *result = fz_new_buffer(ctx, 1 << 14);
    fz_document_writer *writer = nullptr;
    fz_var(writer);
    fz_try(ctx)
    {
        writer = fz_new_document_writer_with_output(ctx, fz_new_output_with_buffer(ctx, result), format, "");
        for (size_t i = 0; i < work->pages.size(); ++i) {
            kw_step(ctx, int(i), int(work->pages.size()));
            fz_page *page = kwpw_load_fz_page(ctx, work->doc, work->pages[i]);
            fz_try(ctx)
            {
                kw_run_whole_page(
                    ctx, page, fz_begin_page(ctx, writer, fz_bound_page(ctx, page)), fz_identity);
                fz_end_page(ctx, writer);
            }
            fz_always(ctx) fz_drop_page(ctx, page);
            fz_catch(ctx) fz_rethrow(ctx);
        }
        fz_close_document_writer(ctx, writer);
    }
    fz_always(ctx) fz_drop_document_writer(ctx, writer);
    fz_catch(ctx)
    {
        fz_drop_buffer(ctx, result);
        fz_rethrow(ctx);
    }
    return result;
}

const struct target {
    const char *suffix;
    fz_buffer *(*make)(fz_context *ctx, conversion *work, const char *format);
    const char *format;  // for `make`
    kw_write_fn *stream; // writes page by page, in place of make
} targets[] = {
    { "ofd", nullptr, "", writeOfd },
    { "pdf", makePdf, "", nullptr },
    { "png", makePicture, "png", nullptr },
    { "jpg", makePicture, "jpeg", nullptr },
    { "jpeg", makePicture, "jpeg", nullptr },
    { "svg", makePicture, "svg", nullptr },
    { "pnm", makePicture, "pnm", nullptr },
    { "ppm", makePicture, "pnm", nullptr },
    { "pgm", makePicture, "gray", nullptr },
    { "pam", makePicture, "pam", nullptr },
    { "pbm", makePicture, "pbm", nullptr },
    { "pkm", makePicture, "pkm", nullptr },
    { "cbz", makeOther, "cbz", nullptr },
    { "txt", makeOther, "text", nullptr },
    { "html", makeOther, "html", nullptr },
    { "xhtml", makeOther, "xhtml", nullptr },
    { "docx", makeOther, "docx", nullptr },
    { "odt", makeOther, "odt", nullptr },
};

// A suffix, with or without its point.
const char *suffixOf(const char *format) { return *format == '.' ? format + 1 : format; }

const target *findTarget(const char *format)
{
    for (const target &one : targets) {
        if (!strcasecmp(suffixOf(format), one.suffix))
            return &one;
    }
    return nullptr;
}

// Before the first of several files is written.
void checkPages(fz_context *ctx, const conversion *work)
{
    for (int number : work->pages) {
        fz_page *page = kwpw_load_fz_page(ctx, work->doc, number);
        fz_rect drawn;
        fz_device *device = nullptr;
        fz_var(device);
        fz_try(ctx)
        {
            device = fz_new_bbox_device(ctx, &drawn);
            kw_run_whole_page(ctx, page, device, fz_identity);
            fz_close_device(ctx, device);
        }
        fz_always(ctx)
        {
            fz_drop_device(ctx, device);
            fz_drop_page(ctx, page);
        }
        fz_catch(ctx) fz_rethrow(ctx);
    }
}

// "a.png" for a single page, else "a_1.png" and so on.
void writePictures(fz_context *ctx, conversion *work, const char *path, const char *format)
{
    const char *point = strrchr(path, '.');
    int done = 0;
    const int stem = int(point && !strchr(point, '/') ? point - path : ptrdiff_t(strlen(path)));
    if (work->pages.size() > 1)
        checkPages(ctx, work);
    for (int number : work->pages) {
        kw_step(ctx, done++, int(work->pages.size()));
        char name[PATH_MAX];
        if (work->pages.size() == 1)
            snprintf(name, sizeof name, "%s", path);
        else
            snprintf(name, sizeof name, "%.*s_%d%s", stem, path, number, path + stem);
        fz_buffer *picture = drawPicture(ctx, work, number, format);
        fz_try(ctx) kw_replace_file_with(ctx, name, picture);
        fz_always(ctx) fz_drop_buffer(ctx, picture);
        fz_catch(ctx) fz_rethrow(ctx);
    }
}

// The author of a protected PDF document decides whether others may take its content.
bool forbidsCopies(const kwpw_document *doc)
{
    return doc->pdf && doc->needs_password && !kwpw_pdf_permits(doc, FZ_PERMISSION_COPY);
}

// Runs `steps(ctx, work)` on the chosen pages.
template <class Steps>
kwpw_result convert(kwpw_document *doc, const char *pages, int embed, float resolution, const char *operation,
    const Steps &steps)
{
    if (!doc || !doc->doc || kwpw_is_locked(doc) || forbidsCopies(doc))
        return doc && doc->doc ? KWPW_ENCRYPTED : KWPW_BAD_ARGUMENT;
    conversion work;
    work.doc = doc;
    work.resolution = resolution;
    work.embed = embed == 1;
    work.pages = kwpw_parse_pages(pages, std::max(0, kwpw_count_pages(doc)));
    if (work.pages.empty())
        return KWPW_CONVERT_FAILED;
    const kwpw_result result = kwpw_guard(doc, operation, [&](fz_context *ctx) { steps(ctx, &work); });
    kw_pdf_drop_maker(doc->ctx, &work.maker);
    return result == KWPW_OK || result == KWPW_PAGE_UNREADABLE ? result : KWPW_CONVERT_FAILED;
}

// Deletes all pages but these and puts them into this order; 0 or the code of the first step that fails.
kwpw_result keepPages(kwpw_document *doc, const std::vector<int> &pages)
{
    bool whole = true;
    for (int number = kwpw_count_pages(doc); number > 0; --number) {
        if (!kw_may_go_on(0, 0))
            return KWPW_FAILED;
        if (std::find(pages.begin(), pages.end(), number) == pages.end()) {
            if (whole && doc->pdf) // a signed file would keep what is deleted
                kwpw_guard(doc, __func__, [&](fz_context *ctx) { kw_pdf_give_up_signatures(ctx, doc->pdf); });
            whole = false;
            const kwpw_result result = kwpw_delete_page(doc, number);
            if (result != KWPW_OK)
                return result;
        }
    }
    std::vector<int> left = pages; // as they stand
    std::sort(left.begin(), left.end());
    left.erase(std::unique(left.begin(), left.end()), left.end());
    auto place = left.begin();
    for (int page : pages) {
        const auto now = std::find(place, left.end(), page);
        if (now == left.end()) // named twice
            continue;
        if (now != place) {
            const kwpw_result result = kwpw_move_page_to(
                doc, int(now - left.begin()) + 1, int(place - left.begin()) + 1);
            if (result != KWPW_OK)
                return result;
            std::rotate(place, now, now + 1);
        }
        ++place;
    }
    return KWPW_OK;
}

bool isAll(const char *pages) { return !pages || !*pages || *pages == '*' || !strcmp(pages, "all"); }

// Opens a package of these bytes, which it takes over.
kwpw_document *openBytes(void *data, int length)
{
    kwpw_document *doc = kwpw_new_handle();
    if (!doc) {
        free(data);
        return nullptr;
    }
    fz_document *opened = nullptr;
    kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        fz_buffer *bytes = fz_new_buffer_from_data(ctx, static_cast<unsigned char *>(data), size_t(length));
        fz_try(ctx) opened = &ofd_open_document_with_buffer(ctx, bytes)->super;
        fz_always(ctx) fz_drop_buffer(ctx, bytes);
        fz_catch(ctx) fz_rethrow(ctx);
    });
    kwpw_set_document(doc, opened, KWPW_TYPE_OFD);
    return doc;
}

// A package with these pages of a package: a copy that loses the others. It does so before it becomes a file,
// so that none with all pages is left when that fails.
kwpw_result copyPackage(kwpw_document *doc, const char *path, const char *pages, bool embedFonts)
{
    if (kwpw_document_encrypt_type(doc) > 0)
        return KWPW_ENCRYPTED;
    const std::vector<int> kept = kwpw_parse_pages(pages, std::max(0, kwpw_count_pages(doc)));
    if (kept.empty())
        return KWPW_CONVERT_FAILED;
    ofd_embedded_fonts added;
    void *data = nullptr;
    int length = 0;
    kwpw_result result = kwpw_guard(doc, __func__, [&](fz_context *ctx) -> int {
        if (embedFonts)
            ofd_embed_fonts(ctx, doc->ofd, &added);
        if (isAll(pages))
            return ofd_save_copy(ctx, doc->ofd, path);
        fz_buffer *bytes = ofd_write_document_to_buffer(ctx, doc->ofd);
        if (bytes)
            length = kwpw_hand_out(ctx, bytes, &data);
        return bytes ? 0 : int(OFD_ERROR_RESOURCE);
    });
    ofd_remove_embedded_fonts(doc->ctx, doc->ofd, added);
    if (result != KWPW_OK || isAll(pages))
        return result == KWPW_OK ? KWPW_OK : KWPW_CONVERT_FAILED;
    kwpw_document *copy = openBytes(data, length);
    result = copy && copy->doc ? kwpw_switch_doc(copy, doc->doc_index) : KWPW_CONVERT_FAILED;
    if (result == KWPW_OK)
        result = keepPages(copy, kept);
    if (result == KWPW_OK)
        result = kwpw_save_document_as(copy, path);
    kwpw_close_document(copy);
    return result;
}

// Opens a file for one operation.
template <class Steps> kwpw_result withFile(const char *path, const Steps &steps)
{
    kwpw_document *doc = nullptr;
    kwpw_result result = kwpw_open_document(path, &doc, 0);
    if (result == KWPW_OK) {
        result = steps(doc);
        kwpw_close_document(doc);
    }
    return result;
}

} // namespace

kwpw_result kwpw_document_convert_range(
    kwpw_document *doc, const char *dst, const char *format, int embed, const char *pages, float resolution)
{
    if (!doc || !doc->doc || !dst || !*dst || !format)
        return KWPW_BAD_ARGUMENT;
    if (doc->ofd && !strcasecmp(suffixOf(format), "ofd"))
        return copyPackage(doc, dst, pages, embed == 1);
    const target *target = findTarget(format);
    if (!target)
        return KWPW_NO_WRITER;
    return convert(doc, pages, embed, resolution, __func__, [&](fz_context *ctx, conversion *work) {
        if (target->make == makePicture)
            return writePictures(ctx, work, dst, target->format);
        if (target->stream)
            return kw_replace_file(ctx, dst, target->stream, work);
        fz_buffer *bytes = target->make(ctx, work, target->format);
        fz_try(ctx) kw_replace_file_with(ctx, dst, bytes);
        fz_always(ctx) fz_drop_buffer(ctx, bytes);
        fz_catch(ctx) fz_rethrow(ctx);
    });
}

kwpw_result kwpw_document_convert(kwpw_document *doc, const char *dst, const char *format, int embed)
{
    return kwpw_document_convert_range(doc, dst, format, embed, nullptr, 0);
}

kwpw_result kwpw_document_resave_ofd(kwpw_document *doc, const char *dst)
{
    return kwpw_document_convert(doc, dst, "ofd", 1);
}

static bool isForm(kwpw_document *doc)
{
    const int type = kwpw_document_get_type(doc);
    return type == KWPW_TYPE_OFD_FORM || type == KWPW_TYPE_OFD_TEMPLATE;
}

kwpw_result kwpw_pdf_form_to_ofd_template(const char *src, const char *dst, const char *pages)
{
    if (!src || !dst)
        return KWPW_BAD_ARGUMENT;
    return withFile(src, [&](kwpw_document *doc) {
        return doc->pdf ? kwpw_document_convert_range(doc, dst, "ofd", 1, pages, 0) : KWPW_BAD_ARGUMENT;
    });
}

kwpw_result kwpw_convert_to_ofd(const char *src, const char *dst, const char *pages)
{
    if (!src || !dst)
        return KWPW_BAD_ARGUMENT;
    return withFile(src, [&](kwpw_document *doc) {
        return isForm(doc) ? KWPW_OK : kwpw_document_convert_range(doc, dst, "ofd", 1, pages, 0);
    });
}

int kwpw_check_document(const char *path)
{
    if (!path)
        return KWPW_BAD_ARGUMENT;
    return withFile(path, [](kwpw_document *doc) { return doc->ofd && !isForm(doc) ? 1 : 0; });
}

kwpw_result kwpw_document_convert_file(const char *src, const char *dst, const char *, const char *format,
    int embed, const char *pages, float resolution)
{
    if (!src || !dst || !format)
        return KWPW_BAD_ARGUMENT;
    return withFile(src, [&](kwpw_document *doc) {
        return kwpw_document_convert_range(doc, dst, format, embed, pages, resolution);
    });
}

kwpw_result kwpw_document_convert_to_buffer(kwpw_document *doc, void **data, int *length, const char *format,
    int embed, const char *pages, float resolution)
{
    if (data)
        *data = nullptr;
    if (length)
        *length = 0;
    if (!doc || !doc->doc || !data || !length || !format)
        return KWPW_BAD_ARGUMENT;
    const target *target = findTarget(format);
    if (!target)
        return KWPW_NO_WRITER;
    return convert(doc, pages, embed, resolution, __func__, [&](fz_context *ctx, conversion *work) {
        fz_buffer *bytes = target->stream ? kw_written_bytes(ctx, target->stream, work)
                                          : target->make(ctx, work, target->format);
        *length = kwpw_hand_out(ctx, bytes, data);
    });
}

// The files of one conversion. All share one handle, for MuPDF copies pages within one context only.
struct joining {
    kwpw_document *doc;
    const char *files;
    int length;
    kw_pdf_maker maker;
    int written = 0; // files
};

// Opens the files in turn and hands their pages to `add`; answers how many of them it took. None when it was
// stopped: a part of them must not pass for the whole.
template <class Add> static int joinFiles(const joining *work, const Add &add)
{
    kwpw_document *doc = work->doc;
    int written = 0;
    for (const char *file = work->files, *end = file + work->length; file < end;
         file += strnlen(file, size_t(end - file)) + 1) {
        if (!kw_may_go_on(0, 0))
            return 0;
        const std::string path(file, strnlen(file, size_t(end - file)));
        kwpw_document_type type = KWPW_TYPE_UNKNOWN;
        fz_document *opened = nullptr;
        std::vector<int> pages;
        kwpw_guard(
            doc, __func__, [&](fz_context *ctx) { opened = kw_open_document(ctx, path.c_str(), &type); });
        kwpw_set_document(doc, opened, type);
        if (!opened || kwpw_document_encrypt_type(doc) > 0)
            continue;
        pages = kwpw_parse_pages(nullptr, std::max(0, kwpw_count_pages(doc)));
        written += !pages.empty()
            && kwpw_guard(doc, __func__, [&](fz_context *ctx) { add(ctx, pages); }) == KWPW_OK;
    }
    return kw_may_go_on(0, 0) ? written : 0;
}

static void joinIntoPackage(fz_context *ctx, fz_output *out, void *user)
{
    joining *work = static_cast<joining *>(user);
    ofd_package_writer *writer = ofd_new_package_writer(ctx, out, true);
    fz_try(ctx)
    {
        work->written = joinFiles(work, [&](fz_context *ctx, const std::vector<int> &pages) {
            ofd_make_pages(ctx, writer, work->doc->doc, pages);
        });
        if (!work->written)
            ofd_throw(ctx, OFD_ERROR_GENERIC, "no file was joined");
        ofd_close_package_writer(ctx, writer);
    }
    fz_always(ctx) ofd_drop_package_writer(ctx, writer);
    fz_catch(ctx) fz_rethrow(ctx);
}

kwpw_result kwpw_document_convert_files(
    const char *dst, const char *format, const char *, const char *files, int length)
{
    if (!dst || !format || (length > 0 && !files))
        return KWPW_BAD_ARGUMENT;
    const bool package = !strcasecmp(suffixOf(format), "ofd");
    if (!package && strcasecmp(suffixOf(format), "pdf") != 0)
        return KWPW_NO_WRITER;
    joining work = { kwpw_new_handle(), files, length, {} };
    kwpw_document *doc = work.doc;
    if (!doc)
        return KWPW_NO_MEMORY;
    kwpw_result result = KWPW_CONVERT_FAILED;
    if (package) {
        result = kwpw_guard(
            doc, __func__, [&](fz_context *ctx) { kw_replace_file(ctx, dst, joinIntoPackage, &work); });
        if (result != KWPW_OK)
            result = work.written > 0 ? KWPW_IN_USE : KWPW_CONVERT_FAILED;
    } else if (joinFiles(&work,
                   [&](fz_context *ctx, const std::vector<int> &pages) {
                       kw_pdf_make_pages(ctx, &work.maker, doc->doc, pages);
                   })
        > 0) {
        result = kwpw_guard(doc, __func__, [&](fz_context *ctx) {
            kw_pdf_subset_fonts(ctx, &work.maker);
            kw_pdf_replace_file(ctx, work.maker.pdf, dst);
        });
        if (result != KWPW_OK)
            result = KWPW_IN_USE;
    }
    kw_pdf_drop_maker(doc->ctx, &work.maker);
    kwpw_close_document(doc);
    return result;
}

kwpw_result kwpw_split_document(const char *src, const char *dst, const char *, const char *pages)
{
    if (!src || !dst)
        return KWPW_BAD_ARGUMENT;
    return withFile(src, [&](kwpw_document *doc) {
        const std::vector<int> kept = kwpw_parse_pages(pages, std::max(0, kwpw_count_pages(doc)));
        if (kept.empty())
            return KWPW_BAD_ARGUMENT;
        const kwpw_result result = keepPages(doc, kept);
        return result == KWPW_OK ? kwpw_save_document_as(doc, dst) : result;
    });
}

kwpw_result kwpw_create_document(kwpw_document **out, int type, int x0, int y0, int x1, int y1)
{
    if (!out)
        return KWPW_BAD_ARGUMENT;
    *out = nullptr;
    kwpw_document *doc = kwpw_new_handle();
    if (!doc)
        return KWPW_NO_MEMORY;
    const float points = 72 / 25.4f;
    const fz_rect page = { x0 * points, y0 * points, x1 * points, y1 * points };
    fz_document *made = nullptr;
    kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        if (type == 0)
            made = &ofd_new_document(ctx, &page)->super;
        else if (type == 1 && !fz_is_empty_rect(page))
            made = &kw_pdf_create_document_with_page(ctx, &page)->super;
    });
    kwpw_set_document(doc, made, type == 0 ? KWPW_TYPE_OFD : KWPW_TYPE_PDF);
    if (!made || kwpw_activate_body(doc) != KWPW_OK) {
        kwpw_close_document(doc);
        return KWPW_OPEN_FAILED;
    }
    *out = doc;
    return KWPW_OK;
}
