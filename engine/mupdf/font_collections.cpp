// MuPDF's writer refuses fonts from a collection (.ttc), as most Chinese ones are, and would leave out the
// text. It may write them here: subsetFont() in engine/pdf/make_pdf.cpp puts the one face that is meant in
// the collection's place. Can go once MuPDF writes such a face by itself.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

#include <cstring>
#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_SYSTEM_H

KW_REDIRECT(pdf_font_writing_supported);

int __wrap_pdf_font_writing_supported(fz_font *font)
{
    const FT_Face face = static_cast<FT_Face>(fz_font_ft_face(nullptr, font));
    const bool inMemory = face && face->stream && face->stream->base && face->stream->size > 4;
    return (inMemory && !memcmp(face->stream->base, "ttcf", 4)) || __real_pdf_font_writing_supported(font);
}
