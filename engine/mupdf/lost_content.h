// Content of a PDF page that is gone. MuPDF takes what it cannot decode for the end of the page and tells
// nobody, so a damaged page looks like a blank one.
//
// Gone is what no decoder could make anything of, what a decoder gave up in its middle, and what is not
// there. Not so what others read just as well: a stream without its checksum or its last bytes, with a wrong
// length, or that ends within an operator. Can go once MuPDF counts such errors in the cookie.
#ifndef ENGINE_MUPDF_LOST_CONTENT_H
#define ENGINE_MUPDF_LOST_CONTENT_H

#include "engine/fitz/errors.h"
#include "engine/mupdf/odd_operators.h"

// Reads the page's content without making anything of it. `length` gets the bytes that there are.
bool kw_pdf_is_content_lost(fz_context *ctx, pdf_document *pdf, pdf_obj *page, size_t *length = nullptr);

// Whether content was lost on this thread since it was last asked.
bool kw_pdf_take_lost();

// For words.cpp: where the next word of the content stands; null for streams that are no content.
struct kw_content_words {
    bool in_text, ended;      // ended: the latest word was an operator
    int lists, dicts, nested; // lines of text, dictionaries, and lists of any kind, that are open
    kw_operands numbers;
};
int kw_pdf_read_content(fz_context *ctx, fz_stream *stream, size_t most);
inline kw_content_words *kw_pdf_content_words(const fz_stream *stream)
{
    return stream->next == kw_pdf_read_content ? static_cast<kw_content_words *>(stream->state) : nullptr;
}

// For time_limit.cpp, which every content passes: runs the steps that process `content`, and notes in the
// cookie what they could not read.
template <class Steps>
void kw_pdf_note_lost(fz_context *ctx, pdf_obj *content, fz_cookie *cookie, const Steps &steps)
{
    // Forms and patterns belong to the page that calls them, or to an annotation, which is no page's content.
    const bool isPage = !pdf_dict_get(ctx, content, PDF_NAME(BBox));
    if (isPage)
        kw_pdf_take_lost();
    steps();
    if (isPage && kw_pdf_take_lost())
        cookie->errors |= kw_content_lost;
}

#endif
