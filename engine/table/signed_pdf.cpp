/*
 * Replaces the PDF under a document handle by its next state. Signing and withdrawing each write a
 * new file to a stream and pass it to kwpw_put_pdf, which opens it and loads the pages before it
 * exchanges anything that callers hold. The exchange relies on page and object numbers meaning the
 * same in both states.
 */
#include "engine/table/signed_pdf.h"

#include "crypto/signed_data.h"
#include "engine/mupdf/open_pages.h"
#include "engine/pdf/annots.h"
#include "engine/pdf/fields.h"
#include "engine/pdf/sign.h"
#include "engine/pdf/sign_records.h"
#include "engine/records/outline.h"
#include "engine/table/guard.h"
#include "engine/table/handle_life.h"

#include <utility>

namespace {

// The entries refer to objects of the old document, which is about to go. Each gets a reference
// with the same number in the new one, or an empty dictionary where it had no number. Siblings are
// walked in the loop, children by recursion.
void pointOutline(fz_context *ctx, pdf_document *pdf, kwpw_outline *item)
{
    for (; item; item = item->next) {
        const int number = pdf_to_num(ctx, item->object);
        pdf_obj *object = number ? pdf_new_indirect(ctx, pdf, number, 0) : pdf_new_dict(ctx, pdf, 1);
        pdf_drop_obj(ctx, item->object);
        item->object = object;
        pointOutline(ctx, pdf, item->down);
    }
}

// The pages that callers hold, from the next state of the document; null for those that went.
void loadPages(fz_context *ctx, const kwpw_document *doc, fz_document *next, std::vector<fz_page *> *pages)
{
    // A page that is gone still gets a null entry, so that an index means the same in `pages` and
    // in doc->pages.
    for (const kwpw_page *page : doc->pages)
        pages->push_back(
            page->page->number < 0 ? nullptr : kw_pdf_load_filled_page(ctx, next, page->page->number));
}

// Handles of one page share its sheet: it is done with the first.
void handOnAnnots(kwpw_document *doc, size_t place, fz_page *next)
{
    const kwpw_page *page = doc->pages[place];
    bool done = !page->sheet || !next;
    // If handles 0 and 2 share a sheet, place 0 hands the annotations on and place 2 finds it
    // done.
    for (size_t i = 0; i < place; ++i)
        done = done || doc->pages[i]->sheet == page->sheet;
    if (!done)
        kwpw_guard(doc, __func__, [&](fz_context *ctx) {
            kw_pdf_hand_on_annots(
                ctx, page->sheet, pdf_page_from_fz_page(ctx, page->page), pdf_page_from_fz_page(ctx, next));
        });
}

} // namespace

int kwpw_put_pdf(kwpw_document *doc, fz_stream *file)
{
    std::vector<fz_page *> pages;
    std::vector<fz_page *> *list = &pages;
    fz_document *next = nullptr;
    const kwpw_result result = kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        next = &kw_pdf_open_stream(ctx, file, doc->password.c_str())->super;
        loadPages(ctx, doc, next, list);
        // This comes after the pages: when one of them fails to load, the outline still points
        // into the old document.
        pointOutline(ctx, reinterpret_cast<pdf_document *>(next), doc->outline);
    });
    fz_drop_stream(doc->ctx, file);
    if (result != KWPW_OK) {
        // The list holds just the pages loaded before the error; they go before the document they
        // came from.
        for (fz_page *page : pages)
            fz_drop_page(doc->ctx, page);
        fz_drop_document(doc->ctx, next);
        return OFD_ERROR_GENERIC;
    }
    // A loop of its own, since handing on needs the old page still in the handle, and the next
    // loop swaps it out.
    for (size_t i = 0; i < pages.size(); ++i)
        handOnAnnots(doc, i, pages[i]);
    for (size_t i = 0; i < pages.size(); ++i) {
        kwpw_page *page = doc->pages[i];
        kwpw_drop_recording(page);
        page->stale = true;
        if (pages[i])
            std::swap(page->page, pages[i]);
        // After the swap this is the old page. Where the page went, it is null, and the handle
        // keeps its old page, marked stale.
        fz_drop_page(doc->ctx, pages[i]);
    }
    kw_pdf_drop_looks(doc->ctx, &doc->old_looks);
    fz_drop_document(doc->ctx, doc->doc);
    doc->doc = next;
    doc->pdf = reinterpret_cast<pdf_document *>(next);
    // Reads through doc->pdf, so the new document must be in place by now.
    kw_pdf_read_signatures(doc->ctx, doc->pdf, &doc->pdf_signatures);
    return 0;
}

// What the provider needs to know of the signature that he is to cancel.
static std::string cancelled(const kwpw_document *doc, const ofd_signature *signature)
{
    const std::string value = kw_pdf_signature_files(doc->ctx, doc->pdf, signature->id).signed_value;
    signed_message message;
    // A plain signature whose message can be read is named by its first signer's certificate;
    // otherwise the whole signed value goes to the provider.
    if (signature->plain && signed_message_read(der_from(value), &message))
        return x509_write(signed_message_certificate(message, message.signers.front()).get());
    return value;
}

int kwpw_sign_pdf(kwpw_document *doc, ofd_provider *provider, const ofd_sign_request &request)
{
    fz_stream *file = nullptr;
    const int code = kw_pdf_sign(doc->ctx, doc->pdf, doc->password, provider, request, &file);
    return code ? code : kwpw_put_pdf(doc, file);
}

int kwpw_cancel_pdf_signature(kwpw_document *doc, ofd_provider *provider, ofd_signature *signature)
{
    // The signature is looked up in the present file, so this has to happen before the withdrawal
    // replaces it.
    if (const int code = provider->cancel(cancelled(doc, signature)))
        return code;
    fz_stream *file = nullptr;
    const int code = kw_pdf_withdraw_signature(doc->ctx, doc->pdf, doc->password, signature->id, &file);
    return code ? code : kwpw_put_pdf(doc, file);
}
