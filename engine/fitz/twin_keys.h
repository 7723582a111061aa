// Dictionaries that have an entry twice: some programs take the first one, some the last.
#ifndef ENGINE_FITZ_TWIN_KEYS_H
#define ENGINE_FITZ_TWIN_KEYS_H

#include "engine/fitz/mupdf.h"

#include <string_view>
#include <vector>

// Whether one that begins here has different values for a key, or nothing for one that pages inherit: in the
// first object alone, or in all to the end. Of a long name MuPDF reads the beginning only: lists of styles
// have such, so they don't count unless they are asked for. It may raise.
bool kw_pdf_has_twin_keys(fz_context *ctx, fz_stream *stream, bool in_first, bool long_too = false);

// The same at a glance, which costs a fraction: it leaves to the above whatever is not as usual.
enum kw_pdf_glance {
    KW_GLANCE_UNCLEAR,
    KW_GLANCE_NO_TWINS, // and no name of an object with another generation than 0
    KW_GLANCE_PLAIN,    // nor anything else: a dictionary or list, and the word that ends an object
};
kw_pdf_glance kw_pdf_glance_at(fz_context *ctx, fz_stream *stream, bool in_first);
// The same for all objects of a text. `begins` gets the places where one could begin, in their order.
kw_pdf_glance kw_pdf_glance_over(std::string_view text, std::vector<size_t> *begins);

#endif
