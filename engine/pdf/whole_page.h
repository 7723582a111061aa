// A page that cannot be read must not pass for a blank one: all of these raise OFD_ERROR_PAGE, which names it
// for the user.
#ifndef ENGINE_PDF_WHOLE_PAGE_H
#define ENGINE_PDF_WHOLE_PAGE_H

#include "engine/fitz/mupdf.h"

int kw_page_number(const fz_page *page); // from 1

// After its recording into this list, and after drawing that. A page is unreadable when a part of its content
// is gone (kw_content_lost), and when it came out blank because what it paints is missing or damaged.
void kw_check_readable(fz_context *ctx, fz_page *page, const fz_cookie *cookie, fz_display_list *list);
// Before a page (from 0) is copied as it is: its content alone.
void kw_check_content(fz_context *ctx, pdf_document *pdf, int page);
// Before it is printed or sealed as it is.
void kw_check_printed(fz_context *ctx, pdf_page *page);
// All that the page shows, `fields`, `annots`: also those that no mask covers. It has as much time as in a
// window.
fz_display_list *kw_record_whole_page(fz_context *ctx, fz_page *page, bool fields = true, bool annots = true);

// Decodes the pictures of such a list, each once, in little memory: drawing would tell who has wrong sums.
void kw_read_pictures(fz_context *ctx, fz_display_list *list);

#endif
