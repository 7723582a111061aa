// Packages that look the same on machines without the fonts they name.
#ifndef ENGINE_OFD_WRITE_FONTS_SUBSET_H
#define ENGINE_OFD_WRITE_FONTS_SUBSET_H

#include "engine/ofd/package.h"

// What was put into the package, to take it back when it cannot be saved.
struct ofd_embedded_font {
    std::string resource_file, id, path;
    int state; // of the resource file before
};
typedef std::vector<ofd_embedded_font> ofd_embedded_fonts;

// Adds the shown glyphs of every installed font as the file of its Font resource. Fonts already loaded stay
// as they are. A signed package is left alone, since its signatures cover the resources. Raises, with what
// was added until then in the list.
void ofd_embed_fonts(fz_context *ctx, ofd_document *doc, ofd_embedded_fonts *added);
void ofd_remove_embedded_fonts(fz_context *ctx, ofd_document *doc, const ofd_embedded_fonts &added);

// Leaves the fonts of the package only the letters that are left in it: the others would tell of pages and
// words that are gone, in the order in which these could be read. Whoever goes on with the document still has
// the fonts that it was opened with. A signed package is left alone. Never raises.
void ofd_cut_fonts(fz_context *ctx, ofd_document *doc);

#endif
