// Printer drivers name the letters of a TrueType font by their numbers in it ("g5167") and leave out the
// table of names. MuPDF then shows whatever letters stand at the codes of the text. Can go once it reads such
// names.
//
// FreeType compares a name with all that a font has, and MuPDF asks for hundreds that the part of a font in a
// document lacks.
#include "engine/fitz/mupdf.h"
#include "engine/mupdf/redirect.h"

#include <bitset>
#include <cstdlib>
#include <ft2build.h>
#include FT_FREETYPE_H
#include <string_view>

KW_REDIRECT(FT_Get_Name_Index);

namespace {

struct Names {
    FT_Face face;
    std::bitset<4096> places; // by their sums
};
thread_local Names latest;

// Whether the font surely has no such name. Fonts with a table of names may have thousands: they are not
// asked.
bool lacks(FT_Face face, std::string_view name)
{
    char one[128];
    if (FT_IS_SFNT(face) || !FT_HAS_GLYPH_NAMES(face) || name.size() + 1 >= sizeof one)
        return false;
    const auto placeOf = [](std::string_view text) {
        return std::hash<std::string_view>()(text) % latest.places.size();
    };
    if (latest.face != face || face->generic.data != &latest) { // another one may lie where it lay
        latest = { face, {} };
        face->generic.data = &latest;
        for (FT_UInt glyph = 0; glyph < FT_UInt(face->num_glyphs); ++glyph)
            if (FT_Get_Glyph_Name(face, glyph, one, sizeof one) == 0)
                latest.places.set(placeOf(one));
    }
    return !latest.places[placeOf(name)];
}

} // namespace

FT_UInt __wrap_FT_Get_Name_Index(FT_Face face, const FT_String *name)
{
    if (lacks(face, name))
        return 0;
    const FT_UInt glyph = __real_FT_Get_Name_Index(face, name);
    if (glyph || !FT_IS_SFNT(face) || FT_HAS_GLYPH_NAMES(face) || name[0] != 'g' || name[1] < '0'
        || name[1] > '9')
        return glyph;
    char *end = nullptr;
    const unsigned long number = strtoul(name + 1, &end, 10);
    return *end || number >= static_cast<unsigned long>(face->num_glyphs) ? 0 : static_cast<FT_UInt>(number);
}
