// Files attached to documents.
#include "engine/fitz/errors.h"
#include "engine/ofd/edit/attachments.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"
#include "engine/table/on_file.h"

#include <climits>
#include <sys/stat.h>

namespace {

// Adds the bytes, or the file at the path without any.
kwpw_result add(kwpw_document *doc, const char *path, int mode, const void *data, int length,
    const char *created, const char *modified, bool visible, const char *operation)
{
    // The path is required even when the bytes come with the call, because ofd_new_attachment()
    // gets it in both cases. An empty file is fine: a length of 0 passes, a negative one does not.
    if (!doc || !doc->doc || !path || !*path || length < 0)
        return KWPW_BAD_ARGUMENT;
    if (!kwpw_has(doc, &kwpw_kind::add_attachment))
        return kwpw_why_not_edit(doc);
    // Making the attachment and entering it in the document are two separate steps. The pointer
    // lives outside the first one, so the second can use it and the drop below is reached whatever
    // kwpw_run() answers.
    kwpw_attachment *attachment = nullptr;
    kwpw_result result = kwpw_guard(doc, operation, [&](fz_context *ctx) {
        struct stat file = {};
        // kwpw_attachment_get_data() hands out the length as an int, so INT_MAX bytes is the most
        // a file may have. A failing stat() does not end the call here; fz_read_file() then tries
        // the path itself and throws if it cannot be opened.
        if (!data && stat(path, &file) == 0 && file.st_size > INT_MAX) // nobody could take it out again
            ofd_throw(ctx, OFD_ERROR_GENERIC, "附件不能超过 2 GB");
        kw_read_file_of(file.st_size);
        fz_buffer *content = data
            ? fz_new_buffer_from_copied_data(ctx, static_cast<const unsigned char *>(data), size_t(length))
            : fz_read_file(ctx, path);
        attachment = ofd_new_attachment(ctx, path, content);
    });
    if (!attachment)
        return result;
    // The dates and the visibility must be set before kwpw_run(), since the kind's method gets the
    // attachment as it stands then. Callers without dates pass null, which becomes empty text.
    attachment->created = created ? created : "";
    attachment->modified = modified ? modified : "";
    attachment->visible = visible;
    result = kwpw_run(doc, operation, &kwpw_kind::add_attachment, attachment, mode);
    // This gives up the reference made above, after success and after failure alike.
    ofd_drop_attachment(doc->ctx, attachment);
    return result;
}

} // namespace

kwpw_result kwpw_document_add_attachment(kwpw_document *doc, const char *path, int mode)
{
    return add(doc, path, mode, nullptr, 0, nullptr, nullptr, true, __func__);
}

kwpw_result kwpw_document_add_attachment_data(
    kwpw_document *doc, const char *name, int mode, const void *data, int length)
{
    // For add(), null data means "read the file at this path". Here the first text is just a name,
    // so null data is turned into an empty text of length 0 and an empty attachment is made
    // instead of a file being read.
    return add(doc, name, mode, data ? data : "", data ? length : 0, nullptr, nullptr, true, __func__);
}

kwpw_result kwpw_document_add_attachment_dated(
    kwpw_document *doc, const char *path, int mode, const char *created, const char *modified)
{
    return add(doc, path, mode, nullptr, 0, created, modified, true, __func__);
}

kwpw_result kwpw_file_add_attachment(const char *file, const char *path, int mode, int visible)
{
    // Inside the lambda __func__ would name the lambda's own operator, so the name is taken out
    // here.
    const char *const operation = __func__;
    return kwpw_change_file(file, nullptr, [&](kwpw_document *doc) {
        return add(doc, path, mode, nullptr, 0, nullptr, nullptr, visible, operation);
    });
}

kwpw_result kwpw_document_delete_attachment(kwpw_document *doc, int index)
{
    if (!doc || !doc->doc)
        return KWPW_BAD_ARGUMENT;
    return kwpw_run(doc, __func__, &kwpw_kind::remove_attachment, index);
}

int kwpw_document_count_attachments(kwpw_document *doc)
{
    return kwpw_ask(doc, __func__, 0, &kwpw_kind::count_attachments);
}

kwpw_attachment *kwpw_document_get_attachment(kwpw_document *doc, int index)
{
    kwpw_attachment *attachment = nullptr;
    if (kwpw_has(doc, &kwpw_kind::get_attachment))
        kwpw_guard(doc, __func__,
            [&](fz_context *ctx) { attachment = doc->kind->get_attachment(ctx, doc->doc, index, true); });
    return attachment;
}

kwpw_attachment *kwpw_document_get_attachment_by_id(kwpw_document *doc, int id)
{
    // A negative id is answered with null before the document is asked.
    return id < 0 ? nullptr
                  : kwpw_ask<kwpw_attachment *>(doc, __func__, nullptr, &kwpw_kind::find_attachment, id);
}

kwpw_result kwpw_attachment_release(kwpw_document *doc, kwpw_attachment *attachment)
{
    if (!doc || !attachment)
        return KWPW_BAD_ARGUMENT;
    ofd_drop_attachment(doc->ctx, attachment);
    return KWPW_OK;
}

char *kwpw_attachment_get_name(kwpw_document *, kwpw_attachment *attachment)
{
    return attachment ? kwpw_new_text(attachment->name) : nullptr;
}

char *kwpw_attachment_get_format(kwpw_document *, kwpw_attachment *attachment)
{
    return attachment ? kwpw_new_text(attachment->format) : nullptr;
}

char *kwpw_attachment_get_creation_date(kwpw_document *, kwpw_attachment *attachment)
{
    return attachment ? kwpw_new_text(attachment->created) : nullptr;
}

char *kwpw_attachment_get_mod_date(kwpw_document *, kwpw_attachment *attachment)
{
    return attachment ? kwpw_new_text(attachment->modified) : nullptr;
}

char *kwpw_attachment_get_usage(kwpw_document *, kwpw_attachment *attachment)
{
    return attachment ? kwpw_new_text(attachment->usage) : nullptr;
}

char *kwpw_attachment_get_size(kwpw_document *doc, kwpw_attachment *attachment)
{
    // A size of 0 gives null instead of the text "0"; other sizes come out as decimal digits, in
    // bytes as stored.
    return doc && attachment && attachment->size ? kwpw_new_text(std::to_string(attachment->size)) : nullptr;
}

int kwpw_attachment_is_visible(kwpw_document *, kwpw_attachment *attachment)
{
    // A null attachment counts as visible, so the answer 1 does not prove that there is one.
    return !attachment || attachment->visible;
}

kwpw_result kwpw_attachment_get_data(
    kwpw_document *doc, kwpw_attachment *attachment, void **data, int *length)
{
    if (!doc || !attachment || !data || !length)
        return KWPW_BAD_ARGUMENT;
    *data = nullptr;
    *length = 0;
    // The bytes are loaded on demand, so the content may still be null before this call. Whether
    // it is there afterwards decides more than the result does.
    const kwpw_result result = kwpw_guard(
        doc, __func__, [&](fz_context *ctx) { kw_load_attachment(ctx, kwpw_source(doc), attachment); });
    // KWPW_FAILED is kept for the empty file below. When no content came, that code and KWPW_OK
    // are both turned into KWPW_NO_MEMORY, so a caller can tell "nothing loaded" from "nothing in
    // it".
    if (!attachment->content) // "failed" says that the file is empty
        return result == KWPW_OK || result == KWPW_FAILED ? KWPW_NO_MEMORY : result;
    // With a null place for the pointer, fz_buffer_storage() just tells the length. Both outputs
    // are still null and 0 on this way out.
    if (fz_buffer_storage(doc->ctx, attachment->content, nullptr) == 0)
        return KWPW_FAILED;
    return kwpw_guard(
        doc, __func__, [&](fz_context *ctx) { *length = kwpw_copy_bytes(ctx, attachment->content, data); });
}

kwpw_result kwpw_attachment_set_visible(kwpw_document *doc, kwpw_attachment *attachment, int visible)
{
    if (!doc || !attachment)
        return KWPW_BAD_ARGUMENT;
    const kwpw_result result = kwpw_run(doc, __func__, ofd_set_attachment_visible, attachment, visible != 0);
    // The object in the caller's hands follows only after the document took the change, so that
    // kwpw_attachment_is_visible() does not tell of a change that failed.
    if (result == KWPW_OK)
        attachment->visible = visible;
    return result;
}
