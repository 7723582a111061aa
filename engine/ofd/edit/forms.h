// Pages as forms: the content becomes a background template, and a form file beside it lists the fields.
// Forms.xml says which page has which form file; data.xml holds what was filled in.
#ifndef ENGINE_OFD_EDIT_FORMS_H
#define ENGINE_OFD_EDIT_FORMS_H

#include "engine/ofd/package.h"

bool ofd_has_forms(fz_context *ctx, ofd_document *doc);
int ofd_prepare_forms(fz_context *ctx, ofd_document *doc); // makes Forms.xml when missing
// 0 for a package without forms, else KWPW_TYPE_OFD_FORM or KWPW_TYPE_OFD_TEMPLATE.
int ofd_form_kind(fz_context *ctx, ofd_document *doc);
// The form file of the page with that ID, or "".
std::string ofd_form_file(fz_context *ctx, ofd_document *doc, int page_id);

// Makes the tree the form file of the page with that ID; takes it over. 0 or an error code.
int ofd_put_form(fz_context *ctx, ofd_document *doc, int page_id, const std::string &path, ofd_xml *form);

// After the page was deleted: nobody may read what was filled in there.
void ofd_remove_form(fz_context *ctx, ofd_document *doc, int page_id);

struct kwpw_field {
    ofd_xml *element; // of the form file
};

struct kwpw_template {
    ofd_document *doc;
    int page_id;
    std::string form_file;
    std::vector<kwpw_field *> fields;
};

// Makes the page a form and reads its fields. New; null when there is no such page.
kwpw_template *ofd_open_form(fz_context *ctx, ofd_document *doc, int page);
void ofd_drop_form(kwpw_template *form);
// Replaces the field, or adds one when it is null. Null for a field of another form, and for what is no XML.
fz_buffer *ofd_field_text(fz_context *ctx, const kwpw_field *field); // null without memory
kwpw_field *ofd_set_field(fz_context *ctx, kwpw_template *form, kwpw_field *field, const char *xml);
int ofd_remove_field(fz_context *ctx, kwpw_template *form, kwpw_field *field);

int ofd_set_form_data(fz_context *ctx, ofd_document *doc, const char *xml); // replaces data.xml
// Form data made from the fields and their values; raises without forms.
fz_buffer *ofd_form_data_text(fz_context *ctx, ofd_document *doc);

#endif
