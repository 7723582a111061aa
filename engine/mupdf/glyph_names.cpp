// Printer drivers name the letters of a TrueType font by their numbers in it ("g5167") and leave out the
// table of names. MuPDF then shows whatever letters stand at the codes of the text. Can go once it reads such
// names.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

#include <cstdlib>
#include <ft2build.h>
#include FT_FREETYPE_H

KW_REDIRECT(FT_Get_Name_Index);

FT_UInt __wrap_FT_Get_Name_Index(FT_Face face, const FT_String *name)
{
    const FT_UInt glyph = __real_FT_Get_Name_Index(face, name);
    if (glyph || !FT_IS_SFNT(face) || FT_HAS_GLYPH_NAMES(face) || name[0] != 'g' || name[1] < '0'
        || name[1] > '9')
        return glyph;
    char *end = nullptr;
    const unsigned long number = strtoul(name + 1, &end, 10);
    return *end || number >= static_cast<unsigned long>(face->num_glyphs) ? 0 : static_cast<FT_UInt>(number);
}
