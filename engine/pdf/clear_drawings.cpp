#include "engine/pdf/clear_drawings.h"

#include "engine/fitz/below.h"
#include "engine/mupdf/time_limit.h"
#include "engine/pdf/sentences.h"

namespace {

struct Drawing {
    pdf_obj *stream; // or a list of them; borrowed
    pdf_obj *page;   // null: it is no page's own
};

bool isDrawing(fz_context *ctx, pdf_obj *object)
{
    return pdf_is_stream(ctx, object) && pdf_dict_get(ctx, object, PDF_NAME(BBox));
}

// Until `look(drawing)` answers true. It may raise.
template <class Look> bool findDrawing(fz_context *ctx, pdf_document *pdf, const Look &look)
{
    for (int i = 0; i < pdf_count_pages(ctx, pdf); ++i) {
        pdf_obj *page = pdf_lookup_page_obj(ctx, pdf, i),
                *contents = pdf_dict_get(ctx, page, PDF_NAME(Contents));
        if (contents && look({ contents, page }))
            return true;
    }
    return kw_pdf_is_below(
        ctx, pdf_dict_getp(ctx, pdf_trailer(ctx, pdf), "Root/Pages"), [&](pdf_obj *object) {
            pdf_obj *glyphs = pdf_dict_get(ctx, object, PDF_NAME(CharProcs));
            for (int i = 0; i < pdf_dict_len(ctx, glyphs); ++i)
                if (pdf_is_stream(ctx, pdf_dict_get_val(ctx, glyphs, i))
                    && look({ pdf_dict_get_val(ctx, glyphs, i), nullptr }))
                    return true;
            return isDrawing(ctx, object) && look({ object, nullptr });
        });
}

// Null when it cannot be read: then nobody sees it.
fz_buffer *load(fz_context *ctx, pdf_document *pdf, const Drawing &drawing)
{
    fz_stream *stream = nullptr;
    fz_buffer *bytes = nullptr;
    fz_var(stream);
    fz_var(bytes);
    fz_try(ctx)
    {
        stream = drawing.page ? pdf_open_contents_stream(ctx, pdf, drawing.stream)
                              : pdf_open_stream(ctx, drawing.stream);
        bytes = fz_read_all(ctx, stream, 1 << 14);
    }
    fz_always(ctx) fz_drop_stream(ctx, stream);
    fz_catch(ctx)
    {
        fz_rethrow_if(ctx, FZ_ERROR_MEMORY);
        fz_warn(ctx, "a drawing cannot be read: %s", fz_caught_message(ctx));
        bytes = nullptr;
    }
    return bytes;
}

// Only MuPDF knows how many bytes an image takes for it. Answers 0 when it cannot read the image.
size_t endOfImage(
    fz_context *ctx, pdf_document *pdf, pdf_obj *resources, std::string_view drawing, size_t entries)
{
    fz_stream *stream = nullptr;
    pdf_obj *dict = nullptr;
    size_t end = 0;
    fz_var(stream);
    fz_var(dict);
    fz_var(end);
    fz_try(ctx)
    {
        stream = fz_open_memory(
            ctx, reinterpret_cast<const unsigned char *>(drawing.data()) + entries, drawing.size() - entries);
        dict = pdf_parse_dict(ctx, pdf, stream, &pdf->lexbuf.base);
        if (fz_read_byte(ctx, stream) == '\r' && fz_peek_byte(ctx, stream) == '\n')
            fz_read_byte(ctx, stream);
        fz_drop_image(ctx, pdf_load_inline_image(ctx, pdf, resources, dict, stream));
        end = entries + size_t(fz_tell(ctx, stream));
    }
    fz_always(ctx)
    {
        pdf_drop_obj(ctx, dict);
        fz_drop_stream(ctx, stream);
    }
    fz_catch(ctx) fz_warn(ctx, "an image cannot be read: %s", fz_caught_message(ctx));
    return end;
}

std::string_view textOf(const fz_buffer *bytes)
{
    return { reinterpret_cast<const char *>(bytes->data), bytes->len };
}

kw_pdf_sentences *newSentences(
    fz_context *ctx, pdf_document *pdf, const Drawing &drawing, const fz_buffer *bytes)
{
    pdf_obj *resources = drawing.page ? pdf_dict_get_inheritable(ctx, drawing.page, PDF_NAME(Resources))
                                      : pdf_dict_get(ctx, drawing.stream, PDF_NAME(Resources));
    const auto findEnd = [&](std::string_view text, size_t entries) {
        return endOfImage(ctx, pdf, resources, text, entries);
    };
    const auto sentences = new kw_pdf_sentences;
    fz_cookie cookie = {};
    fz_try(ctx) kw_run_in_time(ctx, &cookie, kw_longest_page,
        [&] { *sentences = kw_pdf_read_sentences(std::string(textOf(bytes)), findEnd); });
    fz_catch(ctx)
    {
        delete sentences;
        fz_rethrow(ctx);
    }
    return sentences;
}

// Null when nobody can read it, or when it has no such words as are asked for.
kw_pdf_sentences *readDrawing(fz_context *ctx, pdf_document *pdf, const Drawing &drawing, bool ending_only)
{
    fz_buffer *bytes = load(ctx, pdf, drawing);
    kw_pdf_sentences *sentences = nullptr;
    fz_var(sentences);
    fz_try(ctx)
    {
        if (bytes && (!ending_only || kw_pdf_may_end_early(textOf(bytes))))
            sentences = newSentences(ctx, pdf, drawing, bytes);
    }
    fz_always(ctx) fz_drop_buffer(ctx, bytes);
    fz_catch(ctx) fz_rethrow(ctx);
    return sentences;
}

void put(fz_context *ctx, pdf_document *pdf, const Drawing &drawing, const std::string &text)
{
    fz_buffer *bytes = fz_new_buffer_from_copied_data(
        ctx, reinterpret_cast<const unsigned char *>(text.data()), text.size());
    fz_try(ctx)
    {
        if (drawing.page) // other pages may have parts of it
            pdf_dict_put_drop(
                ctx, drawing.page, PDF_NAME(Contents), pdf_add_stream(ctx, pdf, bytes, nullptr, 0));
        else
            pdf_update_stream(ctx, pdf, drawing.stream, bytes, 0);
    }
    fz_always(ctx) fz_drop_buffer(ctx, bytes);
    fz_catch(ctx) fz_rethrow(ctx);
}

bool isClear(fz_context *ctx, pdf_document *pdf, const Drawing &drawing, bool mend)
{
    kw_pdf_sentences *sentences = readDrawing(ctx, pdf, drawing, false);
    const bool clear = !sentences || (sentences->mended.empty() && !sentences->unclear);
    fz_try(ctx)
    {
        if (!clear && mend && !sentences->unclear)
            put(ctx, pdf, drawing, sentences->mended);
    }
    fz_always(ctx) delete sentences;
    fz_catch(ctx) fz_rethrow(ctx);
    return clear;
}

bool endsEarly(fz_context *ctx, pdf_document *pdf, const Drawing &drawing)
{
    const kw_pdf_sentences *sentences = readDrawing(ctx, pdf, drawing, true);
    const bool ends = sentences && sentences->ends_early;
    delete sentences;
    return ends;
}

} // namespace

bool kw_pdf_ends_drawings_early(fz_context *ctx, pdf_document *pdf)
{
    return findDrawing(ctx, pdf, [&](const Drawing &drawing) { return endsEarly(ctx, pdf, drawing); });
}

bool kw_pdf_has_clear_drawings(fz_context *ctx, pdf_document *pdf, bool mend)
{
    bool clear = true;
    findDrawing(ctx, pdf, [&](const Drawing &drawing) {
        clear = isClear(ctx, pdf, drawing, mend) && clear;
        return !clear && !mend;
    });
    return clear;
}
