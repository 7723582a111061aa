/*
 * Walks the form's field tree and gathers into one record what its signatures permit afterwards.
 * Each signed field adds the permission and locks from its value's references, then the lock on
 * the field itself. The record only ever grows stricter, so the order of fields doesn't matter.
 * The two questions at the end each fill a fresh record and reduce it to a yes or no.
 */
#include "engine/pdf/sign_rights.h"

#include "engine/fitz/errors.h"
#include "engine/ofd/sign/signature_entry.h"
#include "engine/pdf/sign_records.h"

#include <algorithm>

namespace {

using search = std::pair<int, kw_pdf_sign_rights *>; // of that signature, or of all

// The strictest statement wins: with 3 in one place and 2 in another, takes_comments ends false
// and closes stays false. A missing number counts as 2.
void readPermission(fz_context *ctx, pdf_obj *stated, kw_pdf_sign_rights *rights)
{
    const int nothing = 1, comments = 3; // 2: fields and signatures
    const int permission = stated ? pdf_to_int(ctx, stated) : 2;
    rights->certifies = true;
    rights->closes = rights->closes || permission == nothing;
    rights->takes_comments = rights->takes_comments && permission == comments;
}

void readLock(fz_context *ctx, pdf_obj *lock, kw_pdf_sign_rights *rights)
{
    pdf_obj *fields = pdf_dict_get(ctx, lock, PDF_NAME(Fields));
    rights->locks.push_back({ pdf_dict_get_name(ctx, lock, PDF_NAME(Action)), {} });
    for (int i = 0; i < pdf_array_len(ctx, fields); ++i)
        rights->locks.back().fields.emplace_back(pdf_array_get_text_string(ctx, fields, i));
    // Asked only when stated, since a null would count as 2 and mark a plain lock as certifying.
    if (pdf_obj *stated = pdf_dict_get(ctx, lock, PDF_NAME(P)))
        readPermission(ctx, stated, rights);
}

// The value says it, and the field may have said it before it was signed.
void readField(fz_context *ctx, pdf_obj *field, void *user, pdf_obj **)
{
    const auto [wanted, rights] = *static_cast<search *>(user);
    const int id = kw_pdf_signature_field_id(ctx, field);
    // An id of 0 in the search lets every signed field through.
    if (!id || (wanted && id != wanted))
        return;
    pdf_obj *references = pdf_dict_get(
        ctx, pdf_dict_get_inheritable(ctx, field, PDF_NAME(V)), PDF_NAME(Reference));
    for (int i = 0; i < pdf_array_len(ctx, references); ++i) {
        pdf_obj *reference = pdf_array_get(ctx, references, i),
                *method = pdf_dict_get(ctx, reference, PDF_NAME(TransformMethod)),
                *parameters = pdf_dict_get(ctx, reference, PDF_NAME(TransformParams));
        if (pdf_name_eq(ctx, method, PDF_NAME(DocMDP)))
            readPermission(ctx, pdf_dict_get(ctx, parameters, PDF_NAME(P)), rights);
        else if (pdf_name_eq(ctx, method, PDF_NAME(FieldMDP)))
            readLock(ctx, parameters, rights);
    }
    // May repeat a lock already read from the value; a duplicate changes no answer, as one match
    // is enough.
    pdf_obj *lock = pdf_dict_get_inheritable(ctx, field, PDF_NAME(Lock));
    if (lock)
        readLock(ctx, lock, rights);
}

} // namespace

// The group "a" takes in "a" and "a.b" but not "ab". "Exclude" without fields locks everything,
// and an unknown action locks nothing.
bool kw_pdf_sign_rights::locks_field(const std::string &name) const
{
    const auto isBelow = [&](const std::string &group) { // or the group itself
        return name.compare(0, group.size(), group) == 0
            && (name.size() == group.size() || name[group.size()] == '.');
    };
    return std::any_of(locks.begin(), locks.end(), [&](const lock &one) {
        const bool named = std::any_of(one.fields.begin(), one.fields.end(), isBelow);
        return one.action == "All" || (one.action == "Include" && named)
            || (one.action == "Exclude" && !named);
    });
}

// Adds to what the record already holds, so pass a new one.
void kw_pdf_read_sign_rights(fz_context *ctx, pdf_document *pdf, int id, kw_pdf_sign_rights *rights)
{
    search wanted = { id, rights };
    pdf_obj *fields = pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/AcroForm/Fields");
    pdf_walk_tree(ctx, fields, PDF_NAME(Kids), readField, nullptr, &wanted, nullptr, nullptr);
}

// Of one signature, or of all.
template <class Is> static bool ask(fz_context *ctx, pdf_document *pdf, int id, const Is &is)
{
    return kw_with_new<kw_pdf_sign_rights>(ctx, [=](kw_pdf_sign_rights *rights) {
        kw_pdf_read_sign_rights(ctx, pdf, id, rights);
        return is(*rights);
    });
}

const char *kw_pdf_why_not_sign(fz_context *ctx, pdf_document *pdf)
{
    const bool closed = ask(ctx, pdf, 0, [](const kw_pdf_sign_rights &rights) { return rights.closes; });
    return closed ? ofd_signing_refusal(DOCUMENT_CLOSED) : nullptr;
}

// True for a stated 2 or 3, false for 1 or when no permission is found. An id of 0 would mix all
// signatures together.
bool kw_pdf_opens_form(fz_context *ctx, pdf_document *pdf, int id)
{
    return ask(
        ctx, pdf, id, [](const kw_pdf_sign_rights &rights) { return rights.certifies && !rights.closes; });
}
