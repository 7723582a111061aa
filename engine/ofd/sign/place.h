// Where a new signature shows its seal.
#ifndef ENGINE_OFD_SIGN_PLACE_H
#define ENGINE_OFD_SIGN_PLACE_H

#include "engine/ofd/sign/signatures.h"
#include "engine/records/find.h"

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

// The top left corner at that place of each page, moved so that the seal lies on the page.
ofd_stamp_list ofd_place_on_pages(
    fz_context *ctx, ofd_document *doc, const ofd_stamp_request &request, const std::vector<int> &pages);
// request.y is the seal's centre. False when page_ratios cannot be read.
bool ofd_place_cross_page(fz_context *ctx, ofd_document *doc, const ofd_stamp_request &request,
    const ofd_cross_page &cross, ofd_stamp_list *stamps);
// Centred on what is found; with first_only on the first hit alone.
ofd_stamp_list ofd_place_on_keyword(fz_context *ctx, ofd_document *doc, const ofd_stamp_request &request,
    const std::string &keyword, const std::vector<int> &pages, bool first_only);

// ---- what PDF documents share ----

struct ofd_seal_part {
    int page;
    float share;      // of the seal's width
    bool left;        // at the page's left edge
    float offset = 0; // the share of the seal that earlier pages show
};
// One part after another of each seal. False when page_ratios cannot be read.
bool ofd_cut_seal(const ofd_cross_page &cross, int page_count, std::vector<ofd_seal_part> *parts);
bool ofd_is_fraction(const ofd_stamp_request &request);
// Within 0 to size; a longer seal ends at the page's end.
float ofd_clamped_start(float start, float length, float size);
// The hit's first line: a keyword may run on to the next one.
fz_rect ofd_match_box(const kwpw_text *text, const ofd_text_match &match);

#endif
