// Making documents: new ones, the same in other formats, and files with a choice of a document's pages.
#include "engine/convert/choose_pages.h"
#include "engine/convert/formats.h"
#include "engine/convert/join.h"
#include "engine/convert/package_copy.h"
#include "engine/fitz/errors.h"
#include "engine/ofd/read/open.h"
#include "engine/ofd/write/version_files.h"
#include "engine/pdf/make_pdf.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/page_edges.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"
#include "engine/table/library.h"
#include "engine/table/on_file.h"
#include "engine/table/page_list.h"
#include "engine/table/whole.h"

#include <algorithm>
#include <cstring>
#include <strings.h>
#include <unistd.h>
#include <utility>

namespace {

// A page count below zero is raised to 0, so the parser never gets a negative limit. join() and
// kwpw_split_document() pass null to get the document's full list.
std::vector<int> choose(kwpw_document *doc, const char *pages)
{
    return kwpw_parse_pages(pages, std::max(0, kwpw_count_pages(doc)));
}

// The author of a protected document decides whether others may take its content.
bool forbidsCopies(kwpw_document *doc) { return doc->needs_password && !kwpw_get_perm_export(doc); }

// For an empty choice: if the document has pages, the list is to blame and the conversion failed;
// if not, the document itself is empty.
kwpw_result whyNoPages(kwpw_document *doc)
{
    return kwpw_count_pages(doc) > 0 ? KWPW_CONVERT_FAILED : KWPW_EMPTY_DOCUMENT;
}

// Runs `steps(ctx, work)` on the chosen pages.
template <class Steps>
kwpw_result convert(kwpw_document *doc, const char *pages, int embed, float resolution, const char *operation,
    const Steps &steps)
{
    // This stands before any page is chosen or drawn, so a locked document and one whose author
    // forbids export give the same answer, whatever the page list says.
    if (kwpw_is_locked(doc) || forbidsCopies(doc))
        return KWPW_ENCRYPTED;
    // Only an embed of exactly 1 asks for embedding; other values, also nonzero ones, mean no.
    const kw_conversion work = { kwpw_source(doc), choose(doc, pages), resolution, embed == 1,
        kwpw_making() };
    if (work.pages.empty())
        return whyNoPages(doc);
    kwpw_judge_seals_for_others(doc);
    const kwpw_result result = kwpw_guard(doc, operation, [&](fz_context *ctx) { steps(ctx, work); });
    // Success is not the last word: damage found in the chosen pages can still turn it into
    // another result.
    if (result == KWPW_OK)
        return kwpw_tell_damage(doc, work.pages);
    // The others say no more than that it failed.
    const bool saysWhy = result == KWPW_PAGE_UNREADABLE || result == KWPW_DAMAGED;
    return saysWhy ? result : KWPW_CONVERT_FAILED;
}

// Only the first character is looked at for the star, so "*2" means all pages as well. "all" must
// be in small letters and stand alone.
bool isAll(const char *pages) { return !pages || !*pages || *pages == '*' || !strcmp(pages, "all"); }

// Pages that are taken out of a package are copied as they are, without being drawn.
void checkTexts(fz_context *ctx, kwpw_document *doc, const std::vector<int> &pages)
{
    for (const int number : pages) {
        fz_page *page = kwpw_load_fz_page(ctx, doc, number);
        // The text is read just to see whether the page can be, and dropped at once. fz_always
        // drops the page on both ways, and the rethrow carries the error to copyPackage(), which
        // then stops before anything is written.
        fz_try(ctx) ofd_page_drop_text(doc->kind->read_text(ctx, page));
        fz_always(ctx) fz_drop_page(ctx, page);
        fz_catch(ctx) fz_rethrow(ctx);
    }
}

kwpw_result copyPackage(kwpw_document *doc, const char *path, const char *pages, bool embedFonts)
{
    // An encrypted package is not copied. mustBeMade() answers false for it, so that it comes here
    // and gets this answer.
    if (kwpw_document_encrypt_type(doc) > 0)
        return KWPW_ENCRYPTED;
    const std::vector<int> kept = choose(doc, pages);
    if (kept.empty())
        return whyNoPages(doc);
    if (!isAll(pages)) {
        const kwpw_result readable = kwpw_guard(
            doc, __func__, [&](fz_context *ctx) { checkTexts(ctx, doc, kept); });
        if (readable != KWPW_OK)
            return readable;
        kwpw_judge_seals_for_others(doc); // while they can be
    }
    // Null in place of the list asks for the whole package, while a list, even one that names
    // every page, is a choice and has been through checkTexts() first.
    const kwpw_result result = kwpw_run(doc, __func__, [&](fz_context *ctx, ofd_document *ofd) {
        return kwpw_written(doc,
            ofd_copy_package(ctx, ofd, doc->doc_index, isAll(pages) ? nullptr : &kept, embedFonts, path));
    });
    return result == KWPW_OK ? kwpw_tell_damage(doc, kept, true) : result;
}

bool isPackage(kwpw_document *doc) { return kwpw_has(doc, ofd_copy_package); }

// Who names pages gets these alone, without the package's other documents and versions, and without what
// masks cover or stands beyond an edge: such pages are made anew. A copy of the whole package is still its
// own, with masks that can be taken off.
bool mustBeMade(kwpw_document *doc, const char *pages)
{
    // All pages means a plain copy, so there is nothing to look for. In the other case the cheap
    // questions about further documents and versions come before the search through the pages.
    if (isAll(pages) || kwpw_document_encrypt_type(doc) > 0)
        return false;
    const std::vector<int> chosen = choose(doc, pages);
    if (isPackage(doc) && (doc->ofd->bodies.size() > 1 || ofd_has_other_versions(doc->ofd)))
        return true;
    bool hides = false;
    kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        // For a package just the chosen pages are searched. For other documents the question goes
        // to the whole document, so a mask on a page that was not chosen counts too.
        hides = isPackage(doc) ? kw_hides_something(ctx, doc->ofd, chosen) : kw_any_masked(ctx, doc->doc);
    });
    return hides;
}

bool hasPages(kwpw_document *doc)
{
    return doc->doc && kwpw_document_encrypt_type(doc) <= 0 && kwpw_count_pages(doc) > 0;
}

// "a.pdf：原文件已损坏：第 2 页有内容缺失", for who has given several files.
void addLine(std::string *lines, const kwpw_document *doc, const std::string &text)
{
    // Without a slash rfind() gives npos, and adding 1 wraps it to 0, so the whole name is kept. A
    // document without a file name gets the text alone, without the colon.
    const std::string name = doc->file_name.substr(doc->file_name.rfind('/') + 1);
    *lines += (lines->empty() ? "" : "\n") + name + (name.empty() ? "" : "：") + text;
}

void openFile(kwpw_document *doc, const std::string &path)
{
    // The name is set before opening, so that addLine() can name a file that would not open. In
    // that case opened stays null, hasPages() answers false, and the caller goes on to the next
    // file.
    doc->file_name = path;
    kwpw_document_type type = KWPW_TYPE_UNKNOWN;
    fz_document *opened = nullptr;
    kwpw_guard(doc, __func__, [&](fz_context *ctx) { opened = kw_open_document(ctx, path.c_str(), &type); });
    kwpw_set_document(doc, opened, type);
    doc->doc_index = 0;
}

// A package may hold several documents. False behind the last one.
bool openNextBody(kwpw_document *doc)
{
    // Documents without pages are passed over. With three of them, the second empty, a call at
    // index 0 goes to 1, then 2, and answers true; the next call finds 3 < 3 false and ends.
    while (doc->doc && doc->doc_index + 1 < kwpw_count_doc_bodies(doc)) {
        if (kwpw_switch_doc(doc, doc->doc_index + 1) != KWPW_OK)
            return false;
        if (hasPages(doc))
            return true;
    }
    return false;
}

// `next()` lets the handle show the next document, or answers false. It adds to `lacking` what it left out.
template <class Next>
kwpw_result join(kwpw_document *doc, const char *dst, bool package, const char *operation,
    std::string *lacking, const Next &next)
{
    // The joined count in work is compared with the local one to see what became of a document.
    // taken keeps the pages handed out last, for their damage can be told only after they have
    // been read.
    kw_joining work;
    int joined = 0;
    std::vector<int> taken;
    work.making = kwpw_making();
    work.next = [&](kw_source *source, std::vector<int> *pages) {
        // This looks back at the document handed out by the call before. If pages were given but
        // the count did not rise, it could not be read; otherwise its damage is asked for. It must
        // come before next(), which puts another document and file name into the handle. On the
        // first call taken is empty and there is nothing to report.
        if (work.joined == joined && !taken.empty())
            addLine(lacking, doc, "无法读取");
        else if (kwpw_tell_damage(doc, taken) != KWPW_OK)
            addLine(lacking, doc, doc->last_error);
        joined = work.joined;
        taken.clear();
        // The order matters: once kw_may_go_on() says no, no further document is opened. Both
        // cases end the joining in the same way, with false.
        if (!kw_may_go_on(0, 0) || !next())
            return false;
        kwpw_judge_seals(doc, true);
        *source = kwpw_source(doc);
        *pages = taken = choose(doc, nullptr);
        return true;
    };
    const kwpw_result result = kwpw_guard(doc, operation,
        [&](fz_context *ctx) { (package ? kw_join_into_ofd : kw_join_into_pdf)(ctx, &work, dst); });
    // The file was written, but documents or parts of them were left out. The collected lines
    // become the error text, one for each case.
    if (result == KWPW_OK)
        return lacking->empty() ? result : kwpw_fail(doc, KWPW_INCOMPLETE, *lacking);
    if (result == KWPW_PAGE_UNREADABLE || result == KWPW_DAMAGED)
        return result;
    // If at least one document was joined, the sources could be read, and the failure is put down
    // to the target. With none joined it is a plain failure to convert.
    return work.joined ? KWPW_IN_USE : KWPW_CONVERT_FAILED;
}

// All documents of a package as one. What is no PDF file is made out of one.
kwpw_result convertBodies(kwpw_document *doc, const char *dst, const char *format, float resolution)
{
    const bool pdf = !strcasecmp(kw_suffix(format), "pdf");
    // The file in between stands beside the target: "a.docx" gives "a.docx.XXXXXX.pdf". mkstemps()
    // puts the real name into the string in place of the six X; the 4 is the length of ".pdf". For
    // a PDF the target itself is written.
    std::string whole = dst + std::string(pdf ? "" : ".XXXXXX.pdf");
    const int file = pdf ? -1 : mkstemps(whole.data(), 4);
    if (!pdf && file < 0)
        return KWPW_IN_USE;
    // The handle already shows a document. If it has pages, the first call hands it out as it is,
    // and std::exchange() clears the flag so that later calls move on. Without this the first
    // document would be skipped.
    bool first = hasPages(doc);
    std::string lacking;
    kwpw_result result = join(doc, whole.c_str(), false, __func__, &lacking,
        [&] { return std::exchange(first, false) || openNextBody(doc); });
    if (pdf)
        return result;
    // The descriptor served only to claim the name, since the joining writes by path.
    close(file);
    // An incomplete joining still gives a usable PDF, so it is converted like a full one. The
    // lines in lacking are kept for the end.
    if (result == KWPW_OK || result == KWPW_INCOMPLETE)
        result = kwpw_with_file(whole.c_str(), [&](kwpw_document *joined) {
            return kwpw_document_convert_range(joined, dst, format, 1, nullptr, resolution);
        });
    // Reached after success and failure alike, so the file in between does not stay behind.
    unlink(whole.c_str());
    // The last step ran on another handle, which knows nothing of what the joining left out. That
    // is said again on this one, unless the last step failed with a reason of its own.
    return result == KWPW_OK && !lacking.empty() ? kwpw_fail(doc, KWPW_INCOMPLETE, lacking) : result;
}

bool isForm(kwpw_document *doc)
{
    const int type = kwpw_document_get_type(doc);
    return type == KWPW_TYPE_OFD_FORM || type == KWPW_TYPE_OFD_TEMPLATE;
}

} // namespace

kwpw_result kwpw_document_convert_range(
    kwpw_document *doc, const char *dst, const char *format, int embed, const char *pages, float resolution)
{
    if (!doc || !doc->doc || !dst || !*dst || !format)
        return KWPW_BAD_ARGUMENT;
    // Package to package goes by copying, which keeps pages as they are. Where mustBeMade()
    // objects, the pages take the long way through convert(), as they do for the other formats.
    if (isPackage(doc) && !strcasecmp(kw_suffix(format), "ofd") && !mustBeMade(doc, pages))
        return copyPackage(doc, dst, pages, embed == 1);
    const kw_format *target = kw_find_format(format);
    if (!target)
        return KWPW_NO_WRITER;
    return convert(doc, pages, embed, resolution, __func__,
        [&](fz_context *ctx, const kw_conversion &work) { kw_convert_to_file(ctx, work, target, dst); });
}

kwpw_result kwpw_document_convert(kwpw_document *doc, const char *dst, const char *format, int embed)
{
    return kwpw_document_convert_range(doc, dst, format, embed, nullptr, 0);
}

kwpw_result kwpw_document_resave_ofd(kwpw_document *doc, const char *dst)
{
    return kwpw_document_convert(doc, dst, "ofd", 1);
}

kwpw_result kwpw_pdf_form_to_ofd_template(const char *src, const char *dst, const char *pages)
{
    if (!src || !dst)
        return KWPW_BAD_ARGUMENT;
    // The operation is spelled out because __func__ inside the lambda would give the name of its
    // operator. Only kinds with PDF pages are taken.
    return kwpw_with_file(src, [&](kwpw_document *doc) {
        return doc->kind->has_pdf_pages ? convert(doc, pages, 1, 0, "kwpw_pdf_form_to_ofd_template",
                   [&](fz_context *ctx, const kw_conversion &work) { kw_convert_form(ctx, work, dst); })
                                        : KWPW_BAD_ARGUMENT;
    });
}

kwpw_result kwpw_convert_to_ofd(const char *src, const char *dst, const char *pages)
{
    if (!src || !dst)
        return KWPW_BAD_ARGUMENT;
    return kwpw_with_file(src, [&](kwpw_document *doc) {
        // A form or template is answered with KWPW_OK and nothing is written to dst, so a caller
        // cannot take this result as proof of a new file.
        return isForm(doc) ? KWPW_OK : kwpw_document_convert_range(doc, dst, "ofd", 1, pages, 0);
    });
}

int kwpw_check_document(const char *path)
{
    if (!path)
        return KWPW_BAD_ARGUMENT;
    // 1 is a package that is neither form nor template, 0 any other document that opened. Errors
    // come back through the same int.
    return kwpw_with_file(path, [](kwpw_document *doc) { return isPackage(doc) && !isForm(doc) ? 1 : 0; });
}

kwpw_result kwpw_document_convert_file(const char *src, const char *dst, const char *, const char *format,
    int embed, const char *pages, float resolution)
{
    if (!src || !dst || !format)
        return KWPW_BAD_ARGUMENT;
    return kwpw_with_file(src, [&](kwpw_document *doc) {
        // Unless one of them is asked for, all documents of the file come along. A copy of a package has
        // them.
        const bool all = isAll(pages) && !strstr(src, "docIndex=") && kwpw_count_doc_bodies(doc) > 1;
        // What goes to kwpw_document_convert_range() here includes the hopeless cases, for it has
        // the right answer to each: KWPW_NO_WRITER for an unknown format, KWPW_ENCRYPTED for a
        // locked or protected document. Only several documents going into one file of another
        // format are left for convertBodies().
        if (!all || !kw_find_format(format) || !strcasecmp(kw_suffix(format), "ofd") || kwpw_is_locked(doc)
            || forbidsCopies(doc))
            return kwpw_document_convert_range(doc, dst, format, embed, pages, resolution);
        return convertBodies(doc, dst, format, resolution);
    });
}

kwpw_result kwpw_document_convert_to_buffer(kwpw_document *doc, void **data, int *length, const char *format,
    int embed, const char *pages, float resolution)
{
    // Each output is cleared before the arguments are judged, so that a caller finds null and 0
    // after any error, even if just one of the two was given.
    if (data)
        *data = nullptr;
    if (length)
        *length = 0;
    if (!doc || !doc->doc || !data || !length || !format)
        return KWPW_BAD_ARGUMENT;
    const kw_format *target = kw_find_format(format);
    if (!target)
        return KWPW_NO_WRITER;
    return convert(doc, pages, embed, resolution, __func__, [&](fz_context *ctx, const kw_conversion &work) {
        *length = kwpw_hand_out(ctx, kw_convert(ctx, work, target), data);
    });
}

kwpw_result kwpw_document_convert_files(
    const char *dst, const char *format, const char *, const char *files, int length)
{
    if (!dst || !format || (length > 0 && !files))
        return KWPW_BAD_ARGUMENT;
    const bool package = !strcasecmp(kw_suffix(format), "ofd");
    if (!package && strcasecmp(kw_suffix(format), "pdf") != 0)
        return KWPW_NO_WRITER;
    // All files share one handle, for MuPDF copies pages within one context only.
    kwpw_document *doc = kwpw_new_handle();
    if (!doc)
        return KWPW_NO_MEMORY;
    // The paths lie one behind the other, each ended by a zero byte, and length counts all bytes.
    // A negative length is taken as no files.
    const char *const end = files + std::max(0, length);
    std::string lacking;
    const kwpw_result result = join(doc, dst, package, __func__, &lacking, [&] {
        // The remaining documents of the open file come first; a fresh handle has none and falls
        // through to the first path. A file that yields nothing is noted, and the loop tries the
        // next one.
        while (!openNextBody(doc)) {
            if (files >= end)
                return false;
            // strnlen() stops at the end of the list, so the last path needs no zero byte. For
            // "a.pdf", a zero byte and "b.ofd", 11 bytes in all, the steps are 6 and 6, which
            // leaves files one behind the end; hence the test with >=.
            const std::string path(files, strnlen(files, size_t(end - files)));
            files += path.size() + 1;
            openFile(doc, path);
            if (hasPages(doc))
                break;
            addLine(&lacking, doc, "无法读取或已加密");
        }
        return true;
    });
    kwpw_close_document(doc);
    return result;
}

static kwpw_result copyWhole(kwpw_document *doc, const char *dst, const std::vector<int> &pages)
{
    // Declared in this order, the damage is told before the document is saved. It is the answer
    // only if saving went well; a failure to save outweighs it.
    const kwpw_result damage = kwpw_tell_damage(doc, pages, true), result = kwpw_save_document_as(doc, dst);
    return result == KWPW_OK ? damage : result;
}

kwpw_result kwpw_split_document(const char *src, const char *dst, const char *, const char *pages)
{
    if (!src || !dst)
        return KWPW_BAD_ARGUMENT;
    return kwpw_with_file(src, [&](kwpw_document *doc) {
        const std::vector<int> kept = choose(doc, pages);
        if (kept.empty())
            return KWPW_BAD_ARGUMENT;
        // For a package a list that names every page is still a choice, and just isAll() makes it
        // whole. For other documents the lists are compared, so "1-3" of three pages is a plain
        // copy.
        const bool made = mustBeMade(doc, pages),
                   whole = isPackage(doc) ? isAll(pages) : kept == choose(doc, nullptr);
        // made also serves as the embed argument: pages made anew get their fonts embedded, while
        // copied ones pass 0.
        return made || !whole
            ? kwpw_document_convert_range(doc, dst, isPackage(doc) ? "ofd" : "pdf", made, pages, 0)
            : copyWhole(doc, dst, kept);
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
    // The corners come in mm, and a point is 1/72 inch: a width of 210 becomes 210 * 72 / 25.4,
    // about 595.3 points.
    const float points = 72 / 25.4f;
    const fz_rect page = { x0 * points, y0 * points, x1 * points, y1 * points };
    fz_document *made = nullptr;
    kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        // An unknown type, or a PDF page without area, makes nothing and throws nothing. made
        // stays null, and the test below turns that into KWPW_OPEN_FAILED.
        if (type == 0)
            made = &ofd_new_document(ctx, &page)->super;
        else if (type == 1 && !fz_is_empty_rect(page))
            made = &kw_pdf_create_document_with_page(ctx, &page)->super;
    });
    kwpw_set_document(doc, made, type == 0 ? KWPW_TYPE_OFD : KWPW_TYPE_PDF);
    // The document must be in the handle before its body can be activated. On failure the handle
    // is closed here and *out is still null, so the caller has nothing to release.
    if (!made || kwpw_activate_body(doc) != KWPW_OK) {
        kwpw_close_document(doc);
        return KWPW_OPEN_FAILED;
    }
    *out = doc;
    return KWPW_OK;
}
