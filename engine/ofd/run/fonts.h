// Font resources of a package: from a Font element to the fonts that its text is drawn with.
#ifndef ENGINE_OFD_RUN_FONTS_H
#define ENGINE_OFD_RUN_FONTS_H

#include "engine/fitz/font_list.h"
#include "engine/ofd/package.h"

#include <map>
#include <unordered_set>

// A font with the style that a text object asks for.
struct ofd_font_variant {
    const kw_font_face *face; // null for the embedded font
    bool bold, italic;
    fz_font *font; // owned
};

enum ofd_charmap { CHARMAP_NONE, CHARMAP_UNICODE, CHARMAP_SYMBOL, CHARMAP_GBK, CHARMAP_BIG5, CHARMAP_ROMAN };

// What a style that text objects asked for came to.
struct ofd_font_choice {
    int weight;
    bool italic;
    fz_font *font;
};

// The table hands it out under this name.
struct kwpw_font {
    int id = 0;
    std::string name, family;
    bool bold = false, italic = false, serif = false;
    bool embedded = false;        // drawn with the package's own font file
    bool torn = false;            // its file is there, but damaged
    bool missing = false;         // another installed font stands in for it
    bool symbols = false;         // one whose codes mean something else than in other fonts
    bool foreign_glyphs = false;  // the document names glyphs of the missing font by number
    bool half_width = false;      // so does one whose Latin letters are wider than half a Chinese character
    bool half_letters = false;    // those of the missing one are known to be half as wide
    fz_buffer *bytes = nullptr;   // of the font file, when embedded
    int charmap = CHARMAP_NONE;   // of the embedded font
    std::vector<int> identifiers; // of the glyphs of a bare CID-keyed font
    std::unordered_set<int> known_identifiers;
    fz_font *base = nullptr; // its font without further style; belongs to variants or to the document
    std::vector<ofd_font_variant> variants; // of the embedded font
    std::vector<ofd_font_choice> choices;
    std::unordered_map<int, fz_font *> others; // fonts of characters that it lacks
    std::unordered_map<int, float> rooms; // that the texts leave for letters of a stand-in, by their size
};

using ofd_font_res = kwpw_font;

// The system fonts that a document's text uses, and the font of text whose Font does not exist.
struct ofd_font_list {
    std::vector<ofd_font_variant> system;
    ofd_font_res *fallback = nullptr;
};

// The resource with that ID; without one, a record for the default font. Never null. It belongs to the
// document.
ofd_font_res *ofd_load_font_res(fz_context *ctx, ofd_document *doc, ofd_page *page, const char *id);
void ofd_drop_font_list(fz_context *ctx, ofd_document *doc); // after the resources

// The font of a resource in that style. weight 0: as the resource says. It stays the document's.
fz_font *ofd_styled_font(fz_context *ctx, ofd_document *doc, ofd_font_res *res, int weight, bool italic);
// The glyph of a character and the font that has it; 0 for a character that shows nothing anywhere.
int ofd_encode_character(fz_context *ctx, ofd_document *doc, ofd_font_res *res, int weight, bool italic,
    int unicode, fz_font **font);
// All characters that the embedded font has, whatever its tables count them by, with their glyphs.
std::map<unsigned, int> ofd_font_characters(const ofd_font_res *res);
// The glyph that a number written in the document means; 0 when the font has no such glyph.
int ofd_listed_glyph(ofd_font_res *res, const fz_font *font, int number);

// The declared fonts: those of the DocumentRes files, then those of the PublicRes files.
int ofd_count_fonts(fz_context *ctx, ofd_document *doc);
ofd_font_res *ofd_first_font(fz_context *ctx, ofd_document *doc);
ofd_font_res *ofd_next_font(fz_context *ctx, ofd_document *doc, ofd_font_res *res);

#endif
