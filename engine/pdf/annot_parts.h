// What reading and writing the annotations of a PDF page share.
#ifndef ENGINE_PDF_ANNOT_PARTS_H
#define ENGINE_PDF_ANNOT_PARTS_H

#include "engine/ofd/read/annots.h"

using kw_pdf_kind_of_annot = enum pdf_annot_type; // the function of that name hides it

const float mm_of_point = 25.4f / 72;
// The key of an annotation as the sheet has it, for the next time it is edited.
const char own_annot_key[] = "KWAnnot";
// An attribute on the sheet: another program drew it.
const char foreign_annot_mark[] = "Foreign";
// Another one: its picture in the document has room for lines that reach over the edge.
const char room_for_lines_mark[] = "RoomForLines";

// How a kind is written, and read where there are no own words of it.
struct kw_pdf_annot_kind {
    int kind;
    kw_pdf_kind_of_annot type;
};
extern const kw_pdf_annot_kind kw_pdf_annot_kinds[30];

fz_matrix kw_pdf_to_document(fz_context *ctx, pdf_page *page); // from points of the page as it is shown
fz_rect kw_pdf_annot_area(const ofd_annot *annot);             // points of the page as it is shown
// The same with the lines that reach over its edge, as the page shows them.
fz_rect kw_pdf_annot_area_with_lines(fz_context *ctx, const ofd_annot *annot);
fz_rect kw_pdf_annot_place(fz_context *ctx, const ofd_annot *annot); // of its picture in the document

// The place of an annotation among those that the page has in the file, or -1.
int kw_pdf_place_of_annot(fz_context *ctx, pdf_page *page, pdf_annot *twin);

// What other readers list: the text that stands in it, else the remark. The caller drops it.
fz_buffer *kw_pdf_new_annot_contents(fz_context *ctx, const ofd_annot *annot);

// Takes down all that is drawn, but for the place. True when that is new and can be drawn.
bool kw_pdf_take_looks(fz_context *ctx, ofd_annot *annot);

// The same for where a link leads. A page that it leads to may have another number since.
bool kw_pdf_take_target(fz_context *ctx, ofd_annot *annot);

// The annotation as the sheet had it; null when it was not made here. The caller drops it.
ofd_xml *kw_pdf_own_words(fz_context *ctx, pdf_obj *dict);

// Whether it is seen, printed and may be changed, as the document says.
void kw_pdf_take_annot_flags(fz_context *ctx, ofd_annot *annot);

// Puts what the document has on the page onto the sheet.
void kw_pdf_read_annots(fz_context *ctx, ofd_page *sheet, pdf_page *page);

#endif
