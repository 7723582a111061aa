// Where a new signature shows its seal.
#ifndef ENGINE_OFD_SIGN_PLACE_H
#define ENGINE_OFD_SIGN_PLACE_H

#include "engine/ofd/sign/signatures.h"
#include "engine/records/find.h"

#include <functional>

// A seal cut over the edges of several pages.
struct ofd_cross_page {
    int side = 0;  // 0 all pages, 1 odd, 2 even
    int style = 2; // 0 over each gap between two pages; 1 a wide first part; 2 equal parts; 3 and 4 the same,
                   // but a new seal every few pages; 5 as page_ratios says
    float first_ratio = 0.5f;
    int split_count = 0;
    std::string page_ratios; // "1-0.4,3-0.6"
};

// A stamp is where its picture lies on the page as it is shown: x and y are fractions of the page when both
// lie between 0 and 1, else millimetres.
struct ofd_stamp_request {
    float x = 0, y = 0, width = 0, height = 0;
};

using ofd_stamp_list = std::vector<ofd_page_signature>; // without owner

// The pages of a document, in millimetres; nothing here raises.
struct ofd_sheets {
    int count = 0;
    // As the page is shown, from its top left corner; `own`: by the sheet's edges, whichever way it is turned
    // for reading. Empty where no seal can stand.
    std::function<fz_rect(int page, bool own)> box;
    std::function<ofd_page_signature(int page, ofd_box place, bool own)> stamp;
    std::function<kwpw_text *(int page)> text; // null when it cannot be read
};
ofd_sheets ofd_package_sheets(fz_context *ctx, ofd_document *doc);

// The top left corner at that place of each page, moved so that the seal lies on the page.
ofd_stamp_list ofd_place_on_pages(
    const ofd_sheets &sheets, const ofd_stamp_request &request, const std::vector<int> &pages);
// request.y is the seal's centre. False when page_ratios cannot be read.
bool ofd_place_cross_page(const ofd_sheets &sheets, const ofd_stamp_request &request,
    const ofd_cross_page &cross, ofd_stamp_list *stamps);
// Centred on what is found; with first_only on the first hit alone.
ofd_stamp_list ofd_place_on_keyword(const ofd_sheets &sheets, const ofd_stamp_request &request,
    const std::string &keyword, const std::vector<int> &pages, bool first_only);

#endif
