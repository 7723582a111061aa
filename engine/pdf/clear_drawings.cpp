#include "engine/pdf/clear_drawings.h"

#include "engine/mupdf/stored_streams.h"
#include "engine/mupdf/time_limit.h"
#include "engine/pdf/sentences.h"

namespace {

struct Drawing {
    pdf_obj *stream; // or a list of them; borrowed
    pdf_obj *page;   // null: it is no page's own
};

struct Walk {
    std::vector<pdf_obj *> open;
    std::vector<bool> seen; // by object number
};

void addValues(fz_context *ctx, Walk *walk, pdf_obj *dict)
{
    for (int i = 0; i < pdf_dict_len(ctx, dict); ++i)
        walk->open.push_back(pdf_dict_get_val(ctx, dict, i));
}

void addResources(fz_context *ctx, Walk *walk, pdf_obj *resources)
{
    for (pdf_obj *kind : { PDF_NAME(XObject), PDF_NAME(Pattern), PDF_NAME(Font), PDF_NAME(ExtGState) })
        addValues(ctx, walk, pdf_dict_get(ctx, resources, kind));
}

// Until `look(drawing)` answers true for something that the page leads to.
template <class Look> bool findBelow(fz_context *ctx, Walk *walk, const Look &look)
{
    while (!walk->open.empty()) {
        pdf_obj *object = walk->open.back();
        walk->open.pop_back();
        const size_t number = size_t(pdf_to_num(ctx, object));
        if (!object || (number && (number >= walk->seen.size() || walk->seen[number])))
            continue;
        walk->seen[number] = true;
        pdf_obj *mask = pdf_dict_get(ctx, object, PDF_NAME(SMask));
        if (!pdf_is_stream(ctx, object)) { // a font, a graphics state or the looks of a field
            addValues(ctx, walk, pdf_dict_get(ctx, object, PDF_NAME(CharProcs)));
            for (pdf_obj *look_of : { PDF_NAME(N), PDF_NAME(R), PDF_NAME(D) }) {
                pdf_obj *looks = pdf_dict_get(ctx, object, look_of);
                if (pdf_is_stream(ctx, looks))
                    walk->open.push_back(looks);
                else
                    addValues(ctx, walk, looks);
            }
            walk->open.push_back(pdf_dict_get(ctx, mask, PDF_NAME(G)));
        } else if (!pdf_name_eq(ctx, pdf_dict_get(ctx, object, PDF_NAME(Subtype)), PDF_NAME(Image))
            && look({ object, nullptr })) {
            return true;
        }
        addResources(ctx, walk, pdf_dict_get(ctx, object, PDF_NAME(Resources)));
    }
    return false;
}

// Until `look(drawing)` answers true. It may raise.
template <class Look> bool findDrawing(fz_context *ctx, pdf_document *pdf, const Look &look)
{
    const auto walk = new Walk{ {}, std::vector<bool>(size_t(pdf_xref_len(ctx, pdf))) };
    bool found = false;
    fz_var(found);
    fz_try(ctx) for (int i = 0; i < pdf_count_pages(ctx, pdf) && !found; ++i)
    {
        pdf_obj *page = pdf_lookup_page_obj(ctx, pdf, i),
                *contents = pdf_dict_get(ctx, page, PDF_NAME(Contents)),
                *annots = pdf_dict_get(ctx, page, PDF_NAME(Annots));
        addResources(ctx, walk, pdf_dict_get_inheritable(ctx, page, PDF_NAME(Resources)));
        for (int k = 0; k < pdf_array_len(ctx, annots); ++k)
            walk->open.push_back(pdf_dict_get(ctx, pdf_array_get(ctx, annots, k), PDF_NAME(AP)));
        found = (contents && look({ contents, page })) || findBelow(ctx, walk, look);
    }
    fz_always(ctx) delete walk;
    fz_catch(ctx) fz_rethrow(ctx);
    return found;
}

struct Stored {
    std::vector<kw_pdf_stored_text> texts;
    std::vector<Drawing> drawings;
    std::vector<size_t> unusual;
};

bool addStored(fz_context *ctx, pdf_document *pdf, const Drawing &drawing, Stored *all)
{
    const bool isList = pdf_is_array(ctx, drawing.stream);
    const int count = isList ? pdf_array_len(ctx, drawing.stream) : 1;
    bool stored = true;
    all->texts.emplace_back();
    for (int i = 0; i < count && stored; ++i)
        stored = kw_pdf_add_stored(
            ctx, pdf, isList ? pdf_array_get(ctx, drawing.stream, i) : drawing.stream, &all->texts.back());
    if (stored)
        all->drawings.push_back(drawing);
    else
        all->texts.pop_back();
    return stored;
}

// Whether `find(drawing)` answers true for one. What `isUsual` holds for need not be asked.
template <class Find>
bool findStrange(fz_context *ctx, pdf_document *pdf, bool (*isUsual)(std::string_view), const Find &find)
{
    const auto stored = new Stored;
    bool found = false;
    fz_var(found);
    fz_try(ctx)
    {
        found = findDrawing(ctx, pdf,
            [&](const Drawing &drawing) { return !addStored(ctx, pdf, drawing, stored) && find(drawing); });
        if (!found)
            stored->unusual = kw_pdf_find_unusual(
                pdf->file, stored->texts, [=](size_t, std::string_view text) { return isUsual(text); });
        for (size_t i = 0; i < stored->unusual.size() && !found; ++i)
            found = find(stored->drawings[stored->unusual[i]]);
    }
    fz_always(ctx) delete stored;
    fz_catch(ctx) fz_rethrow(ctx);
    return found;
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

std::string readObject(
    fz_context *ctx, pdf_document *pdf, std::string_view drawing, size_t begin, size_t *end)
{
    fz_stream *stream = nullptr;
    pdf_obj *object = nullptr;
    char *text = nullptr;
    size_t length = 0;
    const bool isList = drawing[begin] == '[';
    const size_t inside = begin + (isList ? 1 : 2);
    fz_var(stream);
    fz_var(object);
    fz_var(text);
    fz_try(ctx)
    {
        stream = fz_open_memory(
            ctx, reinterpret_cast<const unsigned char *>(drawing.data()) + inside, drawing.size() - inside);
        object = (isList ? pdf_parse_array : pdf_parse_dict)(ctx, pdf, stream, &pdf->lexbuf.base);
        text = pdf_sprint_obj(ctx, nullptr, 0, &length, object, 1, 0);
    }
    fz_always(ctx)
    {
        *end = inside + (stream ? size_t(fz_tell(ctx, stream)) : 0);
        pdf_drop_obj(ctx, object);
        fz_drop_stream(ctx, stream);
    }
    fz_catch(ctx) fz_warn(ctx, "an operand cannot be read: %s", fz_caught_message(ctx));
    const std::string result(text ? text : "", length);
    fz_free(ctx, text);
    return result;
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
    const auto read = [&] {
        const kw_pdf_drawing_reader reader = {
            [&](std::string_view text, size_t at) { return endOfImage(ctx, pdf, resources, text, at); },
            [&](std::string_view text, size_t at, size_t *end) { return readObject(ctx, pdf, text, at, end); }
        };
        return kw_pdf_read_sentences(std::string(textOf(bytes)), reader);
    };
    const auto sentences = new kw_pdf_sentences;
    fz_cookie cookie = {};
    fz_try(ctx) kw_run_in_time(ctx, &cookie, kw_longest_page, [&] { *sentences = read(); });
    fz_catch(ctx)
    {
        delete sentences;
        fz_rethrow(ctx);
    }
    return sentences;
}

// Null when nobody can read it, or it has no such words as are asked for.
kw_pdf_sentences *readDrawing(fz_context *ctx, pdf_document *pdf, const Drawing &drawing, bool ending_only)
{
    fz_buffer *bytes = load(ctx, pdf, drawing);
    kw_pdf_sentences *sentences = nullptr;
    fz_var(sentences);
    fz_try(ctx)
    {
        if (bytes && !(ending_only && kw_pdf_ends_as_usual(textOf(bytes))))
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
    return findStrange(
        ctx, pdf, kw_pdf_ends_as_usual, [&](const Drawing &drawing) { return endsEarly(ctx, pdf, drawing); });
}

bool kw_pdf_has_clear_drawings(fz_context *ctx, pdf_document *pdf)
{
    return !findStrange(ctx, pdf, kw_pdf_has_proper_sentences,
        [&](const Drawing &drawing) { return !isClear(ctx, pdf, drawing, false); });
}

void kw_pdf_clear_drawings(fz_context *ctx, pdf_document *pdf)
{
    findDrawing(ctx, pdf, [&](const Drawing &drawing) {
        isClear(ctx, pdf, drawing, true);
        return false;
    });
}
