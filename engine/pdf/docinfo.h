// What a PDF document says of itself, and the fonts of its pages.
#ifndef ENGINE_PDF_DOCINFO_H
#define ENGINE_PDF_DOCINFO_H

#include "engine/fitz/mupdf.h"

#include <string>
#include <vector>

// "Title", "Author", "Subject", "Keywords", "Creator", "CreationDate" or "ModDate", dates in local time.
// False when the document says nothing. Never raises.
bool pdf_get_doc_info(fz_context *ctx, pdf_document *pdf, const char *name, std::string *value);

struct pdf_page_font {
    std::string name; // without the mark of a subset
    bool embedded;
    fz_font *font; // owned; null when it cannot be read
};
// Each font once, in the order of the pages. Raises; what was found stays in the list.
void pdf_list_fonts(fz_context *ctx, pdf_document *pdf, std::vector<pdf_page_font> *fonts);

#endif
