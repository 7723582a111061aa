// Document information, custom data, permissions and view preferences.
#include "engine/ofd/read/bodies.h"
#include "engine/ofd/read/custom_data.h"
#include "engine/ofd/read/docinfo.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"
#include "engine/table/on_file.h"

#include <cstring>

// ---- document information ----

// The handle keeps the text for the caller. Null when the document says nothing.
static const char *getField(kwpw_document *doc, const char *name)
{
    if (!kwpw_has(doc, &kwpw_kind::get_info))
        return nullptr;
    std::string &text = doc->texts[name];
    return doc->kind->get_info(doc->ctx, doc, name, &text) ? text.c_str() : nullptr;
}

static kwpw_result setField(kwpw_document *doc, const char *name, const char *text)
{
    if (!doc || !text)
        return KWPW_BAD_ARGUMENT;
    return kwpw_is_editable(doc) ? kwpw_run(doc, __func__, &kwpw_kind::set_info, name, text)
                                 : KWPW_NOT_PROVIDED;
}

#define FIELD(operation, name)                                                                               \
    const char *kwpw_get_##operation(kwpw_document *doc) { return getField(doc, name); }                     \
    kwpw_result kwpw_set_##operation(kwpw_document *doc, const char *text)                                   \
    {                                                                                                        \
        return setField(doc, name, text);                                                                    \
    }
FIELD(doc_id, "DocID")
FIELD(title, "Title")
FIELD(author, "Author")
FIELD(subject, "Subject")
FIELD(abstract, "Abstract")
FIELD(creation_date, "CreationDate")
FIELD(mod_date, "ModDate")
FIELD(doc_usage, "DocUsage")
FIELD(keywords, "Keywords")
FIELD(creator, "Creator")
FIELD(create_version, "CreatorVersion")
#undef FIELD

char *kwpw_get_title_at(kwpw_document *doc, int doc_index)
{
    return kwpw_ask<char *>(doc, __func__, nullptr, get_multi_doc_title, doc_index);
}

static fz_buffer *readPart(fz_context *ctx, ofd_document *ofd, const char *location)
{
    return ofd_read_entry_buffer(ctx, ofd, ofd_part_path(ctx, ofd, "/", location).c_str());
}

int kwpw_get_cover(kwpw_document *doc, void **data)
{
    if (data)
        *data = nullptr;
    const char *location = data ? getField(doc, "Cover") : nullptr;
    if (!location || !*location)
        return 0;
    return kwpw_ask(doc, __func__, 0, [&](fz_context *ctx, ofd_document *ofd) {
        fz_buffer *bytes = readPart(ctx, ofd, location);
        return bytes ? kwpw_hand_out(ctx, bytes, data) : 0;
    });
}

kwpw_result kwpw_set_cover(kwpw_document *, const char *) { return OFD_ERROR_ARGUMENT; }

// ---- custom data ----

int kwpw_get_custom_data_count(kwpw_document *doc)
{
    return kwpw_ask(doc, __func__, 0, ofd_count_custom_data);
}

kwpw_result kwpw_get_custom_data(kwpw_document *doc, const char *name, const char **value)
{
    if (value)
        *value = nullptr;
    if (!doc || !name || !value)
        return KWPW_BAD_ARGUMENT;
    std::string &text = doc->texts[std::string("CustomData ") + name];
    return kwpw_run(doc, __func__, [&](fz_context *ctx, ofd_document *ofd) {
        if (ofd_get_custom_data(ctx, ofd, name, &text))
            *value = text.c_str();
    });
}

kwpw_result kwpw_get_custom_data_at(kwpw_document *doc, int index, char **name, char **value)
{
    if (!doc || !name || !value)
        return KWPW_BAD_ARGUMENT;
    *name = *value = nullptr;
    return kwpw_run(doc, __func__, [&](fz_context *ctx, ofd_document *ofd) {
        std::string texts[2];
        if (ofd_get_custom_data_at(ctx, ofd, index, &texts[0], &texts[1])) {
            *name = strdup(texts[0].c_str());
            *value = strdup(texts[1].c_str());
        }
    });
}

kwpw_result kwpw_set_custom_data(kwpw_document *doc, const char *name, const char *value)
{
    if (!doc || !name || !value)
        return KWPW_BAD_ARGUMENT;
    return kwpw_ask(doc, __func__, KWPW_NOT_PROVIDED, ofd_set_custom_data, name, value);
}

kwpw_result kwpw_delete_custom_data_at(kwpw_document *doc, int index)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    return kwpw_ask(doc, __func__, KWPW_NOT_PROVIDED, ofd_remove_custom_data_at, index);
}

kwpw_result kwpw_delete_custom_data(kwpw_document *doc, const char *name)
{
    if (!doc || !name)
        return KWPW_BAD_ARGUMENT;
    return kwpw_ask(doc, __func__, KWPW_NOT_PROVIDED, ofd_remove_custom_data, name);
}

kwpw_result kwpw_export_custom_data(kwpw_document *doc, char **xml, int *length)
{
    return kwpw_export_text(doc, __func__, ofd_export_custom_data, OFD_ERROR_NO_ENTRY, xml, length);
}

kwpw_result kwpw_import_custom_data(kwpw_document *doc, const char *xml, int length)
{
    if (!doc || !xml)
        return KWPW_BAD_ARGUMENT;
    return kwpw_ask(doc, __func__, KWPW_NOT_PROVIDED, ofd_import_custom_data, xml, length);
}

kwpw_result kwpw_file_import_custom_data(const char *src, const char *dst, const char *xml, int length)
{
    return kwpw_change_file(
        src, dst, [&](kwpw_document *doc) { return kwpw_import_custom_data(doc, xml, length); });
}

// ---- permissions ----

static kwpw_rights rightsOf(kwpw_document *doc)
{
    return kwpw_has(doc, &kwpw_kind::rights) ? doc->kind->rights(doc) : kwpw_rights();
}

// A kind that is only shown can take no changes.
static int getRight(kwpw_document *doc, bool ofd_permissions::*right)
{
    const bool changes = right == &ofd_permissions::edit || right == &ofd_permissions::annot
        || right == &ofd_permissions::signature || right == &ofd_permissions::watermark;
    if (doc && changes && !kwpw_has(doc, &kwpw_kind::save))
        return KWPW_NOT_PROVIDED;
    return doc && rightsOf(doc).*right;
}

static kwpw_result setRight(kwpw_document *doc, const char *name, int allowed, int copies = 0)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    return kwpw_ask(doc, __func__, KWPW_NOT_PROVIDED, ofd_set_permission, name, allowed != 0, copies);
}

#define RIGHT(operation, field, name)                                                                        \
    int kwpw_get_perm_##operation(kwpw_document *doc) { return getRight(doc, &ofd_permissions::field); }     \
    kwpw_result kwpw_set_perm_##operation(kwpw_document *doc, int allowed)                                   \
    {                                                                                                        \
        return setRight(doc, name, allowed);                                                                 \
    }
RIGHT(edit, edit, "Edit")
RIGHT(annot, annot, "Annot")
RIGHT(export, export_, "Export")
RIGHT(signature, signature, "Signature")
RIGHT(watermark, watermark, "Watermark")
RIGHT(print_screen, print_screen, "PrintScreen")
#undef RIGHT

int kwpw_get_perm_assemble(kwpw_document *doc)
{
    const kwpw_rights rights = rightsOf(doc);
    return doc && (rights.edit || rights.assemble);
}

int kwpw_get_perm_print(kwpw_document *doc) { return getRight(doc, &ofd_permissions::printable); }
int kwpw_get_perm_print_count(kwpw_document *doc) { return doc ? rightsOf(doc).copies : 0; }

kwpw_result kwpw_set_perm_print(kwpw_document *doc, int allowed, int copies)
{
    return setRight(doc, "Print", allowed, copies);
}

static int copyDate(kwpw_document *doc, std::string ofd_permissions::*field, char *buffer, int size)
{
    if (!buffer || size < 1)
        return 0;
    const std::string date = doc ? rightsOf(doc).*field : std::string();
    return int(fz_strlcpy(buffer, date.c_str(), size_t(size)));
}

int kwpw_get_perm_valid_start(kwpw_document *doc, char *buffer, int size)
{
    return copyDate(doc, &ofd_permissions::start_date, buffer, size);
}

int kwpw_get_perm_valid_end(kwpw_document *doc, char *buffer, int size)
{
    return copyDate(doc, &ofd_permissions::end_date, buffer, size);
}

static kwpw_result setDate(kwpw_document *doc, const char *attribute, const char *date, int flag)
{
    if (!doc || !date || strlen(date) > 19)
        return KWPW_BAD_ARGUMENT;
    return kwpw_ask(doc, __func__, KWPW_NOT_PROVIDED, ofd_set_valid_period, attribute, flag ? date : "");
}

kwpw_result kwpw_set_perm_valid_start(kwpw_document *doc, const char *date, int flag)
{
    return setDate(doc, "StartDate", date, flag);
}

kwpw_result kwpw_set_perm_valid_end(kwpw_document *doc, const char *date, int flag)
{
    return setDate(doc, "EndDate", date, flag);
}

// ---- view preferences ----

template <class Value> static Value getPreference(kwpw_document *doc, Value ofd_vpreferences::*field)
{
    return doc ? kwpw_ask(doc, __func__, ofd_vpreferences(), ofd_get_vpreferences).*field : 0;
}

#define PREFERENCE(type, field)                                                                              \
    type kwpw_get_##field(kwpw_document *doc) { return getPreference(doc, &ofd_vpreferences::field); }
PREFERENCE(int, page_mode)
PREFERENCE(int, page_layout)
PREFERENCE(int, tab_display)
PREFERENCE(int, hide_toolbar)
PREFERENCE(int, hide_menubar)
PREFERENCE(int, hide_window_ui)
PREFERENCE(int, zoom_mode)
PREFERENCE(float, zoom)
#undef PREFERENCE
