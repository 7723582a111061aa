// Form templates, form data and single parts of packages.
#include "engine/ofd/edit/form_fill.h"
#include "engine/ofd/edit/forms.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"
#include "engine/table/on_file.h"

#include <cstring>

// Finds the handle under whose guard a form is read and changed. A form is opened for one page,
// its fields are read and written as XML by index or pointer, and kwpw_template_close ends it. The
// other calls need no open form: they fill forms from data, give that data back as text, or
// replace one part of the package.
kwpw_document *kwpw_owner(kwpw_template *form) { return form ? form->doc->handle : nullptr; }

kwpw_result kwpw_document_prepare_forms(kwpw_document *doc)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    // Asked first, because every later error is reduced to KWPW_FAILED; a document that has no
    // such forms stays distinguishable.
    if (!kwpw_has(doc, ofd_prepare_forms))
        return KWPW_NOT_PROVIDED;
    return kwpw_run(doc, __func__, ofd_prepare_forms) == KWPW_OK ? KWPW_OK : KWPW_FAILED;
}

// Whoever gets a form must end it with kwpw_template_close.
kwpw_template *kwpw_template_open(kwpw_document *doc, int page)
{
    return kwpw_ask<kwpw_template *>(doc, __func__, nullptr, ofd_open_form, page);
}

kwpw_result kwpw_template_close(kwpw_template *form)
{
    ofd_drop_form(form);
    return form ? KWPW_OK : KWPW_BAD_ARGUMENT;
}

int kwpw_template_field_count(kwpw_template *form) { return form ? int(form->fields.size()) : 0; }

// The field remains the form's own; only the XML text goes to the caller. The field is returned
// even when its text could not be made, and *xml is then null.
kwpw_field *kwpw_template_get_field(kwpw_template *form, int index, char **xml)
{
    if (xml)
        *xml = nullptr;
    if (!form || index < 0 || size_t(index) >= form->fields.size())
        return nullptr;
    kwpw_field *field = form->fields[size_t(index)];
    kwpw_guard(kwpw_owner(form), __func__, [&](fz_context *ctx) {
        // With a null xml no text is made, and the call is a plain lookup.
        if (fz_buffer *text = xml ? ofd_field_text(ctx, field) : nullptr)
            kwpw_hand_out(ctx, text, xml);
    });
    return field;
}

// A null field is passed on to ofd_set_field, while kwpw_template_remove_field refuses one. Null
// as the result covers bad arguments and failures alike.
kwpw_field *kwpw_template_set_field(kwpw_template *form, kwpw_field *field, const char *xml)
{
    kwpw_field *result = nullptr;
    if (form && xml)
        kwpw_guard(kwpw_owner(form), __func__,
            [&](fz_context *ctx) { result = ofd_set_field(ctx, form, field, xml); });
    return result;
}

kwpw_result kwpw_template_remove_field(kwpw_template *form, kwpw_field *field)
{
    if (!form || !field)
        return KWPW_BAD_ARGUMENT;
    return kwpw_guard(
        kwpw_owner(form), __func__, [&](fz_context *ctx) { return ofd_remove_field(ctx, form, field); });
}

kwpw_result kwpw_generate_form_data(kwpw_document *doc, const char *xml)
{
    if (!doc || !xml)
        return KWPW_BAD_ARGUMENT;
    return kwpw_run(doc, __func__, ofd_set_form_data, xml);
}

kwpw_result kwpw_generate_designer_doc(kwpw_document *doc, const char *kind, const char *source)
{
    if (!doc || !kind || !source)
        return KWPW_BAD_ARGUMENT;
    return kwpw_run(doc, __func__, [&](fz_context *ctx, ofd_document *ofd) -> int {
        // For "data" the source is the form data itself; for any other kind it is the path of a
        // file that holds it.
        if (!strcmp(kind, "data"))
            return ofd_fill_forms(ctx, ofd, source);
        fz_buffer *file = fz_read_file(ctx, source);
        int code = 0;
        // fz_try works with setjmp, so a local that is changed inside must be marked to keep its
        // value.
        fz_var(code);
        fz_try(ctx) code = ofd_fill_forms(ctx, ofd, fz_string_from_buffer(ctx, file));
        // The string lies in the buffer, which must therefore last until the forms are filled and
        // be dropped on both ways out.
        fz_always(ctx) fz_drop_buffer(ctx, file);
        fz_catch(ctx) fz_rethrow(ctx);
        return code;
    });
}

kwpw_result kwpw_file_generate_designer_doc(
    const char *src, const char *dst, const char *kind, const char *source)
{
    return kwpw_change_file(
        src, dst, [&](kwpw_document *doc) { return kwpw_generate_designer_doc(doc, kind, source); });
}

kwpw_result kwpw_form_data_text(kwpw_document *doc, char **xml, int *length)
{
    return kwpw_export_text(doc, __func__, ofd_form_data_text, OFD_ERROR_RESOURCE, xml, length);
}

kwpw_result kwpw_set_document_part(kwpw_document *doc, const char *name, const void *data, int length)
{
    // An empty part is allowed: length 0 needs no data.
    if (!doc || !name || !*name || length < 0 || (length && !data))
        return KWPW_BAD_ARGUMENT;
    if (!kwpw_has(doc, ofd_put_xml_entry))
        return KWPW_NOT_PROVIDED;
    const std::string path = ofd_resolve_path("/", name);
    // Fewer than two characters can be the root at most, which names no part.
    if (path.size() < 2)
        return KWPW_BAD_ARGUMENT;
    return kwpw_run(doc, __func__, [&](fz_context *ctx, ofd_document *ofd) -> int {
        const auto text = static_cast<const unsigned char *>(data);
        // Data under an XML name is parsed and stored as a tree. Where no root comes back, or the
        // name is another one, the bytes are stored as they are.
        ofd_xml *root = ofd_is_xml_name(path.c_str()) ? ofd_parse_bytes(ctx, text, size_t(length)) : nullptr;
        ofd_entry *entry = root ? ofd_put_xml_entry(ctx, ofd, nullptr, path.c_str(), root)
                                : ofd_put_entry(ctx, ofd, nullptr, path.c_str(),
                                    fz_new_buffer_from_copied_data(ctx, text, size_t(length)));
        // Only this reference is given up; the next line tests the pointer and does not read the
        // entry.
        ofd_drop_entry(ctx, entry);
        return entry ? 0 : int(OFD_ERROR_RESOURCE);
    });
}
