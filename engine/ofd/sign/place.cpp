/*
 * Turns a request for seals into stamps: a page ID, a box, the clip of the seal that shows, and a
 * turn. Seals are placed at a spot on given pages, in strips over the edges of pages, or on the
 * hits of a keyword. The placing functions see the document only through ofd_sheets, which
 * ofd_package_sheets binds to a package. The box of a page must be asked for before its stamp:
 * that call completes the page and parts shared IDs, and an empty box means that the page has to
 * be skipped.
 */
#include "engine/ofd/sign/place.h"

#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/page_text.h"
#include "engine/ofd/read/search.h"
#include "engine/ofd/write/page_ids.h"
#include "engine/records/find_out.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <sstream>

// Null for a page that there is not, that cannot be read, or whose seal would stand on another one.
static const fixpage *findPage(fz_context *ctx, ofd_document *doc, int number)
{
    fixpage *const found = ofd_find_page(doc, number), *const none = nullptr;
    const fixpage *fix = kw_find_out(ctx, "the place on a page", none, [=] {
        if (found)
            ofd_complete_page(ctx, doc, found);
        if (found && std::any_of(doc->pages.begin(), doc->pages.end(), [=](const fixpage *other) {
                return other != found && other->id == found->id; // signatures name pages by their IDs
            }))
            ofd_part_pages(ctx, doc);
        return found;
    }).value;
    // The ID must lead back to the same number, also after shared IDs were parted, or the seal
    // would land on another page.
    return fix && ofd_page_number_from_id(doc, fix->id) == number ? fix : nullptr;
}

ofd_sheets ofd_package_sheets(fz_context *ctx, ofd_document *doc)
{
    // The functions below hold the context and the document as plain pointers, so the sheets must
    // not be used after either is gone.
    ofd_sheets sheets;
    sheets.count = int(doc->pages.size());
    sheets.box = [=](int number, bool own) {
        const fixpage *fix = findPage(ctx, doc, number);
        const fz_rect box = fix ? ofd_box_rect(fix->boxes[BOX_PHYSICAL]) : fz_empty_rect;
        return own || !fix ? box : fz_transform_rect(box, fix->matrix);
    };
    sheets.stamp = [=](int number, ofd_box place, bool own) -> ofd_page_signature {
        const fixpage *fix = ofd_find_page(doc, number);
        // The seal is turned against the page's rotation so that it stands upright as shown: a
        // page turned by 90 gives 270, one turned by -90 gives 90, and an unturned one 360 % 360 =
        // 0. In the page's own coordinates nothing is turned.
        const int turned = own ? 0 : (360 - int(std::lround(fix->rotation / 90)) % 4 * 90) % 360;
        if (!own) // it stands as it was shown
            place = ofd_rect_box(fz_transform_rect(ofd_box_rect(place), fz_invert_matrix(fix->matrix)));
        return { nullptr, fix->id, place, { 0, 0, place.w, place.h }, turned };
    };
    sheets.text = [=](int number) { return ofd_read_text_of_page(ctx, doc, number); };
    return sheets;
}

// Within 0 to size; a longer seal ends at the page's end.
static float clampedStart(float start, float length, float size)
{
    // On a page 210 wide, a seal of 40 asked for at 200 starts at 170. One of 250 starts at -40:
    // the upper limit is applied last and wins over 0.
    return std::min(std::max(start, 0.f), size - length);
}

ofd_stamp_list ofd_place_on_pages(
    const ofd_sheets &sheets, const ofd_stamp_request &request, const std::vector<int> &pages)
{
    // Both values must lie strictly between 0 and 1 to be fractions; otherwise both are lengths.
    // They give the seal's corner: 0.5 and 0.5 on 210 by 297 is 105, 148.5, before clamping.
    const bool isFraction = request.x > 0 && request.x < 1 && request.y > 0 && request.y < 1;
    ofd_stamp_list stamps;
    for (const int page : pages) {
        const fz_rect shown = sheets.box(page, false);
        const float x = isFraction ? shown.x1 * request.x : request.x,
                    y = isFraction ? shown.y1 * request.y : request.y;
        const ofd_box place = { clampedStart(x, request.width, shown.x1),
            clampedStart(y, request.height, shown.y1), request.width, request.height };
        if (!fz_is_empty_rect(shown))
            stamps.push_back(sheets.stamp(page, place, false));
    }
    return stamps;
}

// ---- seals over the edges of pages ----

static bool parseRatios(const std::string &text, std::map<int, float> *ratios)
{
    std::istringstream list(text);
    int page = 0;
    float ratio = 0;
    // Reads lists such as "1-0.3,2-0.7". At the end of the text no comma is read, and the 0 set in
    // the body ends the loop. A page named twice keeps its last ratio.
    for (char dash = 0, comma = ','; comma == ',' && list >> page >> dash >> ratio; list >> comma) {
        if (page < 0 || dash != '-' || !(ratio > 0 && ratio <= 1))
            return false;
        (*ratios)[page] = ratio;
        comma = 0;
    }
    // The loop also stops at a stray character, as in "1-0.3;2-0.7"; the text is then not at its
    // end and is refused.
    return !ratios->empty() && list.eof();
}

struct SealPart {
    int page;
    float share; // of the seal's width
    bool left;   // at the page's left edge
};

// One part after another of each seal.
static std::vector<SealPart> partsOf(
    const ofd_cross_page &cross, int pageCount, const std::map<int, float> &ratios)
{
    std::vector<int> pages;
    for (int page = 1; page <= pageCount; ++page)
        if (cross.style == 5 || cross.side == 0 || (cross.side == 1 && page % 2)
            || (cross.side == 2 && page % 2 == 0))
            pages.push_back(page);
    const int count = int(pages.size());
    const float first = cross.first_ratio;
    std::vector<SealPart> parts;
    if (cross.style == 5) {
        // The map yields the pages in ascending order, whatever the order in the text. Pages that
        // the document does not have are left out together with their share.
        for (const auto &[page, ratio] : ratios)
            if (page >= 1 && page <= pageCount)
                parts.push_back({ page, ratio, false });
    } else if (cross.style == 0) {
        // Each pair of neighbours shares a seal. With three pages and a first ratio of 0.4, page 1
        // shows 0.4 at its right edge, page 2 0.6 at its left and 0.4 at its right, and page 3 0.6
        // at its left. A single page gets none.
        for (int i = 0; i + 1 < count; ++i) {
            parts.push_back({ pages[size_t(i)], first, false });
            parts.push_back({ pages[size_t(i) + 1], 1 - first, true });
        }
    } else {
        // Styles 1 and 2 have one seal for all, 3 and 4 begin a new one every few pages: a last page of its
        // own joins the seal before it. Style 3 counts the pages after the first part.
        const bool equal = cross.style == 2 || cross.style == 4;
        const int size = cross.style < 3 ? count
            : equal                      ? std::max(cross.split_count, 1)
                                         : std::max(cross.split_count + 1, 2);
        for (int start = 0; start < count;) {
            // Style 4 with a split of 3 cuts 7 pages into 3 and 4, and 8 pages into 3, 3 and 2.
            // The length is at least 1, so the loop moves on.
            const int rest = count - start, length = rest == size + 1 || rest < size ? rest : size;
            for (int i = 0; i < length; ++i) {
                // With a first ratio of 0.4, four pages get 0.4, 0.2, 0.2 and 0.2. A group of one
                // gets the whole seal, which also avoids dividing by 0.
                const float share = equal || length == 1 ? 1.f / float(length)
                    : i == 0                             ? first
                                                         : (1 - first) / float(length - 1);
                parts.push_back({ pages[size_t(start + i)], share, false });
            }
            start += length;
        }
    }
    return parts;
}

bool ofd_place_cross_page(const ofd_sheets &sheets, const ofd_stamp_request &request,
    const ofd_cross_page &cross, ofd_stamp_list *stamps)
{
    std::map<int, float> ratios;
    if (cross.style == 5 && !parseRatios(cross.page_ratios, &ratios))
        return false;
    const float w = request.width, h = request.height;
    float offset = 0; // the share of the seal that earlier pages show
    for (const SealPart &part : partsOf(cross, sheets.count, ratios)) {
        const fz_rect sheet = sheets.box(part.page, true);
        // Here y alone decides whether it is a fraction, and it means the seal's centre. The box
        // is the whole seal, shifted so that its strip meets the edge: on a page 210 wide, with a
        // width of 40 and both offset and share 0.25, x is 190 and the strip covers 200 to 210.
        const float height = sheet.y1 - sheet.y0,
                    centre = request.y > 0 && request.y < 1 ? height * request.y : request.y,
                    x = part.left ? sheet.x0 - offset * w : sheet.x1 - (offset + part.share) * w;
        if (!fz_is_empty_rect(sheet) && part.share > 0) {
            stamps->push_back(sheets.stamp(
                part.page, { x, sheet.y0 + clampedStart(centre - h / 2, h, height), w, h }, true));
            ofd_box &clip = stamps->back().clip;
            // The clip's start has to be taken from the full width, so it is set before the width
            // is cut.
            clip.x = offset * clip.w;
            clip.w *= part.share;
        }
        // Counted for skipped pages too, so the remaining ones keep their own strips of the seal.
        // Rounding may leave the sum just below 1, hence the tolerance before the next seal
        // begins.
        offset += part.share;
        if (offset > 1 - 1e-4f)
            offset = 0;
    }
    return true;
}

// ---- keywords ----

// The hit's first line: a keyword may run on to the next one.
static fz_rect boxOf(const kwpw_text *text, const ofd_text_match &match)
{
    const kwpw_char &first = text->chars[size_t(match.first)];
    // An odd number of quarter turns means that the line runs vertically, so a line is then told
    // by x instead of y.
    const bool vertical = ofd_text_turn(&first) % 2 != 0;
    fz_rect all = ofd_box_rect(first.box);
    for (int i = match.first + 1; i < match.first + match.count; ++i) {
        const fz_rect box = ofd_box_rect(text->chars[size_t(i)].box);
        const float x = (box.x0 + box.x1) / 2, y = (box.y0 + box.y1) / 2;
        // A character belongs to the line if its centre lies within the box so far. After a first
        // one from 100 to 110, a centre at 105 joins and one at 125, on the next line, does not.
        if (vertical ? x > all.x0 && x < all.x1 : y > all.y0 && y < all.y1)
            all = fz_union_rect(all, box);
    }
    return all;
}

ofd_stamp_list ofd_place_on_keyword(const ofd_sheets &sheets, const ofd_stamp_request &request,
    const std::string &keyword, const std::vector<int> &pages, bool first_only)
{
    ofd_stamp_list stamps;
    for (const int page : pages) {
        if (first_only && !stamps.empty())
            break;
        // An empty box saves reading the text, and asking for it makes the page ready for the
        // stamp.
        kwpw_text *text = fz_is_empty_rect(sheets.box(page, false)) ? nullptr : sheets.text(page);
        if (!text)
            continue;
        for (const ofd_text_match &match : ofd_find_in_text(text, keyword.c_str(), true, true)) {
            const fz_rect box = boxOf(text, match);
            // The seal is centred on the hit: for one from 50 to 90, a seal 40 wide starts at (50
            // + 90 - 40) / 2 = 50. With first_only later hits on the page are passed over, and the
            // loop still ends normally so that the text is dropped.
            if (!first_only || stamps.empty())
                stamps.push_back(sheets.stamp(page,
                    { (box.x0 + box.x1 - request.width) / 2, (box.y0 + box.y1 - request.height) / 2,
                        request.width, request.height },
                    false));
        }
        ofd_page_drop_text(text);
    }
    return stamps;
}
