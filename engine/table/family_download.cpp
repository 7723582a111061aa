// Opening a document while its bytes are still arriving, and handing out its bytes.
#include "engine/ofd/read/open.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"

#include <algorithm>
#include <cstring>

// What has arrived so far, in one piece. `stream` reads it and always ends where the bytes end.
struct kwpw_stream {
    fz_buffer *bytes;
    fz_stream *stream;
    bool finished; // the complete document reads the bytes now, so they stay where they are
};

namespace {

int noMore(fz_context *, fz_stream *, size_t) { return EOF; }

// Lets the stream read from that place to the end of what has arrived.
void readFrom(fz_context *ctx, fz_stream *stream, int64_t place)
{
    unsigned char *data = nullptr;
    const auto length = int64_t(fz_buffer_storage(ctx, static_cast<fz_buffer *>(stream->state), &data));
    stream->rp = data + std::clamp<int64_t>(place, 0, length);
    stream->wp = data + length;
    stream->pos = length;
    stream->eof = 0;
}

void seekTo(fz_context *ctx, fz_stream *stream, int64_t offset, int whence)
{
    readFrom(ctx, stream, whence == SEEK_END ? stream->pos + offset : offset);
}

void openPart(fz_context *ctx, kwpw_document *doc, const char *name)
{
    kwpw_document_type type = KWPW_TYPE_UNKNOWN;
    fz_seek(ctx, doc->stream->stream, 0, SEEK_SET);
    fz_document *opened = kw_open_stream(ctx, doc->stream->stream, name, true, &type);
    kwpw_set_document(doc, opened, type);
}

void openWhole(fz_context *ctx, kwpw_document *doc)
{
    kwpw_document_type type = KWPW_TYPE_UNKNOWN;
    fz_document *opened = nullptr;
    fz_stream *stream = fz_open_buffer(ctx, doc->stream->bytes);
    fz_var(opened);
    fz_try(ctx) opened = kw_open_stream(ctx, stream, doc->file_name.c_str(), false, &type);
    fz_always(ctx) fz_drop_stream(ctx, stream);
    fz_catch(ctx) fz_rethrow(ctx);
    kwpw_set_document(doc, opened, type);
}

fz_buffer *currentBytes(fz_context *ctx, kwpw_document *doc)
{
    if (kwpw_has(doc, &kwpw_kind::write))
        return doc->kind->write(ctx, doc);
    if (doc->stream)
        return fz_keep_buffer(ctx, doc->stream->bytes);
    return fz_read_file(ctx, doc->file_name.c_str());
}

kwpw_result openAnswer(kwpw_result result)
{
    return result == KWPW_OK || result == KWPW_TRY_LATER ? result : KWPW_OPEN_FAILED;
}

} // namespace

kwpw_result kwpw_document_url_new(kwpw_document **out)
{
    if (!out)
        return KWPW_BAD_ARGUMENT;
    *out = nullptr;
    kwpw_document *doc = kwpw_new_handle();
    if (!doc)
        return KWPW_NO_MEMORY;
    doc->stream = new kwpw_stream{};
    const kwpw_result result = kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        doc->stream->bytes = fz_new_buffer(ctx, 1 << 16);
        doc->stream->stream = fz_new_stream(ctx, doc->stream->bytes, noMore, nullptr);
        doc->stream->stream->seek = seekTo;
        readFrom(ctx, doc->stream->stream, 0);
    });
    if (result != KWPW_OK) {
        kwpw_close_document(doc);
        return KWPW_NO_MEMORY;
    }
    *out = doc;
    return KWPW_OK;
}

void kwpw_drop_stream(kwpw_document *doc)
{
    if (!doc->stream)
        return;
    fz_drop_stream(doc->ctx, doc->stream->stream);
    fz_drop_buffer(doc->ctx, doc->stream->bytes);
    delete doc->stream;
    doc->stream = nullptr;
}

kwpw_result kwpw_document_url_append(kwpw_document *doc, const void *data, int length)
{
    if (!doc || !doc->stream || doc->stream->finished || length < 0 || (length && !data))
        return KWPW_BAD_ARGUMENT;
    const kwpw_result result = kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        fz_stream *stream = doc->stream->stream;
        const int64_t place = fz_tell(ctx, stream);
        fz_append_data(ctx, doc->stream->bytes, data, size_t(length));
        readFrom(ctx, stream, place);
    });
    return result == KWPW_OK ? KWPW_OK : KWPW_NO_MEMORY;
}

kwpw_result kwpw_document_url_open(kwpw_document *doc, const char *url)
{
    if (!doc || !doc->stream)
        return KWPW_BAD_ARGUMENT;
    if (doc->doc)
        return KWPW_OK;
    doc->file_name = url ? url : "";
    kwpw_read_query(doc, &doc->file_name);
    return openAnswer(
        kwpw_guard(doc, __func__, [&](fz_context *ctx) { openPart(ctx, doc, doc->file_name.c_str()); }));
}

kwpw_result kwpw_document_url_load(kwpw_document *doc)
{
    if (!doc || !doc->doc)
        return KWPW_BAD_ARGUMENT;
    if (!kwpw_ask(doc, __func__, false, [](const ofd_document *ofd) { return ofd->progressive; }))
        return KWPW_OK;
    const kwpw_result result = kwpw_run(doc, __func__, ofd_url_load_document);
    return openAnswer(result == KWPW_OK ? kwpw_activate_body(doc) : result);
}

kwpw_result kwpw_document_url_download_finished(kwpw_document *doc)
{
    if (!doc || !doc->stream)
        return KWPW_BAD_ARGUMENT;
    kwpw_set_document(doc, nullptr, KWPW_TYPE_UNKNOWN);
    const kwpw_result result = kwpw_guard(doc, __func__, [&](fz_context *ctx) { openWhole(ctx, doc); });
    if (result != KWPW_OK)
        return KWPW_OPEN_FAILED;
    doc->stream->finished = true;
    return openAnswer(kwpw_activate_body(doc));
}

int kwpw_document_url_get_content(kwpw_document *doc, void **data)
{
    if (data)
        *data = nullptr;
    if (!doc || !doc->doc || !data)
        return 0;
    int length = 0;
    kwpw_guard(doc, __func__, [&](fz_context *ctx) {
        if (fz_buffer *bytes = currentBytes(ctx, doc))
            length = kwpw_hand_out(ctx, bytes, data);
    });
    return length;
}

kwpw_result kwpw_document_url_is_linear(kwpw_document *doc)
{
    if (!doc || !doc->stream)
        return KWPW_BAD_ARGUMENT;
    // Time and date that the sorted writer gives its first entry.
    unsigned char *data = nullptr;
    const size_t length = fz_buffer_storage(doc->ctx, doc->stream->bytes, &data);
    return length >= 15 && memcmp(data + 10, "\x07\x93\x58\x56", 4) == 0 ? KWPW_OK : KWPW_FAILED;
}
