#include "engine/mupdf/lost_content.h"
#include "engine/mupdf/redirect.h"
#include "engine/mupdf/time_limit.h"

#include <algorithm>

KW_REDIRECT(pdf_open_contents_stream);

namespace {

thread_local bool lost;

// The streams of a page's content, one behind the other.
struct Contents {
    kw_content_words words; // first: kw_pdf_content_words finds them
    struct Part {
        pdf_obj *object;
        fz_stream *decoded; // null: it is not there
    } * parts;
    int count, current;
    bool any; // of the current part
};

// More than any packing makes of nothing.
const size_t mostOfNothing = 32;

bool isLost(fz_context *ctx, const Contents *contents)
{
    const Contents::Part &part = contents->parts[contents->current];
    if (!pdf_dict_get(ctx, part.object, PDF_NAME(Filter)))
        return false;
    if (part.decoded->error || contents->any)
        return part.decoded->error;
    fz_buffer *packed = pdf_load_raw_stream(ctx, part.object);
    const size_t length = fz_buffer_storage(ctx, packed, nullptr);
    fz_drop_buffer(ctx, packed);
    return length > mostOfNothing;
}

void drop(fz_context *ctx, void *state)
{
    const auto contents = static_cast<Contents *>(state);
    if (kw_read_operands == &contents->words.numbers)
        kw_read_operands = nullptr;
    for (int i = 0; i < contents->count; ++i) {
        fz_drop_stream(ctx, contents->parts[i].decoded);
        pdf_drop_obj(ctx, contents->parts[i].object);
    }
    fz_free(ctx, contents->parts);
    fz_free(ctx, contents);
}

fz_stream *openPart(fz_context *ctx, pdf_obj *object)
{
    fz_stream *stream = nullptr;
    fz_var(stream);
    fz_try(ctx) stream = pdf_open_stream(ctx, object);
    fz_catch(ctx)
    {
        fz_rethrow_if(ctx, FZ_ERROR_TRYLATER);
        fz_rethrow_if(ctx, FZ_ERROR_MEMORY);
        fz_warn(ctx, "a part of the page's content cannot be read: %s", fz_caught_message(ctx));
        stream = nullptr;
    }
    return stream;
}

// Some programs write forms without content, as dictionaries. One that lost its content still has its length.
bool isEmpty(fz_context *ctx, pdf_obj *part)
{
    return pdf_is_dict(ctx, part) && !pdf_dict_get(ctx, part, PDF_NAME(Length));
}

// To the standard, what is not there is nothing; some programs take watermarks off in this way. It counts
// when the page has nothing else, and when a repair has looked for it in vain.
void openParts(fz_context *ctx, const pdf_document *pdf, pdf_obj *object, Contents *contents)
{
    const bool list = pdf_is_array(ctx, object);
    const int count = list ? pdf_array_len(ctx, object) : 1;
    bool any = false, missing = false;
    contents->parts = fz_malloc_array(ctx, std::max(count, 1), Contents::Part);
    for (int i = 0; i < count; ++i) {
        pdf_obj *part = list ? pdf_array_get(ctx, object, i) : object;
        if (!pdf_is_stream(ctx, part)) {
            missing |= pdf_is_indirect(ctx, part) && !isEmpty(ctx, part);
            continue;
        }
        Contents::Part &added = contents->parts[contents->count++]; // also when the next line raises
        added = { pdf_keep_obj(ctx, part), nullptr };
        added.decoded = openPart(ctx, part);
        any = true;
        lost |= !added.decoded;
    }
    lost |= missing && (!any || pdf->repair_attempted);
}

} // namespace

int kw_pdf_read_content(fz_context *ctx, fz_stream *stream, size_t most)
{
    const auto contents = static_cast<Contents *>(stream->state);
    if (stream->pos > kw_most_for_page)
        kwpw_give_up_page(ctx);
    for (; contents->current < contents->count; ++contents->current) {
        fz_stream *part = contents->parts[contents->current].decoded;
        if (!part)
            continue;
        if (const size_t length = fz_available(ctx, part, most)) {
            contents->any = true;
            stream->rp = part->rp;
            stream->wp = part->rp += length;
            stream->pos += int64_t(length);
            return *stream->rp++;
        }
        lost |= isLost(ctx, contents);
        contents->any = false;
        if (contents->current + 1 < contents->count) { // no word goes on in the next part
            static unsigned char space = ' ';
            ++contents->current;
            stream->rp = &space + 1;
            stream->wp = &space + 1;
            ++stream->pos;
            return space;
        }
    }
    return EOF;
}

fz_stream *__wrap_pdf_open_contents_stream(fz_context *ctx, pdf_document *pdf, pdf_obj *object)
{
    Contents *contents = fz_malloc_struct(ctx, Contents);
    fz_try(ctx) openParts(ctx, pdf, object, contents);
    fz_catch(ctx)
    {
        drop(ctx, contents);
        fz_rethrow(ctx);
    }
    return fz_new_stream(ctx, contents, kw_pdf_read_content, drop); // drops them when it fails
}

bool kw_pdf_take_lost()
{
    const bool was = lost;
    lost = false;
    return was;
}

bool kw_pdf_is_content_lost(fz_context *ctx, pdf_document *pdf, pdf_obj *page, size_t *length)
{
    pdf_obj *object = pdf_dict_get(ctx, page, PDF_NAME(Contents));
    size_t read = 0;
    fz_var(read);
    kw_pdf_take_lost();
    fz_stream *contents = object ? __wrap_pdf_open_contents_stream(ctx, pdf, object) : nullptr;
    fz_cookie cookie = {};
    fz_try(ctx) kw_run_in_time(
        ctx, &cookie, kw_longest_page, [&] { read = contents ? fz_skip(ctx, contents, SIZE_MAX) : 0; });
    fz_always(ctx) fz_drop_stream(ctx, contents);
    fz_catch(ctx) fz_rethrow(ctx);
    if (length)
        *length = read;
    return kw_pdf_take_lost();
}
