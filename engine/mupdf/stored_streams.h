// Looks at many streams of a PDF file at once, with several threads and several times as fast as MuPDF.
#ifndef ENGINE_MUPDF_STORED_STREAMS_H
#define ENGINE_MUPDF_STORED_STREAMS_H

#include "engine/fitz/mupdf.h"
#include "engine/fitz/pdf_walk.h"

#include <functional>
#include <string_view>
#include <vector>

struct kw_pdf_stored_stream { // as it lies in the file
    int64_t begin;
    size_t length;
    bool packed; // by zlib
};

using kw_pdf_stored_text = std::vector<kw_pdf_stored_stream>; // one behind the other

// Adds the stream. False when it does not lie there, or only MuPDF can make it out. It may raise.
// `only_unpacks`: for who does not read it, so that it may be a picture, packed in another way besides.
bool kw_pdf_add_stored(
    fz_context *ctx, pdf_document *pdf, pdf_obj *stream, kw_pdf_stored_text *text, bool only_unpacks = false);

// Whether the stream unpacks to that many bytes. What the search for damage has read is not read again.
bool kw_pdf_has_bytes(fz_context *ctx, pdf_document *pdf, pdf_obj *stream, size_t length);

// Those that `isUsual(index, text)`, which several threads ask at once, does not hold for; also what cannot
// be read in this way.
std::vector<size_t> kw_pdf_find_unusual(const fz_stream *file, const std::vector<kw_pdf_stored_text> &texts,
    const std::function<bool(size_t, std::string_view)> &isUsual);

#endif
