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

// Where words or pages are gone, what is written from here on has fonts with the letters that are left, by
// new numbers, and lists that name these: the old fonts tell what is gone, in the order in which it could be
// read. The open document stays as it is, so that all can be taken back: it must not go on with what was
// written then.
void ofd_begin_cut(fz_context *ctx, ofd_document *doc);
void ofd_end_cut(fz_context *ctx, ofd_document *doc);
// The same for the open document itself, before all its parts are signed. Nothing can be taken back any more.
void ofd_cut_for_good(fz_context *ctx, ofd_document *doc);

#endif
