/*
 * Copies form fields from one PDF document into another, each with the groups above it.
 * copyWithGroups goes up the Parent chain first, copies each level without its ties to pages and
 * other fields, and hangs it into its copied group or into the form of the target. `made` finds
 * the copies again by their object numbers in the source, so one kw_pdf_field_copies serves one
 * source document; `names` holds the names in use at the top. Both are made when first needed and
 * released by kw_pdf_drop_field_copies.
 */
#include "engine/pdf/copy_fields.h"

#include <initializer_list>

namespace {

// Beyond this depth a Parent is ignored and the field becomes one at the top. A chain that leads
// back to itself needs this limit, since `made` gets an entry only after the groups above are
// done.
const int deepest = 64;

// An array in a struct can be returned by value, so the text lives to the end of the expression
// that uses it. 16 bytes hold any 32-bit number with its sign.
struct number_text {
    char text[16];
};

number_text numberOf(fz_context *ctx, pdf_obj *object)
{
    number_text number;
    fz_snprintf(number.text, sizeof number.text, "%d", pdf_to_num(ctx, object));
    return number;
}

// Others name further fields and pages, and through them the whole document.
bool isSelfContained(fz_context *ctx, pdf_obj *action)
{
    pdf_obj *kind = pdf_dict_get(ctx, action, PDF_NAME(S));
    return (pdf_name_eq(ctx, kind, PDF_NAME(JavaScript)) || pdf_name_eq(ctx, kind, PDF_NAME(URI)))
        && !pdf_dict_get(ctx, action, PDF_NAME(Next));
}

pdf_obj *copyAlone(fz_context *ctx, pdf_obj *field)
{
    pdf_obj *copy = pdf_copy_dict(ctx, field);
    // Grafting follows references, so these entries would bring pages, relatives or looks along.
    // Kids is filled again with those fields that are copied themselves.
    for (pdf_obj *key : { PDF_NAME(P), PDF_NAME(Parent), PDF_NAME(Kids), PDF_NAME(Popup), PDF_NAME(Dest),
             PDF_NAME(StructParent), PDF_NAME(AP) })
        pdf_dict_del(ctx, copy, key);
    if (!isSelfContained(ctx, pdf_dict_get(ctx, copy, PDF_NAME(A))))
        pdf_dict_del(ctx, copy, PDF_NAME(A));
    pdf_obj *others = pdf_dict_get(ctx, copy, PDF_NAME(AA));
    // One action that reaches further costs the field all of them.
    bool keep = true;
    for (int i = 0; i < pdf_dict_len(ctx, others); ++i)
        keep = keep && isSelfContained(ctx, pdf_dict_get_val(ctx, others, i));
    if (!keep)
        pdf_dict_del(ctx, copy, PDF_NAME(AA));
    return copy;
}

// What the source's form says of all its fields.
void takeDefaults(fz_context *ctx, pdf_obj *form, pdf_obj *copy)
{
    for (pdf_obj *key : { PDF_NAME(DA), PDF_NAME(Q) }) {
        pdf_obj *value = pdf_dict_get(ctx, form, key);
        if (value && !pdf_dict_get(ctx, copy, key))
            pdf_dict_put(ctx, copy, key, value);
    }
}

// The fonts in which the fields are to be filled in.
void copyFonts(fz_context *ctx, kw_pdf_field_copies *copies, pdf_obj *sourceForm)
{
    pdf_obj *fonts = pdf_dict_getp(ctx, sourceForm, "DR/Font");
    if (pdf_dict_len(ctx, fonts) == 0)
        return;
    pdf_obj *form = pdf_dict_getp(ctx, pdf_trailer(ctx, copies->pdf), "Root/AcroForm");
    pdf_obj *known = kw_pdf_ensure_dict(ctx, kw_pdf_ensure_dict(ctx, form, PDF_NAME(DR)), PDF_NAME(Font));
    for (int i = 0; i < pdf_dict_len(ctx, fonts); ++i) {
        pdf_obj *name = pdf_dict_get_key(ctx, fonts, i);
        // A name that the target already has keeps its own font, so the looks of fields there do
        // not change.
        if (!pdf_dict_get(ctx, known, name))
            pdf_dict_put_drop(
                ctx, known, name, pdf_graft_mapped_object(ctx, copies->map, pdf_dict_get_val(ctx, fonts, i)));
    }
}

void readNames(fz_context *ctx, kw_pdf_field_copies *copies)
{
    pdf_obj *fields = kw_pdf_form_fields(ctx, copies->pdf);
    copies->names = pdf_new_dict(ctx, copies->pdf, pdf_array_len(ctx, fields) + 1);
    for (int i = 0; i < pdf_array_len(ctx, fields); ++i)
        if (pdf_obj *name = pdf_dict_get(ctx, pdf_array_get(ctx, fields, i), PDF_NAME(T)))
            pdf_dict_puts(ctx, copies->names, pdf_to_text_string(ctx, name), PDF_TRUE);
}

// Fields of one name would be one field, with one value.
void giveOwnName(fz_context *ctx, pdf_obj *names, pdf_obj *field)
{
    if (!pdf_dict_get(ctx, field, PDF_NAME(T)))
        return;
    char *name = fz_strdup(ctx, pdf_dict_get_text_string(ctx, field, PDF_NAME(T))), *free = nullptr;
    fz_var(free);
    fz_try(ctx)
    {
        // With "name" and "name_2" taken this ends at "name_3".
        for (int number = 2; pdf_dict_gets(ctx, names, free ? free : name); ++number) {
            fz_free(ctx, free);
            // Null before fz_asprintf, which may raise: otherwise the fz_always block would free
            // the old text twice.
            free = nullptr;
            free = fz_asprintf(ctx, "%s_%d", name, number);
        }
        pdf_dict_puts(ctx, names, free ? free : name, PDF_TRUE);
        if (free)
            pdf_dict_put_text_string(ctx, field, PDF_NAME(T), free);
    }
    fz_always(ctx)
    {
        fz_free(ctx, free);
        fz_free(ctx, name);
    }
    fz_catch(ctx) fz_rethrow(ctx);
}

void nameAnew(fz_context *ctx, kw_pdf_field_copies *copies, pdf_obj *field)
{
    if (!copies->names)
        readNames(ctx, copies);
    giveOwnName(ctx, copies->names, field);
}

pdf_obj *copyWithGroups(fz_context *ctx, kw_pdf_field_copies *copies, pdf_obj *field, int depth)
{
    pdf_obj *group = depth < deepest ? pdf_dict_get(ctx, field, PDF_NAME(Parent)) : nullptr;
    pdf_obj *parent = group ? pdf_dict_gets(ctx, copies->made, numberOf(ctx, group).text) : nullptr;
    if (group && !parent)
        parent = copyWithGroups(ctx, copies, group, depth + 1);
    pdf_obj *const form = pdf_dict_getp(
        ctx, pdf_trailer(ctx, pdf_get_bound_document(ctx, field)), "Root/AcroForm");
    pdf_obj *alone = copyAlone(ctx, field), *copy = nullptr, *added = nullptr;
    fz_var(copy);
    fz_var(added);
    fz_try(ctx)
    {
        // Only the topmost level needs them, since the others inherit from it. They are added
        // before grafting, which takes the values over into the target.
        if (!parent)
            takeDefaults(ctx, form, alone);
        copy = pdf_graft_mapped_object(ctx, copies->map, alone);
        pdf_obj *list = nullptr;
        if (parent) {
            pdf_dict_put(ctx, copy, PDF_NAME(Parent), parent);
            list = pdf_dict_get(ctx, parent, PDF_NAME(Kids));
            list = list ? list : pdf_dict_put_array(ctx, parent, PDF_NAME(Kids), 4);
        } else {
            list = kw_pdf_form_fields(ctx, copies->pdf);
            // Without `names` this is the first field at the top. The fonts have to come before
            // nameAnew, which sets `names`, and after kw_pdf_form_fields, which makes sure that
            // there is a form to hold them.
            if (!copies->names)
                copyFonts(ctx, copies, form);
            nameAnew(ctx, copies, copy);
        }
        added = pdf_add_object(ctx, copies->pdf, copy);
        pdf_array_push(ctx, list, added);
        pdf_dict_puts(ctx, copies->made, numberOf(ctx, field).text, added);
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, alone);
        pdf_drop_obj(ctx, copy);
        pdf_drop_obj(ctx, added);
    }
    fz_catch(ctx) fz_rethrow(ctx);
    return added; // `made` holds it
}

} // namespace

pdf_obj *kw_pdf_ensure_dict(fz_context *ctx, pdf_obj *owner, pdf_obj *key)
{
    pdf_obj *found = pdf_dict_get(ctx, owner, key);
    // An entry of another type is replaced. The result belongs to its owner and must not be
    // dropped.
    return pdf_is_dict(ctx, found) ? found : pdf_dict_put_dict(ctx, owner, key, 4);
}

pdf_obj *kw_pdf_ensure_array(fz_context *ctx, pdf_obj *owner, pdf_obj *key)
{
    pdf_obj *found = pdf_dict_get(ctx, owner, key);
    return pdf_is_array(ctx, found) ? found : pdf_dict_put_array(ctx, owner, key, 4);
}

pdf_obj *kw_pdf_form_fields(fz_context *ctx, pdf_document *pdf)
{
    pdf_obj *root = pdf_dict_get(ctx, pdf_trailer(ctx, pdf), PDF_NAME(Root));
    pdf_obj *form = pdf_dict_get(ctx, root, PDF_NAME(AcroForm));
    if (!pdf_is_dict(
            ctx, form)) { // an object of its own: signing programs put a second form beside another one
        form = pdf_add_new_dict(ctx, pdf, 2);
        pdf_dict_put_drop(ctx, root, PDF_NAME(AcroForm), form);
    }
    return kw_pdf_ensure_array(ctx, form, PDF_NAME(Fields));
}

pdf_obj *kw_pdf_copy_field(fz_context *ctx, kw_pdf_field_copies *copies, pdf_obj *field)
{
    if (!copies->made)
        copies->made = pdf_new_dict(ctx, copies->pdf, 16);
    // Null also for a field that was already copied, if only as the group of another one.
    // Otherwise the result is borrowed from `made`.
    if (!pdf_is_indirect(ctx, field) || pdf_dict_gets(ctx, copies->made, numberOf(ctx, field).text))
        return nullptr;
    return copyWithGroups(ctx, copies, field, 0);
}

// Unlike the result of kw_pdf_copy_field, this one is the caller's to drop.
pdf_obj *kw_pdf_add_field(fz_context *ctx, kw_pdf_field_copies *copies, pdf_obj *field)
{
    nameAnew(ctx, copies, field);
    pdf_obj *const added = pdf_add_object(ctx, copies->pdf, field);
    fz_try(ctx) pdf_array_push(ctx, kw_pdf_form_fields(ctx, copies->pdf), added);
    fz_catch(ctx)
    {
        pdf_drop_obj(ctx, added);
        fz_rethrow(ctx);
    }
    return added;
}

void kw_pdf_drop_field_copies(fz_context *ctx, kw_pdf_field_copies *copies)
{
    // `map` is not dropped here and stays with the caller.
    pdf_drop_obj(ctx, copies->made);
    pdf_drop_obj(ctx, copies->names);
}
