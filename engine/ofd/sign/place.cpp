#include "engine/ofd/sign/place.h"

#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page.h"
#include "engine/ofd/read/page_text.h"
#include "engine/ofd/read/search.h"
#include "engine/ofd/write/page_ids.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <map>

// Signatures name pages by their IDs.
static bool sharesId(const ofd_document *doc, const fixpage *fix)
{
    return std::any_of(doc->pages.begin(), doc->pages.end(),
        [fix](const fixpage *other) { return other != fix && other->id == fix->id; });
}

// Null for a page that there is not, that cannot be read, or whose seal would stand on another one.
static const fixpage *findPage(fz_context *ctx, ofd_document *doc, int number)
{
    fixpage *fix = ofd_find_page(doc, number);
    fz_var(fix);
    fz_try(ctx)
    {
        if (fix)
            ofd_complete_page(ctx, doc, fix);
        if (fix && sharesId(doc, fix))
            ofd_part_pages(ctx, doc);
    }
    fz_catch(ctx) fix = nullptr;
    return fix && ofd_page_number_from_id(doc, fix->id) == number ? fix : nullptr;
}

bool ofd_is_fraction(const ofd_stamp_request &request)
{
    return request.x > 0 && request.x < 1 && request.y > 0 && request.y < 1;
}

// A seal of this size around a point of the page as it is shown. On a turned page it turns with the content.
static ofd_page_signature stampAround(const fixpage *fix, fz_point centre, const ofd_stamp_request &request)
{
    const fz_point own = fz_transform_point(centre, fz_invert_matrix(fix->matrix));
    const ofd_box box = { own.x - request.width / 2, own.y - request.height / 2, request.width,
        request.height };
    return { nullptr, fix->id, box, { 0, 0, request.width, request.height } };
}

float ofd_clamped_start(float start, float length, float size)
{
    return std::min(std::max(start, 0.f), size - length);
}

ofd_stamp_list ofd_place_on_pages(
    fz_context *ctx, ofd_document *doc, const ofd_stamp_request &request, const std::vector<int> &pages)
{
    ofd_stamp_list stamps;
    for (const int number : pages) {
        const fixpage *fix = findPage(ctx, doc, number);
        if (!fix)
            continue;
        const fz_rect shown = fz_transform_rect(ofd_box_rect(fix->boxes[BOX_PHYSICAL]), fix->matrix);
        const float x = ofd_is_fraction(request) ? shown.x1 * request.x : request.x;
        const float y = ofd_is_fraction(request) ? shown.y1 * request.y : request.y;
        const fz_point centre = { ofd_clamped_start(x, request.width, shown.x1) + request.width / 2,
            ofd_clamped_start(y, request.height, shown.y1) + request.height / 2 };
        stamps.push_back(stampAround(fix, centre, request));
    }
    return stamps;
}

// ---- seals over the edges of pages ----

static bool parseRatios(const std::string &text, std::map<int, float> *ratios)
{
    const char *at = text.c_str();
    while (*at) {
        char *end = nullptr;
        const long page = strtol(at, &end, 10);
        if (end == at || page < 0 || *end != '-')
            return false;
        at = end + 1;
        const float ratio = strtof(at, &end);
        if (end == at || !(ratio > 0 && ratio <= 1) || (*end && *end != ','))
            return false;
        (*ratios)[int(page)] = ratio;
        at = end + (*end == ',');
    }
    return !ratios->empty();
}

static std::vector<ofd_seal_part> partsOf(
    const ofd_cross_page &cross, int pageCount, const std::map<int, float> &ratios)
{
    std::vector<int> pages;
    for (int page = 1; page <= pageCount; ++page)
        if (cross.style == 5 || cross.side == 0 || (cross.side == 1 && page % 2)
            || (cross.side == 2 && page % 2 == 0))
            pages.push_back(page);
    const int count = int(pages.size());
    const float first = cross.first_ratio;
    std::vector<ofd_seal_part> parts;
    if (cross.style == 5) {
        for (const auto &[page, ratio] : ratios)
            if (page >= 1 && page <= pageCount)
                parts.push_back({ page, ratio, false });
    } else if (cross.style == 0) {
        for (int i = 0; i + 1 < count; ++i) {
            parts.push_back({ pages[size_t(i)], first, false });
            parts.push_back({ pages[size_t(i) + 1], 1 - first, true });
        }
    } else if (cross.style == 1 || cross.style == 2) {
        for (const int page : pages)
            parts.push_back({ page,
                cross.style == 2       ? 1.f / float(count)
                    : page == pages[0] ? first
                                       : (1 - first) / float(count - 1),
                false });
    } else if (cross.style == 3 || cross.style == 4) {
        // A last page of its own joins the seal before it. Style 3 counts the pages after the first part.
        const int least = cross.style == 3 ? 2 : 1;
        const int size = std::max(cross.split_count + (cross.style == 3), least);
        for (int start = 0; start < count;) {
            const int rest = count - start, length = rest == size + 1 || rest < size ? rest : size;
            for (int i = 0; i < length; ++i) {
                const float share = cross.style == 4 || length == 1 ? 1.f / float(length)
                    : i == 0                                        ? first
                                                                    : (1 - first) / float(length - 1);
                parts.push_back({ pages[size_t(start + i)], share, false });
            }
            start += length;
        }
    }
    return parts;
}

bool ofd_cut_seal(const ofd_cross_page &cross, int page_count, std::vector<ofd_seal_part> *parts)
{
    std::map<int, float> ratios;
    if (cross.style == 5 && !parseRatios(cross.page_ratios, &ratios))
        return false;
    *parts = partsOf(cross, page_count, ratios);
    float offset = 0;
    for (ofd_seal_part &part : *parts) {
        part.offset = offset;
        offset += part.share;
        if (offset > 1 - 1e-4f)
            offset = 0;
    }
    return true;
}

bool ofd_place_cross_page(fz_context *ctx, ofd_document *doc, const ofd_stamp_request &request,
    const ofd_cross_page &cross, ofd_stamp_list *stamps)
{
    std::vector<ofd_seal_part> parts;
    if (!ofd_cut_seal(cross, int(doc->pages.size()), &parts))
        return false;
    for (const ofd_seal_part &part : parts) {
        const fixpage *fix = findPage(ctx, doc, part.page);
        if (!fix)
            continue;
        // The sheets' own edges, whichever way a page is turned for reading.
        const ofd_box &page = fix->boxes[BOX_PHYSICAL];
        const float w = request.width, h = request.height;
        const float centre = request.y > 0 && request.y < 1 ? page.h * request.y : request.y;
        ofd_box box = { page.x + page.w - (part.offset + part.share) * w,
            page.y + ofd_clamped_start(centre - h / 2, h, page.h), w, h };
        if (part.left)
            box.x = page.x - part.offset * w;
        if (part.share > 0)
            stamps->push_back({ nullptr, fix->id, box, { part.offset * w, 0, part.share * w, h } });
    }
    return true;
}

// ---- keywords ----

fz_rect ofd_match_box(const kwpw_text *text, const ofd_text_match &match)
{
    const kwpw_char &first = text->chars[size_t(match.first)];
    const bool vertical = ofd_text_turn(&first) % 2 != 0;
    fz_rect all = ofd_box_rect(first.box);
    for (int i = match.first + 1; i < match.first + match.count; ++i) {
        const fz_rect box = ofd_box_rect(text->chars[size_t(i)].box);
        const float x = (box.x0 + box.x1) / 2, y = (box.y0 + box.y1) / 2;
        if (vertical ? x > all.x0 && x < all.x1 : y > all.y0 && y < all.y1)
            all = fz_union_rect(all, box);
    }
    return all;
}

ofd_stamp_list ofd_place_on_keyword(fz_context *ctx, ofd_document *doc, const ofd_stamp_request &request,
    const std::string &keyword, const std::vector<int> &pages, bool first_only)
{
    ofd_stamp_list stamps;
    for (const int number : pages) {
        const fixpage *fix = findPage(ctx, doc, number);
        kwpw_text *text = fix && !keyword.empty() ? ofd_read_text_of_page(ctx, doc, number) : nullptr;
        if (!text)
            continue;
        for (const ofd_text_match &match : ofd_find_in_text(text, keyword.c_str(), true, true)) {
            if (first_only && !stamps.empty())
                break;
            const fz_rect box = ofd_match_box(text, match);
            stamps.push_back(stampAround(fix, { (box.x0 + box.x1) / 2, (box.y0 + box.y1) / 2 }, request));
        }
        ofd_page_drop_text(text);
        if (first_only && !stamps.empty())
            break;
    }
    return stamps;
}
