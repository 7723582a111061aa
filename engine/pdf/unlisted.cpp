/*
 * Counts the signature fields that an older revision of a document had signed, that are no longer
 * listed now, and that a page still shows. The older revisions are searched first, which gives a
 * set of object numbers; then the annotations of the present pages are looked up in that set. A
 * field is thus known again by its object number alone.
 */
#include "engine/pdf/unlisted.h"

#include "engine/fitz/errors.h"
#include "engine/pdf/revisions.h"
#include "engine/pdf/sign_records.h"

#include <set>

namespace {

using field_numbers = std::set<int>; // of objects

void noteSigned(fz_context *ctx, pdf_obj *field, void *numbers, pdf_obj **)
{
    const int number = pdf_to_num(ctx, field);
    // Number 0 stands for a field without an object of its own, which no page could be searched
    // for.
    if (number && kw_pdf_signature_field_id(ctx, field))
        static_cast<field_numbers *>(numbers)->insert(number);
}

void noteOldSignatures(fz_context *ctx, pdf_document *pdf, field_numbers *numbers)
{
    kw_pdf_was_so(ctx, pdf, [&] {
        pdf_walk_tree(ctx, pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/AcroForm/Fields"), PDF_NAME(Kids),
            noteSigned, nullptr, numbers, nullptr, nullptr);
        return false;
    });
}

bool isListed(fz_context *ctx, pdf_document *pdf, pdf_obj *field)
{
    for (const ofd_signature *signature : kw_pdf_listed_signatures(ctx, pdf))
        if (kw_pdf_is_field_of(ctx, field, signature))
            return true;
    return false;
}

int countShown(fz_context *ctx, pdf_document *pdf, const field_numbers *numbers)
{
    int count = 0;
    // With an empty set the loop starts at -1, so that no page is loaded when there is nothing to
    // look for.
    for (int page = numbers->empty() ? -1 : pdf_count_pages(ctx, pdf) - 1; page >= 0; --page) {
        pdf_obj *annots = pdf_dict_get(ctx, pdf_lookup_page_obj(ctx, pdf, page), PDF_NAME(Annots));
        for (int i = 0; i < pdf_array_len(ctx, annots); ++i) {
            pdf_obj *annot = pdf_array_get(ctx, annots, i);
            count += numbers->count(pdf_to_num(ctx, annot)) && !isListed(ctx, pdf, annot)
                && kw_pdf_is_seen(ctx, pdf, page, annot);
        }
    }
    return count;
}

} // namespace

int kw_pdf_count_unlisted_signatures(fz_context *ctx, pdf_document *pdf)
{
    return kw_with_new<field_numbers>(ctx, [=](field_numbers *numbers) {
        noteOldSignatures(ctx, pdf, numbers);
        return countShown(ctx, pdf, numbers);
    });
}
