/*
 * Finds the objects of a page, groups them into blocks and keeps these until they are dropped;
 * objects are also created, copied, concealed and deleted here. The page's part, its templates and
 * the units in them are walked first, and what may be seen is queued. Grouping starts only then,
 * because a drawn line keeps texts apart and may come later in the file than they do. Blocks own
 * their objects and the page owns blocks and units, so dropping them ends all pointers to them.
 * Whoever edits an element calls ofd_object_changed afterwards.
 */
#include "engine/ofd/edit/objects.h"

#include "engine/fitz/font_rules.h"
#include "engine/ofd/edit/object_attrs.h"
#include "engine/ofd/edit/unit_objects.h"
#include "engine/ofd/read/document_xml.h"
#include "engine/ofd/read/elements.h"
#include "engine/ofd/read/entry.h"
#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/page_text.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/text.h"
#include "engine/ofd/write/deleted_page.h"
#include "engine/records/text.h"
#include "engine/ofd/write/page_ids.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <map>
#include <mupdf/ucdn.h>

namespace {

// Bounds the recursion of readObjects and readUnit through layers, page blocks and units.
const int deepest = 64;
const size_t mostUnits = 2000; // of a page with units in units: these multiply

const struct {
    const char *tag;
    int kind;
} kinds[] = { { "TextObject", KWPW_OBJECT_TEXT }, { "ImageObject", KWPW_OBJECT_IMAGE },
    { "PathObject", KWPW_OBJECT_PATH }, { "VideoObject", KWPW_OBJECT_VIDEO },
    { "AudioObject", KWPW_OBJECT_AUDIO }, { "Vector3DObject", KWPW_OBJECT_3D } };

int kindOf(ofd_xml *element)
{
    for (const auto &kind : kinds) {
        if (fz_xml_is_tag(element, kind.tag))
            return kind.kind;
    }
    return 0;
}

bool hasText(ofd_xml *element)
{
    const char *text = kw_xml_get_text(fz_xml_find_down(element, "TextCode"));
    return text && *text;
}

// In these coordinates text runs from left to right, so the tests of lines and gaps need no cases
// for quarter turns. Slanted text counts as unturned and keeps its box as it stands.
fz_rect levelOf(const kwpw_object *object) { return ofd_level_rect(object->seen, ofd_object_turn(object)); }

// Its characters stand below each other, or in several lines.
bool isColumn(const kwpw_object *object)
{
    ofd_xml *code = fz_xml_find_down(object->element, "TextCode");
    if (!fz_xml_att(code, "DeltaY") && !fz_xml_find_next(code, "TextCode")
        && !ofd_int_attribute(object->element, "ReadDirection", 0))
        return false;
    // The hints above only make a column possible; the height decides. With letters of 4 mm the
    // text must be more than 10 mm high.
    const fz_rect level = levelOf(object);
    return level.y1 - level.y0 > 2.5f * object->size;
}

// Letters below each other, or one by itself, as programs place them in vertical text.
bool isPartOfColumn(const kwpw_object *object)
{
    ofd_xml *code = fz_xml_find_down(object->element, "TextCode");
    const char *text = kw_xml_get_text(code);
    int character = 0;
    // True for exactly one character: fz_chartorune answers its length in bytes, and the byte
    // after it has to be the end. It also fills `character`, so it must come before the test of
    // the width.
    const bool isLetter = text && !text[fz_chartorune(&character, text)] && kw_is_full_width(character);
    return (isLetter || (fz_xml_att(code, "DeltaY") && !fz_xml_att(code, "DeltaX")))
        && !fz_xml_find_next(code, "TextCode") && object->turned == 0;
}

// Text that stands beside the block's text, closely enough to be read on.
bool continuesLine(const kwpw_block *block, const kwpw_object *object)
{
    // There are two ways to be level: tops within 2 mm, or an overlap of more than half the text's
    // height, as for small text beside large. A text from 13 to 17 passes the second way beside a
    // line from 10 to 20.
    const fz_rect &line = block->line, box = levelOf(object);
    const bool level = fz_abs(line.y0 - box.y0) <= 2
        || (box.y0 <= line.y1 + 2 && box.y1 >= line.y0 - 2
            && std::min(line.y1, box.y1) - std::max(line.y0, box.y0) > (box.y1 - box.y0) / 2);
    const kwpw_object *first = block->objects[0];
    // Columns of a page or a table may stand as close as a letter is large. Two scripts in one line would
    // change places.
    const float near = (first->shaped == object->shaped ? 0.75f : 0.5f) * std::max(first->size, object->size);
    // The text may stand on either side or overlap. With letters of 4 mm the gap may be 3 mm, or 2
    // mm between shaped and other text.
    return first->kind == KWPW_OBJECT_TEXT && level && box.x0 <= line.x1 + near && box.x1 >= line.x0 - near
        && first->part == object->part // what a template shows belongs to other pages, too
        && first->unit == object->unit && fz_abs(first->turned - object->turned) < 1 && !block->column
        && first->unseen == object->unseen // what was added to a scanned page is edited by itself
        && !isColumn(object);
}

// In the order of reading.
bool isBefore(const kwpw_block *a, const kwpw_block *b)
{
    return fz_abs(a->box.y0 - b->box.y0) > 1e-4f ? a->box.y0 < b->box.y0 : a->box.x0 < b->box.x0;
}

fz_matrix toPageOf(const kwpw_object *object)
{
    return fz_concat(ofd_object_matrix(object), fz_translate(object->box.x0, object->box.y0));
}

struct Letter {
    fz_rect box; // as if its line ran level
    int code;
};

// Signs and marks may stand above or below others.
bool isLetter(int code)
{
    // Relies on the numbering in ucdn, where the categories of letters follow each other from LL
    // to LU and those of numbers from ND to NO.
    const int category = code > 0 ? ucdn_get_general_category(uint32_t(code)) : 0;
    return (category >= UCDN_GENERAL_CATEGORY_LL && category <= UCDN_GENERAL_CATEGORY_LU)
        || (category >= UCDN_GENERAL_CATEGORY_ND && category <= UCDN_GENERAL_CATEGORY_NO);
}

void addLetters(fz_context *ctx, const kwpw_object *object, bool blanks, std::vector<Letter> *letters)
{
    const fz_matrix toPage = toPageOf(object);
    ofd_text_layout *layout = ofd_layout_text(ctx, object->page->doc, object->page, object->element);
    if (layout)
        for (const ofd_glyph &glyph : layout->glyphs)
            if (blanks ? glyph.unicode == ' ' : isLetter(glyph.unicode))
                letters->push_back(
                    { ofd_level_rect(fz_transform_rect(ofd_char_box(layout->style, glyph), toPage),
                          ofd_object_turn(object)),
                        glyph.unicode });
    ofd_drop_text_layout(layout);
}

// Never raises.
void readLetters(fz_context *ctx, const kwpw_object *object, std::vector<Letter> *letters)
{
    // After an error the list is empty, and the text then counts as meeting no other. The walk in
    // Letters::meet relies on the order by left edge.
    fz_try(ctx)
    {
        addLetters(ctx, object, false, letters);
        if (letters->empty()) // a blank by itself parts no word
            addLetters(ctx, object, true, letters);
    }
    fz_catch(ctx) letters->clear();
    std::sort(letters->begin(), letters->end(),
        [](const Letter &a, const Letter &b) { return a.box.x0 < b.box.x0; });
}

// Texts that were written over each other are no line. One may fill a blank of the other, though: programs
// leave one for signs that a font lacks. Some write a text twice to make it bolder.
class Letters {
public:
    explicit Letters(fz_context *ctx)
        : ctx(ctx)
    {
    }
    bool meet(const kwpw_block *line, const kwpw_object *text)
    {
        // The remainder lies between -45 and 45: text turned by 89.5 degrees gives -0.5 and is
        // tested, one turned by 30 is not.
        const bool isSlanted = fz_abs(std::remainder(text->turned, 90.f)) > 1; // boxes tell nothing there
        return !isSlanted
            && std::any_of(line->objects.begin(), line->objects.end(), [&](const kwpw_object *other) {
                   const bool isRaised = std::min(other->size, text->size)
                       < 0.8f * std::max(other->size, text->size);
                   // Letters are laid out only when the texts as a whole overlap. Once the budget
                   // is used up nothing is reported as met any more, and grouping goes on without
                   // this test.
                   return --budget > 0 && !isRaised && overlap(levelOf(other), levelOf(text))
                       && meet(of(other), of(text));
               });
    }

private:
    static bool overlap(const fz_rect &a, const fz_rect &b)
    {
        // Measures along the line only, as the callers compare pieces at the same height. The
        // height limits what is asked of long texts: two of 40 by 4 mm overlap from just over 2
        // mm, not 20.
        const float narrower = std::min(a.x1 - a.x0, b.x1 - b.x0);
        return std::min(a.x1, b.x1) - std::max(a.x0, b.x0) > std::min(narrower, a.y1 - a.y0) / 2;
    }
    bool meet(const std::vector<Letter> &some, const std::vector<Letter> &others)
    {
        // Walks both sorted lists at once and moves on in the one whose letter ends first, so not
        // every pair has to be compared.
        for (auto a = some.begin(), b = others.begin();
             a != some.end() && b != others.end() && --budget > 0;) {
            if (a->code != b->code && overlap(a->box, b->box))
                return true;
            ++(a->box.x1 < b->box.x1 ? a : b);
        }
        return false;
    }
    const std::vector<Letter> &of(const kwpw_object *text)
    {
        // Each text is laid out once, even if it yields no letters. A std::map keeps references
        // valid when more is inserted, which matters because meet holds two of these lists at the
        // same time.
        const auto [known, isNew] = letters.try_emplace(text);
        if (isNew)
            readLetters(ctx, text, &known->second);
        return known->second;
    }

    fz_context *const ctx;
    int budget = 1000000; // comparisons; nobody reads a page that needs more
    std::map<const kwpw_object *, std::vector<Letter>> letters;
};

// The upright lines that were drawn, by their place: the cells of a table may stand as close as words.
class Rules {
public:
    void add(const kwpw_object *path)
    {
        const float widest = 1;
        // Kept for each of the four turns, since a level line on the page stands upright for text
        // turned by a quarter.
        for (int turn = 0; turn < 4; ++turn) {
            const fz_rect box = ofd_level_rect(path->seen, turn);
            if (box.x1 - box.x0 < widest && box.y1 - box.y0 > widest)
                rules[turn].emplace((box.x0 + box.x1) / 2, box);
        }
    }
    bool part(const kwpw_block *line, const kwpw_object *text) const
    {
        const fz_rect box = levelOf(text);
        const bool isBehind = box.x0 + box.x1 > line->line.x0 + line->line.x1;
        // Looks in the gap between line and text, widened on both sides by a quarter of the letter
        // size. If the line ends at 50 and text of size 4 starts at 52, rules with their middle
        // from 49 to 53 are tried.
        const float reach = text->size / 4, middle = (box.y0 + box.y1) / 2;
        const float from = (isBehind ? line->line.x1 : box.x1) - reach,
                    to = (isBehind ? box.x0 : line->line.x0) + reach;
        const auto &all = rules[ofd_object_turn(text)];
        // The rule must cross the middle of the text and be longer than its letters are large, so
        // a stroke no bigger than a letter parts nothing.
        for (auto rule = all.lower_bound(from); rule != all.end() && rule->first <= to; ++rule)
            if (rule->second.y0 < middle && rule->second.y1 > middle
                && rule->second.y1 - rule->second.y0 > text->size)
                return true;
        return false;
    }

private:
    std::multimap<float, fz_rect> rules[4]; // of lines that stand so
};

// The lines of text by their height on the page: a drawing may have thousands of labels.
class Lines {
public:
    explicit Lines(fz_context *ctx)
        : letters(ctx)
    {
    }
    Rules rules;
    std::vector<kwpw_object *> waiting; // until all rules are known
    kwpw_block *latest = nullptr;       // if a part of a column or a turned text came last
    // The last number given out; place hands the same number on to a block that continues the one
    // above.
    int verticals = 0;

    // Where it reaches beyond what it was before.
    void add(kwpw_block *line, fz_rect before)
    {
        // An invalid `before` marks a new line. For a known one only the added rows are filled, so
        // that it is not listed twice in a row.
        const bool isNew = !fz_is_valid_rect(before);
        for (int row = firstRow(line->line); row <= lastRow(line->line); ++row)
            if (isNew || row < firstRow(before) || row > lastRow(before))
                rows[row].push_back(line);
    }
    // The one that the text continues, or null.
    kwpw_block *find(const kwpw_object *text)
    {
        // The rows of a line reach 2 mm beyond it, the same allowance that continuesLine grants,
        // so searching the rows of the text itself is enough. Whoever raises one has to raise the
        // other.
        const fz_rect box = levelOf(text);
        const auto isCloser = [box](const kwpw_block *a, const kwpw_block *b) {
            const auto distance = [box](const kwpw_block *block) {
                return fz_abs(block->line.y0 + block->line.y1 - box.y0 - box.y1);
            };
            // The sums are twice the distance between the middles, so lines whose distances differ
            // by up to half a millimetre count as equally near, and the first in reading order
            // wins.
            const float closer = distance(b) - distance(a);
            return fz_abs(closer) > 1 ? closer > 0 : isBefore(a, b);
        };
        kwpw_block *found = nullptr;
        for (int row = rowAt(box.y0); row <= rowAt(box.y1); ++row)
            for (kwpw_block *line : rows[row])
                if (line != found && isContinued(line, text))
                    found = !found || isCloser(line, found) ? line : found;
        return found;
    }

    // Another one of the same height that the text, which the line has got, continues.
    kwpw_block *takeJoined(const kwpw_block *line, const kwpw_object *text)
    {
        const fz_rect box = levelOf(text);
        const auto isJoined = [&](const kwpw_block *other) {
            return other != line
                && fz_abs(other->line.y0 + other->line.y1 - line->line.y0 - line->line.y1) < 1
                && isContinued(other, text);
        };
        for (int row = rowAt(box.y0); row <= rowAt(box.y1); ++row) {
            const auto found = std::find_if(rows[row].begin(), rows[row].end(), isJoined);
            if (found == rows[row].end())
                continue;
            kwpw_block *const other = *found;
            // Taken out of all its rows before it is handed back: the caller deletes it, and a
            // pointer left here would dangle.
            for (int i = firstRow(other->line); i <= lastRow(other->line); ++i)
                rows[i].erase(std::remove(rows[i].begin(), rows[i].end(), other), rows[i].end());
            return other;
        }
        return nullptr;
    }

private:
    bool isContinued(const kwpw_block *line, const kwpw_object *text)
    {
        return continuesLine(line, text) && !rules.part(line, text) && !letters.meet(line, text);
    }
    static int firstRow(fz_rect line) { return rowAt(line.y0 - 2); }
    static int lastRow(fz_rect line) { return rowAt(line.y1 + 2); }
    // Height 0 lies in row 600, so 100 mm gives 600 + 50 = 650. The clamping comes before the
    // conversion to int, which very large coordinates would overflow.
    static int rowAt(float y) { return int(std::clamp(rowCount / 2 + y / 2, 0.f, float(rowCount - 1))); }

    static const int rowCount = 1200; // of 2 mm; what lies further away shares the outermost
    std::vector<kwpw_block *> rows[rowCount];
    Letters letters;
};

void addTo(kwpw_block *block, kwpw_object *object)
{
    // Keeps a column ordered from top to bottom and a line from left to right. The block's column
    // flag must therefore be set before the call.
    const auto further = [block](const kwpw_object *a, const kwpw_object *b) {
        return block->column ? a->seen.y0 < b->seen.y0 : levelOf(a).x0 < levelOf(b).x0;
    };
    const fz_rect box = levelOf(object), line = block->line;
    block->objects.insert(
        std::upper_bound(block->objects.begin(), block->objects.end(), object, further), object);
    block->box = fz_union_rect(block->box, object->seen);
    block->line = fz_union_rect(line, box);
    // A text far taller than the line makes it wider but not higher, else it would draw in the
    // lines above and below. For a line of 4 mm the limit is 6 mm.
    if (box.y1 - box.y0 > 1.5f * (line.y1 - line.y0)) {
        block->line.y0 = line.y0;
        block->line.y1 = line.y1;
    }
    object->block = block;
}

void place(ofd_page_objects *all, Lines *lines, kwpw_object *object)
{
    const bool isText = object->kind == KWPW_OBJECT_TEXT, isPart = isText && isPartOfColumn(object),
               isTurned = isText && fz_abs(object->turned - 90) < 1;
    kwpw_block *const above = isPart || isTurned ? lines->latest : nullptr;
    const bool isUpright = isPart && above && above->objects[0]->turned == 0,
               goesOnBelow = above && ofd_goes_on_below(above->box, object->seen, isUpright);
    // A part of a column goes on in the block above if that one is unturned; below turned text it
    // starts its own block, though with the same number. Other text looks for its line, and an
    // object that is no text stands alone.
    kwpw_block *block = goesOnBelow && isPart ? (isUpright ? above : nullptr)
        : isText                              ? lines->find(object)
                                              : nullptr;
    const fz_rect before = block ? block->line : fz_empty_rect;
    if (!block) {
        block = new kwpw_block{ object->page, object->seen, {}, 0, levelOf(object) };
        block->vertical = goesOnBelow ? above->vertical : ++lines->verticals;
        all->blocks.insert(std::upper_bound(all->blocks.begin(), all->blocks.end(), block, isBefore), block);
    }
    block->column = (goesOnBelow && isPart) || (isText && isColumn(object));
    addTo(block, object);
    lines->latest = isPart || isTurned ? block : nullptr;
    if (!isText || block->column)
        return;
    // The pieces of a line come in any order: what stood apart may be one now.
    while (kwpw_block *other = lines->takeJoined(block, object)) {
        // addTo also points each piece to its new block, so the old one can be deleted without its
        // objects.
        for (kwpw_object *piece : other->objects)
            addTo(block, piece);
        all->blocks.erase(std::find(all->blocks.begin(), all->blocks.end(), other));
        delete other;
    }
    // Comes after the joining, so that the rows cover what the pieces added; columns never get
    // here.
    lines->add(block, before);
}

kwpw_object *newObject(ofd_page *page, ofd_xml *element, int kind, const std::string &part)
{
    const fz_rect box = ofd_boundary_of(element);
    return new kwpw_object{ page, nullptr, kind, ofd_int_attribute(element, "ID", 0), element, part, box,
        box };
}

fz_rect boundsOfText(fz_context *ctx, const kwpw_object *object, fz_matrix matrix)
{
    ofd_text_layout *layout = ofd_layout_text(ctx, object->page->doc, object->page, object->element);
    fz_rect bounds = fz_empty_rect, blanks = fz_empty_rect;
    if (layout)
        for (const ofd_glyph &glyph : layout->glyphs) {
            // Blanks count only when nothing else is there, so that a number after many spaces
            // gets a box around itself alone.
            fz_rect &all = glyph.unicode > ' ' ? bounds : blanks;
            all = fz_union_rect(all, fz_transform_rect(ofd_char_box(layout->style, glyph), matrix));
        }
    ofd_drop_text_layout(layout);
    return fz_is_valid_rect(bounds) ? bounds : blanks;
}

fz_rect boundsOfPath(fz_context *ctx, const kwpw_object *object, fz_matrix matrix)
{
    const char *data = kw_xml_get_text(fz_xml_find_down(object->element, "AbbreviatedData"));
    return fz_expand_rect(ofd_bound_path_data(ctx, data ? data : "", matrix), 0.1f); // a line has no height
}

// Never raises.
void findSeen(fz_context *ctx, kwpw_object *object)
{
    const ofd_box &sheet = object->page->fix->boxes[BOX_PHYSICAL];
    const float width = object->box.x1 - object->box.x0, height = object->box.y1 - object->box.y0;
    object->seen = object->box;
    object->turned = ofd_object_get_rotation(object);
    const char *text = kw_xml_get_text(fz_xml_find_down(object->element, "TextCode"));
    object->shaped = text && kw_changes_shape(text);
    object->size = std::fabs(ofd_float_attribute(object->element, "Size", 0))
        * fz_matrix_expansion(ofd_parse_ctm(fz_xml_att(object->element, "CTM")));
    fz_try(ctx) object->unseen = text
        && ofd_is_unseen_text(ctx, object->page->doc, object->page, object->element);
    fz_catch(ctx) object->unseen = false;
    // A boundary that covers at least 90 percent of the sheet both ways, 189 by 267.3 mm of 210 by
    // 297, tells little about where the content stands, so that is measured. A smaller boundary is
    // taken as what is seen.
    if (width < 0.9f * sheet.w || height < 0.9f * sheet.h)
        return;
    const fz_matrix matrix = toPageOf(object);
    fz_rect bounds = fz_empty_rect;
    fz_var(bounds);
    fz_try(ctx)
    {
        if (object->kind == KWPW_OBJECT_TEXT)
            bounds = boundsOfText(ctx, object, matrix);
        else if (object->kind == KWPW_OBJECT_PATH)
            bounds = boundsOfPath(ctx, object, matrix);
        else
            bounds = object->kind == KWPW_OBJECT_IMAGE ? fz_transform_rect(fz_unit_rect, matrix)
                                                       : object->box;
    }
    fz_catch(ctx) bounds = fz_empty_rect;
    if (!fz_is_valid_rect(bounds)) // it shows nothing
        bounds = { object->box.x0, object->box.y0, object->box.x0, object->box.y0 };
    const fz_rect inside = fz_intersect_rect(bounds, object->box);
    object->seen = fz_is_valid_rect(inside) ? inside : bounds; // a page number may stand beside its page
}

void readUnit(fz_context *ctx, ofd_page *page, Lines *lines, ofd_xml *composite, const std::string &part,
    int depth, ofd_own_unit *outer);

// Of a unit, `drawn` is the content that the page shows, and `parent` the page's own copy.
void readObjects(fz_context *ctx, ofd_page *page, Lines *lines, ofd_xml *parent, const std::string &part,
    int depth, ofd_own_unit *unit = nullptr, ofd_xml *drawn = nullptr)
{
    // Both trees are walked in step, so that each object knows the element that is drawn for it;
    // this needs the same children in the same order. Outside units `drawn` stays null.
    drawn = fz_xml_down(drawn);
    for (ofd_xml *element = fz_xml_down(parent); element && depth < deepest;
         element = fz_xml_next(element), drawn = fz_xml_next(drawn)) {
        if (fz_xml_is_tag(element, "Layer") || fz_xml_is_tag(element, "PageBlock")) {
            readObjects(ctx, page, lines, element, part, depth + 1, unit, drawn);
            continue;
        }
        if (fz_xml_is_tag(element, "CompositeObject")) {
            // Units directly on the page are read whatever their number; the limit stops only
            // those within other units.
            if (!unit || page->objects->units.size() < mostUnits)
                readUnit(ctx, page, lines, element, part, depth + 1, unit);
            continue;
        }
        const int kind = kindOf(element);
        if (!kind || ofd_is_false(fz_xml_att(element, "Visible"))
            || (kind == KWPW_OBJECT_TEXT && !hasText(element)))
            continue;
        kwpw_object *object = newObject(page, element, kind, part);
        // Objects without an area are left out, as are those of a unit that fall outside what is
        // seen of it.
        if (fz_is_empty_rect(unit ? fz_intersect_rect(object->box, unit->seen) : object->box)) {
            delete object;
            continue;
        }
        object->unit = unit;
        object->drawn = drawn;
        findSeen(ctx, object);
        if (kind == KWPW_OBJECT_PATH)
            lines->rules.add(object);
        lines->waiting.push_back(object);
    }
}

void readUnit(fz_context *ctx, ofd_page *page, Lines *lines, ofd_xml *composite, const std::string &part,
    int depth, ofd_own_unit *outer)
{
    ofd_own_unit *const unit = ofd_new_own_unit(ctx, page, composite, part, outer);
    if (!unit)
        return;
    // Listed before its content is read: the page owns it from here on, even if reading fails, and
    // units inside it count it towards the limit.
    page->objects->units.push_back(unit);
    readObjects(ctx, page, lines, fz_xml_find_down(unit->element, "Content"), unit->part, depth, unit,
        fz_xml_find_down(unit->original, "Content"));
}

// The content stays in the cache, so that the elements live as long as the document.
ofd_xml *readPart(fz_context *ctx, ofd_document *doc, const std::string &path)
{
    ofd_entry *entry = ofd_read_entry_push(ctx, doc, nullptr, path.c_str());
    ofd_xml *root = entry ? entry->xml : nullptr;
    ofd_drop_entry(ctx, entry);
    return root;
}

void readPage(fz_context *ctx, ofd_page *page, Lines *lines)
{
    ofd_xml *root = readPart(ctx, page->doc, page->fix->path);
    for (ofd_xml *node = fz_xml_down(root); node; node = fz_xml_next(node)) {
        if (fz_xml_is_tag(node, "Content"))
            readObjects(ctx, page, lines, node, page->fix->path, 0);
        if (!fz_xml_is_tag(node, "Template"))
            continue;
        // A template's objects carry the template's path, so an edit marks that part as changed
        // and not the page's. A template that cannot be found adds nothing.
        const std::string path = ofd_template_path(ctx, page->doc, fz_xml_att(node, "TemplateID"));
        ofd_xml *content = path.empty() ? nullptr : readPart(ctx, page->doc, path);
        readObjects(ctx, page, lines, fz_xml_find_down(content, "Content"), path, 0);
    }
}

} // namespace

int ofd_object_turn(const kwpw_object *object)
{
    const float quarters = object->turned / 90;
    // Allows 0.9 degrees beside a quarter: 359.5 gives 3.994, is rounded to 4 and becomes 0
    // through the remainder. Slanted text, say at 45, answers 0 too.
    return fz_abs(quarters - std::round(quarters)) < 0.01f ? int(std::round(quarters)) % 4 : 0;
}

ofd_page_objects *ofd_page_load_objects(fz_context *ctx, ofd_page *page)
{
    if (page->objects)
        return page->objects;
    if (page->fix->number) // else somebody deleted the page
        ofd_part_pages(ctx, page->doc);
    // Made before the reading, since readUnit adds its units to it. A deleted page keeps an empty
    // list.
    page->objects = new ofd_page_objects;
    if (!page->fix->number)
        return page->objects;
    auto *const lines = new Lines(ctx);
    fz_try(ctx) readPage(ctx, page, lines);
    fz_always(ctx)
    {
        // Done even after an error: until they are placed in blocks nothing owns the waiting
        // objects, and they could not be freed with the page.
        for (kwpw_object *object : lines->waiting)
            place(page->objects, lines, object);
        delete lines;
    }
    fz_catch(ctx) fz_rethrow(ctx);
    ofd_note_objects_changed(page->objects);
    return page->objects;
}

void ofd_note_objects_changed(ofd_page_objects *objects)
{
    // One counter serves all pages, so a page that was dropped and read again does not get an
    // earlier state back. Being atomic, it gives different numbers to calls from several threads.
    static std::atomic<long long> states{ 0 };
    objects->state = ++states;
}

void ofd_drop_page_objects(ofd_page *page)
{
    if (!page->objects)
        return;
    // Objects may point to their units, which therefore go last. With the pointer cleared, the
    // next call of ofd_page_load_objects reads the page afresh.
    for (kwpw_block *block : page->objects->blocks) {
        for (kwpw_object *object : block->objects)
            delete object;
        delete block;
    }
    for (ofd_own_unit *unit : page->objects->units)
        ofd_drop_own_unit(unit);
    delete page->objects;
    page->objects = nullptr;
}

kwpw_object *ofd_create_object(fz_context *ctx, ofd_page *page, int kind)
{
    if (kind != KWPW_OBJECT_TEXT && kind != KWPW_OBJECT_IMAGE && kind != KWPW_OBJECT_PATH
        && kind != KWPW_OBJECT_3D)
        ofd_throw(ctx, OFD_ERROR_ARGUMENT, "Unsupported object type: %d", kind);
    char id[16];
    ofd_page_load_objects(ctx, page);
    ofd_xml *const layer = ofd_top_layer(ctx, page->doc, readPart(ctx, page->doc, page->fix->path));
    const char *tag = "";
    for (const auto &known : kinds)
        tag = known.kind == kind ? known.tag : tag;
    snprintf(id, sizeof id, "%d", ofd_take_unit_id(ctx, page->doc));
    // The boundary has no area yet. If the page were read again before the caller sets one,
    // readObjects would leave the object out.
    ofd_xml *element = kw_xml_append_child(
        ctx, layer, tag, kw_xml_new_attribute_list(ctx, 2, "ID", id, "Boundary", "0 0 0 0"));
    if (!element)
        ofd_throw(ctx, OFD_ERROR_RESOURCE, "new_object fail");
    if (kind == KWPW_OBJECT_TEXT)
        kw_xml_set_attribute(ctx, element, "Size", "8");
    if (kind == KWPW_OBJECT_PATH)
        kw_xml_set_attribute(ctx, element, "LineWidth", "1");
    kwpw_object *object = newObject(page, element, kind, page->fix->path);
    // It gets its place in the order of reading when the page is read again.
    object->block = new kwpw_block{ page, object->box, { object } };
    page->objects->blocks.push_back(object->block);
    ofd_update_max_unit_id(ctx, page->doc);
    ofd_object_changed(ctx, object);
    return object;
}

kwpw_object *ofd_copy_object(fz_context *ctx, kwpw_object *object, kwpw_object *behind)
{
    const int id = ofd_take_unit_id(ctx, object->page->doc); // looks for the highest one
    object->page->doc->max_unit_id = id;
    // `behind` counts only if it has the same parent; the copy then follows it in the file.
    // Otherwise the copy goes right before the original and so is drawn beneath it.
    const bool follows = behind && fz_xml_up(behind->element) == fz_xml_up(object->element);
    ofd_xml *element = kw_xml_copy_renumbered(ctx, follows ? behind->element : object->element,
        object->element, &object->page->doc->max_unit_id, follows ? XML_AFTER : XML_BEFORE);
    if (!element)
        ofd_throw(ctx, OFD_ERROR_RESOURCE, "the object cannot be copied");
    kwpw_object *copy = newObject(object->page, element, object->kind, object->part);
    copy->unit = object->unit;
    std::vector<kwpw_object *> &objects = object->block->objects;
    objects.insert(std::find(objects.begin(), objects.end(), object), copy);
    copy->block = object->block;
    ofd_update_max_unit_id(ctx, object->page->doc);
    ofd_object_changed(ctx, copy);
    return copy;
}

void ofd_conceal(ofd_page *page, const kwpw_block *block)
{
    page->concealed.clear();
    // Both elements are listed, since for an object of a unit the one that is drawn differs from
    // the one that is edited. Without a block the concealing ends and the page's objects are
    // dropped, so pointers to them must not be used afterwards.
    if (block)
        for (const kwpw_object *object : block->objects)
            page->concealed.insert(page->concealed.end(), { object->element, object->drawn });
    else
        ofd_drop_page_objects(page);
    page->content_stale = true;
}

int ofd_delete_object(fz_context *ctx, kwpw_object *object)
{
    // Comes first, because it measures the element and looks up its part, and both need the object
    // whole. The note on what is deleted also has to come before the removal.
    ofd_object_changed(ctx, object);
    ofd_note_deleted_element(object->page->doc, object->element);
    kw_xml_remove(ctx, object->element);
    kwpw_block *block = object->block;
    block->objects.erase(std::find(block->objects.begin(), block->objects.end(), object));
    if (block->objects.empty()) {
        std::vector<kwpw_block *> &blocks = object->page->objects->blocks;
        blocks.erase(std::find(blocks.begin(), blocks.end(), block));
        delete block;
    }
    delete object;
    return 0;
}

kwpw_object *ofd_object_at_point(fz_context *ctx, ofd_page *page, fz_point point)
{
    // Goes through the blocks in their own order, not in that of drawing, and answers the first
    // hit; where objects overlap, that need not be the uppermost.
    for (kwpw_block *block : ofd_page_load_objects(ctx, page)->blocks) {
        for (kwpw_object *object : block->objects) {
            if (fz_is_point_inside_rect(point, object->seen))
                return object;
        }
    }
    return nullptr;
}

int ofd_object_changed(fz_context *ctx, kwpw_object *object)
{
    ofd_entry *entry = ofd_read_entry_push(ctx, object->page->doc, nullptr, object->part.c_str());
    if (!entry)
        return OFD_ERROR_NO_PART;
    ofd_set_entry_state(entry, ENTRY_CHANGED);
    ofd_drop_entry(ctx, entry);
    object->page->content_stale = true;
    object->opaque = object->covers = -1;
    // What is seen of the object is measured again, but its block keeps its box and its place
    // until the page is read anew.
    findSeen(ctx, object);
    ofd_note_objects_changed(object->page->objects);
    return 0;
}
