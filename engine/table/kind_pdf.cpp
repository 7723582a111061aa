// PDF documents: what the table's functions have them do.
#include "engine/fitz/progress.h"
#include "engine/mupdf/annot_borders.h"
#include "engine/mupdf/open_pages.h"
#include "engine/pdf/annot_parts.h"
#include "engine/pdf/annots.h"
#include "engine/pdf/attachments.h"
#include "engine/pdf/damage.h"
#include "engine/pdf/docinfo.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/fonts.h"
#include "engine/pdf/links.h"
#include "engine/pdf/make_pdf.h"
#include "engine/pdf/masks.h"
#include "engine/pdf/outline.h"
#include "engine/pdf/pages.h"
#include "engine/pdf/save.h"
#include "engine/pdf/sign_records.h"
#include "engine/pdf/sign.h"
#include "engine/pdf/sign_changes.h"
#include "engine/pdf/sign_verify.h"
#include "engine/pdf/struck_seals.h"
#include "engine/pdf/plain.h"
#include "engine/pdf/unlisted.h"
#include "engine/ofd/edit/import_pages.h"
#include "engine/table/kind.h"
#include "engine/table/library.h"
#include "engine/table/page_list.h"
#include "engine/table/print_job.h"
#include "engine/table/signed_pdf.h"
#include "engine/table/whole.h"

#include <algorithm>
#include <cstring>

namespace {

// Builds a table entry from one engine function and the member that holds the PDF document.
// Functions that return nothing, or need the page or state kept in the handle, are wrapped by hand
// below.
template <auto function> constexpr auto own = kwpw_own<&kwpw_document::pdf, function>::call;

// A cast by address, right only for a document known to be a PDF. The overload for pages asks
// MuPDF instead, which gives null for a page of another kind.
pdf_document *pdfOf(fz_document *doc) { return reinterpret_cast<pdf_document *>(doc); }
pdf_page *pdfOf(fz_context *ctx, const kwpw_page *page) { return pdf_page_from_fz_page(ctx, page->page); }

bool take(kwpw_document *doc)
{
    // MuPDF itself tells whether this is a PDF and gives null if not, so the type kept in the
    // handle is not needed here.
    doc->pdf = doc->doc ? pdf_document_from_fz_document(doc->ctx, doc->doc) : nullptr;
    // What the guard reports is not looked at: the document is taken even if mending breaks off.
    if (doc->pdf)
        kwpw_guard(doc, __func__, [&](fz_context *ctx) { kw_pdf_mend_opened(ctx, doc->pdf); });
    return doc->pdf;
}

// Drops what the functions below gathered in the handle: fonts, outline, signatures, checked
// values and old looks. A new read-on-demand cache in the handle has to be dropped here too, or
// the next document would be answered from it.
void leave(kwpw_document *doc)
{
    kw_pdf_drop_fonts(doc->ctx, &doc->fonts);
    ofd_drop_outline(doc->ctx, doc->outline);
    doc->outline = nullptr;
    kw_pdf_drop_signatures(doc->ctx, &doc->pdf_signatures);
    kw_pdf_drop_checked_values(doc->ctx, &doc->checked_values);
    kw_pdf_drop_looks(doc->ctx, &doc->old_looks);
    // Must go back together with the list, or signatureAt would take the emptied list for one
    // already read.
    doc->signatures_read = false;
    // Only cleared, not dropped: take got this pointer from MuPDF without a reference of its own.
    doc->pdf = nullptr;
}

// The document goes on as the mended one.
int saveMended(fz_context *ctx, kwpw_document *doc, const char *file)
{
    // Written before fz_try: if this throws, there is nothing yet to clean up.
    fz_stream *mended = kw_pdf_write_mended_to_stream(ctx, doc->pdf);
    pdf_document *copy = nullptr;
    // copy is set inside fz_try and read after a possible longjmp; without fz_var its value there
    // would be undefined.
    fz_var(copy);
    fz_try(ctx)
    {
        // The file is written from the mended bytes, opened as a document of their own. They are
        // opened with the password kept in the handle, which openRights replaces once the owner's
        // is accepted.
        copy = kw_pdf_open_stream(ctx, mended, doc->password.c_str());
        kw_pdf_replace_file(ctx, copy, file);
    }
    fz_always(ctx) pdf_drop_document(ctx, copy);
    fz_catch(ctx)
    {
        // The stream is dropped here only on failure. On success it is still needed and goes to
        // kwpw_put_pdf.
        fz_drop_stream(ctx, mended);
        fz_rethrow(ctx);
    }
    return kwpw_put_pdf(doc, mended);
}

int save(fz_context *ctx, kwpw_document *doc, const char *file, bool)
{
    // Renewed before the ways part, so the mended copy, which is written from this document, has
    // the new date as well.
    kw_pdf_renew_mod_date(ctx, doc->pdf);
    // A document with damage is not written as it stands but through a mended copy, which then
    // takes its place in the handle.
    if (!kwpw_damage(doc).empty())
        return saveMended(ctx, doc, file);
    kw_pdf_replace_file(ctx, doc->pdf, file);
    return 0;
}

int setInfo(fz_context *ctx, kwpw_document *doc, const char *name, const char *text)
{
    // Names are compared exactly, case included: Title is written, while title or Producer gives
    // KWPW_NOT_PROVIDED and changes nothing.
    static const char *const writable[] = { "Title", "Author", "Subject", "Keywords" };
    for (const char *one : writable)
        if (strcmp(one, name) == 0) {
            kw_pdf_set_doc_info(ctx, doc->pdf, name, text);
            return 0;
        }
    return KWPW_NOT_PROVIDED;
}

// PDF knows four rights; its own operations refuse what is not allowed.
kwpw_rights rights(kwpw_document *doc)
{
    // Once openRights has accepted the owner's password, these questions are answered with yes
    // without asking MuPDF.
    const auto permits = [doc](fz_permission permission) {
        return doc->owned || pdf_has_permission(doc->ctx, doc->pdf, permission);
    };
    kwpw_rights rights;
    // One PDF permission answers for two rights here and in the next two lines, so the two can't
    // differ.
    rights.edit = rights.watermark = permits(FZ_PERMISSION_EDIT);
    rights.annot = rights.signature = permits(FZ_PERMISSION_ANNOTATE);
    rights.export_ = rights.print_screen = permits(FZ_PERMISSION_COPY);
    rights.printable = permits(FZ_PERMISSION_PRINT);
    rights.assemble = pdf_document_permissions(doc->ctx, doc->pdf) & PDF_PERM_ASSEMBLE;
    return rights;
}

// The owner's. Every try derives the key anew, also that of a wrong password. Another key would show other
// pages (ISO 32000-2, 7.6.4.4.12).
int openRights(fz_context *ctx, kwpw_document *doc, const char *password)
{
    // MuPDF answers with bits, of which 4 stands for the owner. A password that is both the user's
    // and the owner's gives 2 and 4, that is 6, and still passes the test.
    const int byOwner = 4;
    // With the rights already held, or no encryption at all, there is no password to ask for.
    if (doc->owned || !doc->pdf->crypt)
        return KWPW_NO_PASSWORD;
    // The key is copied out because the next try writes over it in place; a kept pointer would
    // compare the new key with itself.
    unsigned char key[32];
    memcpy(key, pdf_crypt_key(ctx, doc->pdf->crypt), sizeof key);
    // The order matters: the password is tried first, and only then is the key read again and
    // compared with the copy. An empty password is not tried and counts as wrong.
    if (*password && (pdf_authenticate_password(ctx, doc->pdf, password) & byOwner)
        && !memcmp(key, pdf_crypt_key(ctx, doc->pdf->crypt), sizeof key)) {
        doc->owned = true;
        doc->password = password;
        return KWPW_OK;
    }
    // The failed try has changed the key, so the password that opened the document is used again
    // to bring the old one back. An empty password was never tried and left nothing to undo.
    if (*password)
        pdf_authenticate_password(ctx, doc->pdf, doc->password.c_str());
    return KWPW_WRONG_PASSWORD;
}

// ---- outline ----

// Read when first asked for.
kwpw_outline **outline(fz_context *ctx, kwpw_document *doc)
{
    if (!doc->outline)
        doc->outline = kw_pdf_read_outline(ctx, doc->pdf);
    // The address of the field is returned, not its value, so that the editing functions can put
    // another item at the head. A null outline is not remembered as read: the next call reads
    // again.
    return &doc->outline;
}

int addOutline(fz_context *ctx, kwpw_document *doc, const char *title, kwpw_outline *item,
    ofd_outline_place place, kwpw_outline **out)
{
    // Goes through outline(), because adding may be the first thing that touches it. Deleting and
    // moving use the field directly, as their item already comes from an outline that was read.
    kwpw_outline *added = kw_pdf_add_outline(ctx, doc->pdf, outline(ctx, doc), title, item, place);
    if (out)
        *out = added;
    return 0;
}

int deleteOutline(fz_context *ctx, kwpw_document *doc, kwpw_outline *item)
{
    kw_pdf_delete_outline(ctx, doc->pdf, &doc->outline, item);
    return 0;
}

int moveOutline(
    fz_context *ctx, kwpw_document *doc, kwpw_outline *item, kwpw_outline *parent, kwpw_outline *next)
{
    kw_pdf_move_outline(ctx, doc->pdf, &doc->outline, item, parent, next);
    return 0;
}

int renameOutline(fz_context *ctx, kwpw_document *, kwpw_outline *item, const char *title)
{
    kw_pdf_rename_outline(ctx, item, title);
    return 0;
}

int setOutlineDest(fz_context *ctx, kwpw_document *doc, kwpw_outline *item, int page, fz_point point)
{
    kw_pdf_set_outline_dest(ctx, doc->pdf, item, page, point);
    // The new destination is written first, so an error there leaves the actions as they were. The
    // pointer is cleared after the drop, as the item lives on and would otherwise keep freed
    // actions.
    ofd_drop_actions(ctx, item->actions); // it may have led out of the document
    item->actions = nullptr;
    return 0;
}

// ---- pages ----

int pageNumber(fz_context *ctx, kwpw_document *doc, const kwpw_page *page)
{
    // Looked up anew each time, since inserting, moving or deleting pages changes the number.
    // MuPDF counts from 0, the table from 1.
    return pdf_lookup_page_number(ctx, doc->pdf, pdfOf(ctx, page)->obj) + 1;
}

// The kind of box is not looked at: each one gets the same answer.
fz_rect pageBox(fz_context *ctx, kwpw_document *doc, int page, int)
{
    fz_rect bounds;
    fz_matrix matrix;
    pdf_obj *object = pdf_lookup_page_obj(ctx, doc->pdf, kwpw_page_index(ctx, doc, page));
    pdf_page_obj_transform(ctx, object, &bounds, &matrix);
    // The matrix is applied first, then points become millimetres: 612 by 792 points give 215.9 by
    // 279.4.
    return fz_transform_rect(fz_transform_rect(bounds, matrix), fz_scale(25.4f / 72, 25.4f / 72));
}

int getRotation(fz_context *ctx, kwpw_document *doc, int page)
{
    pdf_obj *object = pdf_lookup_page_obj(ctx, doc->pdf, page - 1);
    // Rotate may stand in a parent node of the page tree, so the page's own dictionary is not
    // enough. Without an entry the result is 0.
    return pdf_to_int(ctx, pdf_dict_get_inheritable(ctx, object, PDF_NAME(Rotate)));
}

int setRotation(fz_context *ctx, kwpw_document *doc, int page, int degrees)
{
    if (degrees % 90)
        return KWPW_BAD_ARGUMENT; // such a file would not be read
    // Written into the page itself, where it goes before an inherited value. A turn of 450 passes
    // the check above and is stored as 90, one of 45 is refused.
    pdf_dict_put_int(ctx, pdf_lookup_page_obj(ctx, doc->pdf, page - 1), PDF_NAME(Rotate), degrees % 360);
    return 0;
}

int insertPage(fz_context *ctx, kwpw_document *doc, int position, ofd_box box)
{
    // Millimetres become points: 210 by 297 gives about 595.3 by 841.9. Only the box's size
    // counts; the page starts at 0, 0.
    const fz_rect points = { 0, 0, box.w * 72 / 25.4f, box.h * 72 / 25.4f };
    kw_pdf_insert_empty_page(ctx, doc->pdf, position - 1, points);
    return 0;
}

int deletePage(fz_context *ctx, kwpw_document *doc, int page)
{
    // The reference keeps the page's object alive beyond its removal, as the outline is then
    // searched for entries that point to it.
    pdf_obj *object = pdf_keep_obj(ctx, pdf_lookup_page_obj(ctx, doc->pdf, page - 1));
    fz_try(ctx)
    {
        // The outline is touched only when the page was really removed.
        if (kw_pdf_remove_page(ctx, doc->pdf, page - 1) && object)
            kw_pdf_forget_outline_page(ctx, doc->pdf, outline(ctx, doc), object);
    }
    fz_always(ctx) pdf_drop_obj(ctx, object);
    fz_catch(ctx) fz_rethrow(ctx);
    return 0;
}

int movePage(fz_context *ctx, kwpw_document *doc, int from, int to)
{
    // A move to its own place leaves the document untouched.
    if (from != to)
        kw_pdf_move_page(ctx, doc->pdf, from - 1, to - 1);
    return 0;
}

int copyPage(fz_context *ctx, kwpw_document *doc, int from, int to)
{
    kw_pdf_copy_page(ctx, doc->pdf, from - 1, to - 1);
    return 0;
}

// A PDF source hands its pages over; every other one draws them into a PDF document first.
void importFrom(fz_context *ctx, pdf_document *pdf, fz_document *source, kw_pdf_maker *maker,
    const std::vector<int> &pages, const std::vector<int> &all, int position)
{
    // For a PDF source the work ends here and the maker stays unused.
    if (pdf_document *other = pdf_document_from_fz_document(ctx, source))
        return kw_pdf_import_pages(ctx, pdf, position - 1, other, pages);
    kw_pdf_make_pages(ctx, maker, source, pages);
    kw_pdf_finish(ctx, maker);
    // The drawn document holds just the asked pages, so it is taken whole: for pages 4 and 9 it
    // has two pages, and the list all covers those two, not 4 and 9.
    kw_pdf_import_pages(ctx, pdf, position - 1, maker->pdf, all);
}

kwpw_result importPages(kwpw_document *doc, fz_document *source, kwpw_document_type,
    const std::vector<int> &pages, int position, int flags)
{
    // Combining is not offered for PDF, and an empty list is refused before anything is made.
    if (pages.empty() || flags & IMPORT_COMBINE)
        return KWPW_FAILED;
    // The list and the maker live outside the guarded call, because a MuPDF error leaves it by
    // longjmp and would pass over destructors inside. So the maker can be dropped below whether or
    // not the import succeeded.
    const std::vector<int> all = kwpw_parse_pages(nullptr, int(pages.size()));
    kw_pdf_maker maker;
    maker.making = kwpw_making();
    const kwpw_result result = kwpw_guard(doc, __func__,
        [&](fz_context *ctx) { importFrom(ctx, doc->pdf, source, &maker, pages, all, position); });
    kw_pdf_drop_maker(doc->ctx, &maker);
    return result;
}

void printPage(fz_context *ctx, const print_job *job, fz_device *device, unsigned flags, fz_cookie *cookie)
{
    pdf_page *page = pdf_page_from_fz_page(ctx, job->page);
    // Fields are filled before anything is drawn, so that their contents are there when
    // printFields comes to them.
    kw_pdf_fill_fields(ctx, job->page);
    const char *const layers = flags & PRINT_HIDDEN_BLANK ? "View"
                                                          : "Print"; // a file has what the window shows
    if (flags & PRINT_CONTENT)
        pdf_run_page_contents_with_usage(ctx, page, device, fz_identity, layers, cookie);
    // Draws one of two groups of fields. It is called before the annotations with true and after
    // them with false, so what is drawn later lies on top; the order of the calls has to stay.
    const auto printFields = [&](bool below) {
        kw_pdf_use_fields(ctx, page, true, below, [&](pdf_annot *widget) {
            if (isPrinted(ctx, widget, flags)) {
                // The print flags decide first whether a field is drawn at all; after that, seals
                // to be printed gray take a way of their own.
                if (kw_pdf_seal_printing(ctx, widget) == SEAL_PRINTED_GRAY)
                    kw_pdf_run_gray_seal(ctx, widget, device, cookie);
                else
                    pdf_run_annot(ctx, widget, device, fz_identity, cookie);
            }
        });
    };
    printFields(true);
    // Printing without annotations still draws the masks meant for print, so leaving out the one
    // does not leave out the other.
    if (flags & PRINT_ANNOTS)
        kw_pdf_run_annots(ctx, page, device, fz_identity, "Print", cookie);
    else
        kw_pdf_run_printed_masks(ctx, page, device);
    printFields(false);
}

// ---- fonts and actions ----

// Collected when first asked for.
const std::vector<kwpw_font *> &fonts(fz_context *ctx, kwpw_document *doc)
{
    // An empty list means not yet collected, so a document without fonts is searched again at each
    // call.
    if (doc->fonts.empty())
        kw_pdf_collect_font(ctx, doc->pdf, &doc->fonts);
    return doc->fonts;
}

kwpw_font *firstFont(fz_context *ctx, kwpw_document *doc)
{
    // The call fills doc->fonts, which makes front() valid when the list is not empty.
    return fonts(ctx, doc).empty() ? nullptr : doc->fonts.front();
}

kwpw_font *nextFont(fz_context *, kwpw_document *doc, kwpw_font *font)
{
    const auto found = std::find(doc->fonts.begin(), doc->fonts.end(), font);
    // Both the last font and one not in the list give null, which ends a walk. The list is not
    // collected here, so a walk has to start with firstFont.
    return found == doc->fonts.end() || found + 1 == doc->fonts.end() ? nullptr : found[1];
}

int countFonts(fz_context *ctx, kwpw_document *doc) { return int(fonts(ctx, doc).size()); }

ofd_action *clickActions(fz_context *ctx, kwpw_document *doc, const kwpw_page *page)
{
    return kw_link_actions(ctx, doc->doc, page->page);
}

// ---- annotations ----

// All handles of a page share its sheet.
ofd_page *annotPage(kwpw_page *page)
{
    // Handles are the same page when they hold the same fz_page. The first sheet found is kept
    // with a reference of its own for this handle, so each handle can drop its sheet
    // independently.
    for (const kwpw_page *other : page->doc->pages)
        if (!page->sheet && other->page == page->page && other->sheet)
            page->sheet = reinterpret_cast<ofd_page *>(fz_keep_page(page->doc->ctx, &other->sheet->super));
    kwpw_guard(page->doc, __func__, [&](fz_context *ctx) {
        // A sheet that exists is fitted to the page; a new one is made only after the fields were
        // filled. If making it breaks off, the sheet stays null and null is returned.
        if (page->sheet)
            kw_pdf_fit_annot_sheet(ctx, pdfOf(ctx, page), page->sheet);
        else {
            kw_pdf_fill_fields(ctx, page->page);
            page->sheet = kw_pdf_new_annot_sheet(ctx, pdfOf(ctx, page), page->doc);
        }
    });
    return page->sheet;
}

bool hasAnnots(kwpw_page *page)
{
    // A sheet on this handle or another one of the page counts as a yes, without looking into it.
    // The file's Annots array is asked only when there is none; a missing array has length 0.
    int count = page->sheet ? 1 : 0;
    for (const kwpw_page *other : page->doc->pages)
        count += other->page == page->page && other->sheet;
    if (!count)
        kwpw_guard(page->doc, __func__, [&](fz_context *ctx) {
            count = pdf_array_len(ctx, pdf_dict_get(ctx, pdfOf(ctx, page)->obj, PDF_NAME(Annots)));
        });
    return count;
}

int hasWatermark(fz_context *ctx, kwpw_document *doc)
{
    // Looks at annotations of the subtype Watermark and stops at the first. A watermark drawn in
    // the page's contents is not found this way.
    for (int page = 0; page < pdf_count_pages(ctx, doc->pdf); ++page) {
        pdf_obj *annots = pdf_dict_get(ctx, pdf_lookup_page_obj(ctx, doc->pdf, page), PDF_NAME(Annots));
        for (int i = 0; i < pdf_array_len(ctx, annots); ++i)
            if (pdf_name_eq(ctx, pdf_dict_get(ctx, pdf_array_get(ctx, annots, i), PDF_NAME(Subtype)),
                    PDF_NAME(Watermark)))
                return 1;
    }
    return 0;
}

int writeAnnot(fz_context *ctx, kwpw_document *doc, const kwpw_page *page, ofd_annot *annot)
{
    // The old looks are set aside before the annotation is written; they stay in the handle until
    // leave drops them.
    kw_pdf_set_looks_aside(ctx, doc->pdf, &doc->old_looks);
    kw_pdf_write_annot(ctx, pdfOf(ctx, page), annot);
    return 0;
}

void linkTarget(fz_context *ctx, kwpw_document *doc, int action, int number, char *target, size_t size)
{
    // The target is the page number itself, where a package gives the page's id. Other actions and
    // numbers beyond the last page leave target untouched.
    if (action == KWPW_ACTION_GOTO && number > 0 && number <= pdf_count_pages(ctx, doc->pdf))
        snprintf(target, size, "%d", number);
}

// ---- attachments ----

kwpw_attachment *getAttachment(fz_context *ctx, fz_document *doc, int position, bool pins)
{
    return kw_pdf_get_attachment(ctx, pdfOf(doc), position, pins);
}

fz_buffer *readAttachment(fz_context *ctx, fz_document *, const kwpw_attachment *attachment)
{
    return attachment->file ? pdf_load_embedded_file_contents(ctx, attachment->file) : nullptr;
}

// ---- signatures ----

const std::vector<ofd_signature *> &signatures(const kwpw_document *doc) { return doc->pdf_signatures; }

void readSignatures(kwpw_document *doc)
{
    kw_pdf_read_signatures(doc->ctx, doc->pdf, &doc->pdf_signatures);
    // A flag of its own, because a document without signatures has an empty list that is
    // nonetheless read.
    doc->signatures_read = true;
}

bool isLastSignature(const kwpw_document *doc, const ofd_signature *signature)
{
    // The signatures must have been read and be at least one, as back() of an empty list is
    // undefined.
    return signature == doc->pdf_signatures.back();
}

fz_matrix stampToPixels(kwpw_document *doc, int page)
{
    return fz_post_scale(kw_pdf_shown_matrix(doc->ctx, doc->pdf, page), kwpw_scale(doc), kwpw_scale(doc));
}

int stampPage(const kwpw_document *doc, const ofd_page_signature *stamp)
{
    return kw_pdf_stamp_page(doc->ctx, doc->pdf, stamp);
}

ofd_signature *signatureAt(kwpw_document *doc, int page, fz_point point)
{
    // Pixels go back through the inverse into the units of the stamps' boxes.
    point = fz_transform_point(point, fz_invert_matrix(stampToPixels(doc, page)));
    if (!doc->signatures_read)
        readSignatures(doc);
    const auto &all = doc->pdf_signatures;
    // Searched from the last signature to the first, so where stamps overlap the later one is
    // found. The page of a stamp is looked up only once its box holds the point.
    for (auto signature = all.rbegin(); signature != all.rend(); ++signature)
        for (const ofd_page_signature &stamp : (*signature)->stamps)
            if (fz_is_point_inside_rect(point, ofd_box_rect(stamp.box)) && stampPage(doc, &stamp) == page)
                return *signature;
    return nullptr;
}

ofd_signature_files signatureFiles(fz_context *ctx, kwpw_document *doc, const ofd_signature *signature)
{
    return kw_pdf_signature_files(ctx, doc->pdf, signature->id);
}

bool hasSignedValue(fz_context *ctx, kwpw_document *doc, const ofd_signature *signature)
{
    // Gathers the signature's files just to see whether the signed value among them is empty.
    return !signatureFiles(ctx, doc, signature).signed_value.empty();
}

const ofd_provider_info &signatureProvider(fz_context *, kwpw_document *, ofd_signature *signature)
{
    return signature->provider;
}

int verify(fz_context *ctx, kwpw_document *doc, ofd_provider *provider, ofd_signature *signature, int)
{
    // Checking may make MuPDF repair the document. The state from before is kept for comparison,
    // and pages are drawn anew only if it changed.
    const int repaired = doc->pdf->repair_attempted;
    const int code = kw_pdf_verify_signature(
        ctx, doc->pdf, doc->password, provider, signature, &doc->checked_values);
    if (doc->pdf->repair_attempted != repaired) // pages show what was checked
        kwpw_forget_drawings(doc);
    return code;
}

kwpw_result digestAhead(kwpw_document *doc, int signature, kwpw_lock *lock)
{
    kw_pdf_digesting *work = nullptr;
    const kwpw_result result = kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        work = kw_pdf_begin_digesting(ctx, doc->pdf, signature, &doc->checked_values);
    });
    // Work is in three steps: begun with the document, digested through lock->lend with nothing
    // but the work object, and ended with the document again. The middle step must not touch doc
    // or ctx. Without a work object there is nothing to digest or end.
    if (work) {
        lock->lend([work] { kw_pdf_digest(work); });
        kw_pdf_end_digesting(doc->ctx, work, doc->checked_values);
    }
    if (!kw_may_go_on(0, 0)) // broken off: what it has found so far says nothing
        kw_pdf_drop_checked_values(doc->ctx, &doc->checked_values);
    return result;
}

int sign(fz_context *, kwpw_document *doc, ofd_provider *provider, const ofd_sign_request &request)
{
    return kwpw_sign_pdf(doc, provider, request);
}

int cancelSignature(fz_context *, kwpw_document *doc, ofd_provider *provider, ofd_signature *signature)
{
    const auto &all = doc->pdf_signatures;
    // The pointer is compared with the list before it is used, so a signature that is not of this
    // document, or no longer, is refused and not followed.
    return std::find(all.begin(), all.end(), signature) == all.end()
        ? KWPW_BAD_ARGUMENT
        : kwpw_cancel_pdf_signature(doc, provider, signature);
}

// Slots not named here stay null, among them load_page, get_crop and sealing_doubt, and
// links_play_media stays false.
constexpr kwpw_kind record()
{
    kwpw_kind kind = {};
    kind.take = take;
    kind.leave = leave;
    kind.save = save;
    kind.write = own<kw_pdf_write_to_buffer>;
    kind.find_damage = own<kw_pdf_find_damage>;
    kind.find_page_damage = own<kw_pdf_find_page_damage>;
    // MuPDF's mark that a repair was tried, so this is a yes or no, where a package gives a count
    // of parts.
    kind.count_damage = [](const kwpw_document *doc) { return doc->pdf->repair_attempted; };
    kind.get_info = own<kw_pdf_get_doc_info>;
    kind.set_info = setInfo;
    kind.rights = rights;
    kind.open_rights = openRights;

    kind.page_number = pageNumber;
    kind.page_box = pageBox;
    kind.get_rotation = getRotation;
    kind.set_rotation = setRotation;
    kind.insert_page = insertPage;
    kind.delete_page = deletePage;
    kind.move_page = movePage;
    kind.copy_page = copyPage;
    kind.import_pages = importPages;
    kind.print_page = printPage;
    kind.has_pdf_pages = true;

    kind.first_font = firstFont;
    kind.next_font = nextFont;
    kind.count_fonts = countFonts;
    kind.click_actions = clickActions;

    kind.annot_page = annotPage;
    kind.has_annots = hasAnnots;
    kind.has_watermark = hasWatermark;
    kind.write_annot = writeAnnot;
    kind.link_target = linkTarget;

    kind.count_attachments = own<kw_pdf_count_attachments>;
    kind.get_attachment = getAttachment;
    kind.find_attachment = own<kw_pdf_find_attachment>;
    kind.read_attachment = readAttachment;
    kind.add_attachment = own<kw_pdf_add_attachment>;
    kind.remove_attachment = own<kw_pdf_remove_attachment>;

    kind.outline = outline;
    kind.outline_page = own<kw_pdf_outline_dest>;
    kind.add_outline = addOutline;
    kind.delete_outline = deleteOutline;
    kind.move_outline = moveOutline;
    kind.rename_outline = renameOutline;
    kind.set_outline_dest = setOutlineDest;

    kind.signatures = signatures;
    kind.read_signatures = readSignatures;
    kind.is_last_signature = isLastSignature;
    kind.signature_at = signatureAt;
    kind.stamp_page = stampPage;
    kind.stamp_to_pixels = stampToPixels;
    kind.signature_files = signatureFiles;
    kind.has_signed_value = hasSignedValue;
    kind.signature_provider = signatureProvider;
    kind.verify = verify;
    kind.digest_ahead = digestAhead;
    kind.count_unlisted_signatures = own<kw_pdf_count_unlisted_signatures>;
    kind.find_two_faced_page = [](fz_context *ctx, kwpw_document *doc) {
        // The findings live only for this call, and just the returned number goes on to the
        // caller. Whether the document is signed is passed along.
        return kw_with_new<kw_findings>(ctx, [=](kw_findings *found) {
            return kw_pdf_doubt_pages(ctx, doc->pdf, kw_pdf_is_signed(ctx, doc->pdf), found);
        });
    };
    kind.why_not_sign = own<kw_pdf_why_not_sign>;
    kind.describe = own<kw_pdf_describe_signature>;
    kind.takes_verdicts = true;

    kind.sheets = own<kw_pdf_sheets>;
    kind.sign = sign;
    kind.cancel_signature = cancelSignature;
    return kind;
}

} // namespace

// Filled by a constexpr function like the table for packages, so it does not depend on the order
// in which globals are initialised.
const kwpw_kind kwpw_pdf_kind = record();
