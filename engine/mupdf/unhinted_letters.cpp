// Letters that MuPDF draws larger than 256 pixels follow the instructions of their font, all others don't.
// Such a program may move any point of a letter, and make another one of it; those of fonts that were cut
// down for a document are often broken, and then there is no letter. So nobody follows them. Can go once
// MuPDF asks for outlines without them, too.
//
// FreeType adds points to an outline that it got no memory for (2.12.1, fonts of kind CFF). So it gets some.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"
#include "engine/mupdf/time_limit.h"

#include <ft2build.h>
#include FT_FREETYPE_H

KW_REDIRECT(FT_Load_Glyph);

FT_Error __wrap_FT_Load_Glyph(FT_Face face, FT_UInt glyph, FT_Int32 flags)
{
    kw_grant_memory(1);
    const FT_Error error = __real_FT_Load_Glyph(face, glyph, flags | FT_LOAD_NO_HINTING);
    kw_grant_memory(-1);
    return error;
}
