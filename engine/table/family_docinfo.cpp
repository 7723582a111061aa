// Document information, custom data, permissions and view preferences.
#include "engine/ofd/read/bodies.h"
#include "engine/ofd/read/custom_data.h"
#include "engine/ofd/read/docinfo.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/paths.h"
#include "engine/pdf/docinfo.h"
#include "engine/table/guard.h"
#include "engine/table/handle_life.h"
#include "engine/table/on_file.h"

#include <cstring>

// ---- document information ----

// The handle keeps the text for the caller. Null when the document says nothing.
static const char *getField(kwpw_document *doc, const char *name)
{
    if (!doc || (!doc->ofd && !doc->pdf))
        return nullptr;
    std::string &text = doc->texts[name];
    const bool known = doc->ofd ? ofd_get_doc_info(doc->ctx, doc->ofd, name, &text)
                                : kw_pdf_get_doc_info(doc->ctx, doc->pdf, name, &text);
    return known ? text.c_str() : nullptr;
}

static kwpw_result setField(kwpw_document *doc, const char *name, const char *text)
{
    if (!doc || !text)
        return KWPW_BAD_ARGUMENT;
    if (doc->ofd)
        return ofd_set_doc_info(doc->ctx, doc->ofd, name, text);
    static const char *const writable[] = { "Title", "Author", "Subject", "Keywords" };
    for (const char *one : writable)
        if (doc->pdf && strcmp(one, name) == 0)
            return kwpw_guard(
                doc, __func__, [&](fz_context *ctx) { kw_pdf_set_doc_info(ctx, doc->pdf, name, text); });
    return KWPW_NOT_PROVIDED;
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
    return doc && doc->ofd ? get_multi_doc_title(doc->ctx, doc->ofd, doc_index) : nullptr;
}

int kwpw_get_cover(kwpw_document *doc, void **data)
{
    if (data)
        *data = nullptr;
    const char *location = data ? getField(doc, "Cover") : nullptr;
    if (!location || !*location)
        return 0;
    const std::string path = ofd_part_path(doc->ctx, doc->ofd, "/", location);
    fz_buffer *bytes = ofd_read_entry_buffer(doc->ctx, doc->ofd, path.c_str());
    int length = 0;
    if (bytes)
        kwpw_guard(doc, __func__, [&](fz_context *ctx) { length = kwpw_hand_out(ctx, bytes, data); });
    return length;
}

kwpw_result kwpw_set_cover(kwpw_document *, const char *) { return OFD_ERROR_ARGUMENT; }

// ---- custom data ----

int kwpw_get_custom_data_count(kwpw_document *doc)
{
    return doc && doc->ofd ? ofd_count_custom_data(doc->ctx, doc->ofd) : 0;
}

kwpw_result kwpw_get_custom_data(kwpw_document *doc, const char *name, const char **value)
{
    if (value)
        *value = nullptr;
    if (!doc || !name || !value)
        return KWPW_BAD_ARGUMENT;
    if (!doc->ofd)
        return KWPW_NOT_PROVIDED;
    std::string &text = doc->texts[std::string("CustomData ") + name];
    if (ofd_get_custom_data(doc->ctx, doc->ofd, name, &text))
        *value = text.c_str();
    return KWPW_OK;
}

kwpw_result kwpw_get_custom_data_at(kwpw_document *doc, int index, char **name, char **value)
{
    if (!doc || !name || !value)
        return KWPW_BAD_ARGUMENT;
    *name = *value = nullptr;
    if (!doc->ofd)
        return KWPW_NOT_PROVIDED;
    std::string texts[2];
    if (ofd_get_custom_data_at(doc->ctx, doc->ofd, index, &texts[0], &texts[1])) {
        *name = strdup(texts[0].c_str());
        *value = strdup(texts[1].c_str());
    }
    return KWPW_OK;
}

kwpw_result kwpw_set_custom_data(kwpw_document *doc, const char *name, const char *value)
{
    if (!doc || !name || !value)
        return KWPW_BAD_ARGUMENT;
    return doc->ofd ? ofd_set_custom_data(doc->ctx, doc->ofd, name, value) : KWPW_NOT_PROVIDED;
}

kwpw_result kwpw_delete_custom_data_at(kwpw_document *doc, int index)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    return doc->ofd ? ofd_remove_custom_data_at(doc->ctx, doc->ofd, index) : KWPW_NOT_PROVIDED;
}

kwpw_result kwpw_delete_custom_data(kwpw_document *doc, const char *name)
{
    if (!doc || !name)
        return KWPW_BAD_ARGUMENT;
    return doc->ofd ? ofd_remove_custom_data(doc->ctx, doc->ofd, name) : KWPW_NOT_PROVIDED;
}

kwpw_result kwpw_export_custom_data(kwpw_document *doc, char **xml, int *length)
{
    return kwpw_export_text(doc, __func__, ofd_export_custom_data, OFD_ERROR_NO_ENTRY, xml, length);
}

kwpw_result kwpw_import_custom_data(kwpw_document *doc, const char *xml, int length)
{
    if (!doc || !xml)
        return KWPW_BAD_ARGUMENT;
    return doc->ofd ? ofd_import_custom_data(doc->ctx, doc->ofd, xml, length) : KWPW_NOT_PROVIDED;
}

kwpw_result kwpw_file_import_custom_data(const char *src, const char *dst, const char *xml, int length)
{
    return kwpw_change_file(
        src, dst, [&](kwpw_document *doc) { return kwpw_import_custom_data(doc, xml, length); });
}

// ---- permissions ----

static ofd_permissions permissionsOf(kwpw_document *doc)
{
    return doc->ofd ? ofd_get_permissions(doc->ctx, doc->ofd) : ofd_permissions();
}

// PDF knows four rights; its own operations refuse what is not allowed.
static int getRight(kwpw_document *doc, bool ofd_permissions::*right, fz_permission pdfRight)
{
    if (!doc)
        return 0;
    return doc->pdf ? kwpw_pdf_permits(doc, pdfRight) : permissionsOf(doc).*right;
}

static kwpw_result setRight(kwpw_document *doc, const char *name, int allowed, int copies = 0)
{
    if (!doc)
        return KWPW_BAD_ARGUMENT;
    return doc->ofd ? ofd_set_permission(doc->ctx, doc->ofd, name, allowed, copies) : KWPW_NOT_PROVIDED;
}

#define RIGHT(operation, field, name, pdfRight)                                                              \
    int kwpw_get_perm_##operation(kwpw_document *doc)                                                        \
    {                                                                                                        \
        return getRight(doc, &ofd_permissions::field, pdfRight);                                             \
    }                                                                                                        \
    kwpw_result kwpw_set_perm_##operation(kwpw_document *doc, int allowed)                                   \
    {                                                                                                        \
        return setRight(doc, name, allowed);                                                                 \
    }
RIGHT(edit, edit, "Edit", FZ_PERMISSION_EDIT)
RIGHT(annot, annot, "Annot", FZ_PERMISSION_ANNOTATE)
RIGHT(export, export_, "Export", FZ_PERMISSION_COPY)
RIGHT(signature, signature, "Signature", FZ_PERMISSION_ANNOTATE)
RIGHT(watermark, watermark, "Watermark", FZ_PERMISSION_EDIT)
RIGHT(print_screen, print_screen, "PrintScreen", FZ_PERMISSION_COPY)
#undef RIGHT

int kwpw_get_perm_assemble(kwpw_document *doc)
{
    return kwpw_get_perm_edit(doc)
        || (doc && doc->pdf && pdf_document_permissions(doc->ctx, doc->pdf) & PDF_PERM_ASSEMBLE);
}

int kwpw_get_perm_print(kwpw_document *doc)
{
    return getRight(doc, &ofd_permissions::printable, FZ_PERMISSION_PRINT);
}

int kwpw_get_perm_print_count(kwpw_document *doc) { return doc ? permissionsOf(doc).copies : 0; }

kwpw_result kwpw_set_perm_print(kwpw_document *doc, int allowed, int copies)
{
    return setRight(doc, "Print", allowed, copies);
}

static int copyDate(kwpw_document *doc, std::string ofd_permissions::*field, char *buffer, int size)
{
    if (!buffer || size < 1)
        return 0;
    const std::string date = doc ? permissionsOf(doc).*field : std::string();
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
    return doc->ofd ? ofd_set_valid_period(doc->ctx, doc->ofd, attribute, flag ? date : "")
                    : KWPW_NOT_PROVIDED;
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
    if (!doc)
        return 0;
    return (doc->ofd ? ofd_get_vpreferences(doc->ctx, doc->ofd) : ofd_vpreferences()).*field;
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
