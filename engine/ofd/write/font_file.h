// Makes font files out of the glyphs that a document shows, whatever kind of font they come from: bare
// tables, collections, old formats, and faces that are made bold, slanted or narrow while they are drawn.
#ifndef ENGINE_OFD_WRITE_FONT_FILE_H
#define ENGINE_OFD_WRITE_FONT_FILE_H

#include "engine/fitz/mupdf.h"

#include <unordered_map>
#include <vector>

// A letter that is a drawing of the document, whose font ends with that; or one of the source, made narrower
// or wider.
struct ofd_drawn_letter {
    fz_path *shape; // null: of the source
    float width;    // both for a size of 1
    int glyph;      // in the source
    float stretch;
};

struct ofd_font_plan {
    std::vector<int> glyphs;                           // numbers in the source; the file has them from 1 on
    std::unordered_map<int, int> characters;           // character, glyph in the file
    std::unordered_map<int, ofd_drawn_letter> letters; // by such numbers; the others are the source's
};

// An OpenType font with these glyphs. Raises.
fz_buffer *ofd_new_font_file(fz_context *ctx, fz_font *font, const char *name, const ofd_font_plan &plan);

#endif
