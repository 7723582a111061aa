// The characters of a page: reading, pointing, selecting and searching.
#include "engine/ofd/read/page_text.h"
#include "engine/ofd/read/search.h"
#include "engine/table/handle_life.h"
#include "engine/table/kind.h"

#include <algorithm>

// Gives callers the characters of a page, finds those at a point or between two, and searches
// them. Points come in as px and are turned into the millimetres of the page text; boxes and
// baselines go back the other way. A text is loaded first and dropped in the end, and a page that
// is shown keeps one to share among its callers. The hits of a search lie in one vector that each
// of them points to, so they can be walked from any hit and are dropped together.
struct kwpw_hit {
    std::vector<kwpw_hit> *list; // of the page; owned by all of them together
    ofd_text_match match;
};

// A point in px, in the millimetres of a page text.
static fz_point toMm(const kwpw_page *page, const float point[2])
{
    return fz_make_point(kwpw_mm(page->doc, point[0]), kwpw_mm(page->doc, point[1]));
}

kwpw_result kwpw_page_load_text(kwpw_page *page, kwpw_text **out)
{
    if (!page || !out)
        return KWPW_BAD_ARGUMENT;
    *out = nullptr;
    // Of a page that is shown they are asked for again and again.
    const bool kept = page->list && !page->stale && !(page->ofd && page->ofd->content_stale);
    const kwpw_result result = kwpw_guard(page->doc, __func__, [&](fz_context *ctx) {
        // Such a page is refused at once rather than tried again, until it has become stale.
        if (page->endless && !page->stale)
            ofd_throw(ctx, OFD_ERROR_RESOURCE, "the page takes too long");
        *out = kept && page->text ? page->text : page->doc->kind->read_text(ctx, page->page);
    });
    // The page already kept this text, so one holder is added for the new caller. It must call
    // kwpw_page_drop_text once for each successful load.
    if (*out && *out == page->text)
        ++page->text->holders;
    else if (*out && kept) {
        // Reached only while the page has no text yet, so none is lost. The extra holder is the
        // page's own: the text stays when the caller drops it. A text that is not kept belongs to
        // the caller alone.
        page->text = *out;
        ++page->text->holders;
    }
    return result;
}

kwpw_result kwpw_page_drop_text(kwpw_page *page, kwpw_text *text)
{
    if (!page || !text)
        return KWPW_BAD_ARGUMENT;
    ofd_page_drop_text(text);
    return KWPW_OK;
}

int kwpw_text_count_glyphs(kwpw_page *page, kwpw_text *text)
{
    return page && text ? int(text->chars.size()) : 0;
}

kwpw_char *kwpw_text_get_glyph(kwpw_page *page, kwpw_text *text, int index)
{
    // The sign is tested before the cast, since -1 as a size_t would be a huge index.
    return page && text && index >= 0 && size_t(index) < text->chars.size() ? &text->chars[size_t(index)]
                                                                            : nullptr;
}

kwpw_char *kwpw_text_next_glyph(kwpw_page *page, kwpw_text *text, kwpw_char *character)
{
    // Relies on each character knowing its own index in the text; after the last one, index + 1 is
    // out of range and gives null.
    return character ? kwpw_text_get_glyph(page, text, character->index + 1) : nullptr;
}

kwpw_result kwpw_text_glyph_geometry(kwpw_page *page, kwpw_char *character, int *code, float *left,
    float *top, float *width, float *height, int *object_id)
{
    if (!page || !character)
        return KWPW_BAD_ARGUMENT;
    const auto put = [page](float *out, float mm) {
        if (out)
            *out = kwpw_px(page->doc, mm);
    };
    put(left, character->box.x);
    put(top, character->box.y);
    put(width, character->box.w);
    put(height, character->box.h);
    if (code)
        *code = character->code;
    if (object_id)
        *object_id = character->object_id;
    return KWPW_OK;
}

int kwpw_text_glyph_turn(kwpw_page *page, kwpw_char *character)
{
    return page && character ? ofd_text_turn(character) : 0;
}

kwpw_result kwpw_text_glyph_baseline(kwpw_page *page, kwpw_char *character, float baseline[2])
{
    if (!page || !character || !baseline)
        return KWPW_BAD_ARGUMENT;
    baseline[0] = kwpw_px(page->doc, character->baseline.x);
    baseline[1] = kwpw_px(page->doc, character->baseline.y);
    return KWPW_OK;
}

kwpw_char *kwpw_text_glyph_at(kwpw_page *page, kwpw_text *text, const float point[2])
{
    const kwpw_char *found = page && text && point ? ofd_text_char_at(text, toMm(page, point)) : nullptr;
    // What was found is const, so its index is used to reach the same character in the text that
    // the caller may change.
    return found ? &text->chars[size_t(found->index)] : nullptr;
}

int kwpw_text_point_on_text(kwpw_page *page, kwpw_text *text, const float point[2])
{
    return page && text && point && ofd_is_point_on_text(text, toMm(page, point));
}

// Going in, *first and *last are used where no point is given, and *last is the position after the
// last character. Coming out, *last is the last character itself. With 10 characters and no
// points, 3 and 7 come out as 3 and 6, and the answer is 4.
int kwpw_text_select(
    kwpw_page *page, kwpw_text *text, const float *start, const float *end, int *first, int *last)
{
    if (!page || !text || !first || !last)
        return 0;
    const int count = int(text->chars.size());
    // A point goes before a given number. A number outside 0 to count stands for the edge of the
    // text: -1 and -1 select all 10 of 10 characters, with 0 and 9 coming out.
    const auto place = [&](const float *point, int given, int beyond) {
        return point                     ? ofd_text_position(text, toMm(page, point))
            : given < 0 || given > count ? beyond
                                         : given;
    };
    // std::minmax puts an end before the start in order. It answers references to temporaries, so
    // they are copied into a pair of int within the same expression.
    const auto [from, to] = start && end
        ? ofd_text_between(text, toMm(page, start), toMm(page, end))
        : std::pair<int, int>(std::minmax(place(start, *first, 0), place(end, *last, count)));
    *first = from;
    *last = to - 1;
    // An empty selection gives 0, and *last is then one less than *first.
    return to - from;
}

kwpw_hit *kwpw_search_text(
    kwpw_document *doc, kwpw_text *text, const char *needle, int whole_word, int case_sensitive, int from_end)
{
    if (!doc || !text || !needle)
        return nullptr;
    const std::vector<ofd_text_match> matches = ofd_find_in_text(text, needle, whole_word, case_sensitive);
    if (matches.empty())
        return nullptr;
    auto *list = new std::vector<kwpw_hit>;
    // Addresses of hits are taken only after the loop, because the vector may move its entries
    // while it grows.
    for (const ofd_text_match &match : matches)
        list->push_back({ list, match });
    return from_end ? &list->back() : &list->front();
}

// The hits lie side by side in the vector, so the next one is simply the next address; the last
// hit is recognized by its own.
kwpw_hit *kwpw_search_next_hit(kwpw_hit *hit) { return hit && hit != &hit->list->back() ? hit + 1 : nullptr; }

kwpw_hit *kwpw_search_prev_hit(kwpw_hit *hit)
{
    return hit && hit != &hit->list->front() ? hit - 1 : nullptr;
}

kwpw_result kwpw_search_hit_range(kwpw_hit *hit, int *start, int *length)
{
    if (!hit)
        return KWPW_BAD_ARGUMENT;
    if (start)
        *start = hit->match.first;
    if (length)
        *length = hit->match.count;
    return KWPW_OK;
}

kwpw_result kwpw_search_drop_hits(kwpw_document *, kwpw_hit *hit)
{
    if (!hit) // its document may be closing
        return KWPW_BAD_ARGUMENT;
    // Frees all hits of the search, whichever of them is given. None may be used afterwards, and
    // only one of them may be dropped.
    delete hit->list;
    return KWPW_OK;
}
