// Text objects: from TextCode, offsets and glyph lists to placed glyphs, and their drawing.
#ifndef ENGINE_OFD_RUN_TEXT_H
#define ENGINE_OFD_RUN_TEXT_H

#include "engine/ofd/run/fonts.h"

struct ofd_run_context;

// Draws a TextObject in the current state.
void ofd_run_text(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element);
// Writes its characters alone, for programs that search.
void ofd_run_unseen_text(
    fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_run_context *run, ofd_xml *element);
// The glyphs of a text element, seen or not, in its own millimetres; without any when it has no text.
fz_text *ofd_new_text(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element);
// The outlines of a text element, such as the Text of a clip area, in its own millimetres: a new path.
fz_path *ofd_text_outline(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element);
// Adds the outlines of all glyphs to a path.
void ofd_add_text_outline(fz_context *ctx, fz_path *path, const fz_text *text);

// What a text element says of its characters as a whole.
struct ofd_text_style {
    ofd_font_res *font;
    float size, hscale; // size in millimetres
    int weight;         // 0: the font's own
    bool italic;
    int read_direction, char_direction; // 0, 90, 180, 270
};

const int ofd_empty_box = 0x25a1; // for a letter that no font has

// One glyph or character. As in MuPDF, a glyph of -1 is a character that an earlier glyph already shows, and
// a character of -1 a further glyph of the one before.
struct ofd_glyph {
    fz_font *font; // null: shows nothing
    int glyph, unicode;
    int code;      // index of its TextCode
    float x, y;    // of its origin in the object's millimetres
    float dx, dy;  // to the next one, as the document says; 0 0 for the last
    bool spread;   // the document gives no offsets: each one follows the end of the one before
    float indent;  // drawn that far behind its origin
    float stretch; // of its width, so that a stand-in fits the room of the missing font
    float advance; // own width in millimetres; 0 when unknown
    bool boxed;    // no font has the letter
};

struct ofd_text_layout {
    ofd_text_style style;
    std::vector<ofd_glyph> glyphs;
    std::vector<ofd_glyph> written; // where their font has put them in another order: as they are read
};

// Degrees by which a text element turns its letters beside its CTM.
int ofd_char_direction(ofd_xml *element);
// Null for an element without Size or text. The caller deletes it with ofd_drop_text_layout.
ofd_text_layout *ofd_layout_text(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element);
void ofd_drop_text_layout(ofd_text_layout *layout);
// From the first letter that is seen to the last, in the object's millimetres; 0 when that cannot be told.
float ofd_text_width(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element);

// One that shows nothing, such as that of a scanned page: it is searched, not looked at.
bool ofd_is_unseen_text(fz_context *ctx, ofd_document *doc, ofd_page *page, ofd_xml *element);

// The offsets of a DeltaX or DeltaY text: plain numbers and "g N V" for N times V. At most limit of them.
void ofd_parse_text_deltas(const char *text, size_t limit, std::vector<float> &out);

#endif
