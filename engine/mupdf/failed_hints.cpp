// MuPDF asks for the outline of a letter with the hints of its font. Many programs that cut fonts down for a
// document leave the hints broken: then there would be no outline at all. The letter is loaded again without
// them, as MuPDF does itself for the letters that it draws small. Can go once MuPDF takes outlines so, too.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

#include <ft2build.h>
#include FT_FREETYPE_H

KW_REDIRECT(FT_Load_Glyph);

FT_Error __wrap_FT_Load_Glyph(FT_Face face, FT_UInt glyph, FT_Int32 flags)
{
    const FT_Error error = __real_FT_Load_Glyph(face, glyph, flags);
    return error && !(flags & FT_LOAD_NO_HINTING)
        ? __real_FT_Load_Glyph(face, glyph, flags | FT_LOAD_NO_HINTING)
        : error;
}
