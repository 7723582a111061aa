// The characters of an OFD page.
#ifndef ENGINE_OFD_READ_PAGE_TEXT_H
#define ENGINE_OFD_READ_PAGE_TEXT_H

#include "engine/ofd/package.h"
#include "engine/records/text.h"

struct ofd_glyph;
struct ofd_text_style;

// The room that a character takes in its line, as the reader sees it, in the object's millimetres: from 5/6
// of the size above the baseline to 1/6 below, turned with the character.
fz_rect ofd_char_box(const ofd_text_style &style, const ofd_glyph &glyph);

// A new record. Raises when the page cannot be read; a text object that cannot be read is left out. Who edits
// text needs what masks cover, too; nobody else gets it.
kwpw_text *ofd_page_read_text(fz_context *ctx, ofd_page *page, bool with_covered = false);
// The same of the page with that number; null when it cannot be read.
kwpw_text *ofd_read_text_of_page(fz_context *ctx, ofd_document *doc, int number);

#endif
