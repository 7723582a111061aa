// What is written in an annotation. Whoever made it may have cut a line into pieces, or written a paragraph
// as one.
#include "engine/fitz/errors.h"
#include "engine/ofd/read/annots.h"

#include "engine/ofd/read/geometry.h"
#include "engine/ofd/read/values.h"
#include "engine/ofd/run/text.h"

#include <algorithm>
#include <cmath>

namespace {

// Characters that follow each other on one height.
struct Piece {
    float begin, end, height; // along the line, and down from line to line
    float size;
    std::string text;
};

using Pieces = std::vector<Piece>;

// The direction in which the text runs becomes the first axis.
fz_matrix alongText(ofd_xml *object)
{
    // atan2 gives the angle of the matrix's first axis, and 57.295776 turns radians into degrees.
    // Turning back by it and by ReadDirection lays the line flat: a CTM of "0 1 -1 0 0 0" gives 90
    // degrees, so the result rotates by -90.
    const fz_matrix matrix = ofd_parse_ctm(fz_xml_att(object, "CTM"));
    const float degrees = std::atan2(matrix.b, matrix.a) * 57.295776f;
    return fz_rotate(-degrees - float(ofd_int_attribute(object, "ReadDirection", 0)));
}

void addPieces(const ofd_text_layout &layout, fz_matrix matrix, Pieces *pieces)
{
    const float size = layout.style.size * std::hypot(matrix.c, matrix.d);
    const float width = std::hypot(matrix.a, matrix.b);
    // When `written` is filled, the glyphs give only the places and the letters come from
    // `written` in the second loop. Otherwise each glyph brings its own letter.
    const bool shaped = !layout.written.empty();
    const auto addLetter = [](Piece &piece, const ofd_glyph &letter) {
        char character[8] = {};
        piece.text.append(character, size_t(fz_runetochar(character, letter.unicode)));
    };
    size_t piece = pieces->size();
    // No glyph may have the code -1: the first one has to differ from it, so that a piece is made
    // before back() is asked for one.
    int code = -1;
    for (const ofd_glyph &glyph : layout.glyphs) {
        if (glyph.unicode < 0)
            continue;
        const fz_point at = fz_transform_point_xy(glyph.x, glyph.y, matrix);
        // A new code starts a piece, and so does a glyph more than half a size above or below the
        // piece's start: at size 10, 6 away does and 5 does not. Shaped text is split by code
        // alone, as the loop below counts on.
        if (glyph.code != code || (!shaped && std::fabs(at.y - pieces->back().height) > size / 2))
            pieces->push_back({ at.x, at.x, at.y, size, std::string() });
        code = glyph.code;
        if (!shaped)
            addLetter(pieces->back(), glyph);
        pieces->back().end = at.x + glyph.advance * width;
    }
    for (size_t i = 0; i < layout.written.size() && piece < pieces->size(); ++i) {
        // Steps to the next piece whenever the code changes, starting from the first piece that
        // this layout added. The minimum below keeps the index in range when there are more codes
        // than pieces.
        piece += i && layout.written[i].code != layout.written[i - 1].code;
        addLetter((*pieces)[std::min(piece, pieces->size() - 1)], layout.written[i]);
    }
}

void readPieces(fz_context *ctx, const ofd_annot *annot, ofd_xml *object, fz_matrix along, Pieces *pieces)
{
    const fz_rect box = ofd_boundary_of(object);
    // The order matters: the object's own matrix, then the corner of its boundary, then the turn
    // that all objects of the annotation share.
    fz_matrix matrix = fz_concat(ofd_parse_ctm(fz_xml_att(object, "CTM")), fz_translate(box.x0, box.y0));
    matrix = fz_concat(matrix, along);
    ofd_text_layout *layout = nullptr;
    fz_var(layout);
    fz_try(ctx) layout = ofd_layout_text(ctx, annot->page->doc, annot->page, object);
    fz_catch(ctx) fz_warn(ctx, "a text of an annotation cannot be read: %s", fz_caught_message(ctx));
    if (layout && !layout->glyphs.empty()) {
        addPieces(*layout, matrix, pieces);
    } else { // an empty line
        // A piece without text keeps its height, so the blank line survives in linesOf. A text
        // whose layout failed ends up here, too.
        ofd_xml *code = fz_xml_find_down(object, "TextCode");
        const fz_point at = fz_transform_point_xy(
            ofd_float_attribute(code, "X", 0), ofd_float_attribute(code, "Y", 0), matrix);
        pieces->push_back({ at.x, at.x, at.y, ofd_float_attribute(object, "Size", 0), std::string() });
    }
    ofd_drop_text_layout(layout);
}

std::string linesOf(Pieces pieces)
{
    std::stable_sort(
        pieces.begin(), pieces.end(), [](const Piece &a, const Piece &b) { return a.height < b.height; });
    std::string text;
    for (size_t first = 0, next; first < pieces.size(); first = next) {
        const Piece &line = pieces[first];
        next = first + 1;
        // Heights are compared with the line's first piece, not with the one before, so small
        // steps cannot add up and join two lines. At size 12, pieces at 100 and 105 share a line
        // and one at 106 starts the next. The lower limit keeps pieces of equal height together
        // when the size is 0.
        while (next < pieces.size() && pieces[next].height - line.height < std::max(line.size / 2, 1e-3f))
            ++next;
        std::stable_sort(pieces.begin() + long(first), pieces.begin() + long(next),
            [](const Piece &a, const Piece &b) { return a.begin < b.begin; });
        text += first ? "\n" : "";
        for (size_t i = first; i < next; ++i) {
            // A gap of more than a fifth of the size stands for a space: at size 10, a piece that
            // begins 3 after the last one ended gets one, and at 1 it doesn't. None is added where
            // either side already has a space.
            const bool apart = i > first && pieces[i].begin - pieces[i - 1].end > 0.2f * pieces[i].size;
            if (apart && !text.empty() && text.back() != ' ' && pieces[i].text.compare(0, 1, " "))
                text += ' ';
            text += pieces[i].text;
        }
    }
    return text;
}

} // namespace

char *ofd_annot_get_lines(fz_context *ctx, const ofd_annot *annot)
{
    struct Reading {
        Pieces pieces;
        std::string text;
    };
    return kw_with_new<Reading>(ctx, [=](Reading *reading) {
        ofd_xml *object = ofd_annot_find_object(annot, 0, "TextObject");
        // The first text object sets the direction for all, so that the heights of their pieces
        // can be compared.
        const fz_matrix along = alongText(object);
        for (; object; object = ofd_annot_next_object(annot, object))
            if (fz_xml_is_tag(object, "TextObject"))
                readPieces(ctx, annot, object, along, &reading->pieces);
        reading->text = linesOf(reading->pieces);
        // Null means that the annotation has no text object; one with an empty text gives an empty
        // string. The copy comes from the context's allocator and is the caller's to free.
        return reading->pieces.empty() ? nullptr : fz_strdup(ctx, reading->text.c_str());
    });
}
