// Boxes with text, and marks on the page's own text.
#include "document/fixed/KWDocAnnotManager.h"

#include "base/KWLog.h"
#include "document/fixed/KWAnnotKinds.h"
#include "document/fixed/KWAnnotObjects.h"
#include "document/fixed/KWAnnotOutline.h"
#include "document/fixed/KWFixedDocument.h"

// ---- boxes ----

static KWAnnotLines linesOf(const stAnnotParam &style)
{
    // A font needs a positive size, so 0 and less become 1.
    QFont font(style.fontname, qMax(1, style.fontsize));
    font.setBold(style.bold);
    font.setItalic(style.italic);
    // A list holding just one empty string also counts as no text. Several blank lines do not, and
    // they are written.
    const bool empty = style.contents.isEmpty() || style.contents == QStringList(QString());
    return { empty ? QStringList() : style.contents, font, style.textcolor };
}

// Adds one more object with a line of width 1 to the annotation. The steps stop at the first
// failure and leave a half-made object, so the caller has to discard the annotation then.
static bool addPath(
    kwpw_annot *annot, const QRectF &box, const KWAnnotOutline &outline, const KWEngineColor &color)
{
    const kwpw_ops *engine = kwEngine();
    // annot_add_object() fills in the number by which the later steps address the new object.
    int object = 0;
    return engine->annot_add_object(annot, "PathObject", &object) == KWPW_OK
        && kwSetAnnotRect(annot, box, object)
        && engine->annot_set_object_path(annot, outline.path.constData(), object) == KWPW_OK
        && engine->annot_set_object_line_width(annot, 1, object) == KWPW_OK
        && engine->annot_set_object_stroke_color(annot, color.parts, 4, object) == KWPW_OK;
}

// Else it is mixed with the page's own: white on dark ground would not be seen.
static bool keepsColor(kwpw_annot *annot) { return kwEngine()->annot_set_blend_mode(annot, 0) == KWPW_OK; }

KWNewAnnot KWDocAnnotManager::writeTextBox(int page, const QRectF &drawn)
{
    // The style is used without a check, here and in writeNoteBox(), so callers must have made
    // sure that it is set.
    KWAnnotLines text = linesOf(*m_style);
    text.alpha = float(m_style->color.alphaF());
    if (text.lines.isEmpty())
        return nullptr;
    // At least 50 by 50 and large enough for the text: 30 by 20 drawn around a text of 120 by 18
    // becomes 120 by 50.
    const QSizeF size = drawn.size().expandedTo({ 50, 50 }).expandedTo(text.size());
    const QRectF box = kwOnPage({ drawn.topLeft(), size }, m_document->pageSize(page));
    QColor frame = m_style->textcolor;
    // Fully transparent, so the box has its frame object but shows no line.
    frame.setAlpha(0);
    KWNewAnnot annot = create(page, AnnotTextBox, box);
    if (!annot || !keepsColor(annot.get()) || !text.write(annot.get(), box, box)
        || !addPath(annot.get(), box, kwFrameOutline(box), KWEngineColor(frame)))
        return nullptr;
    return annot;
}

// Points: the spot that the note is about, two corners of its frame, then the ends of its leader.
KWNewAnnot KWDocAnnotManager::writeNoteBox(int page, const QVector<QPointF> &p)
{
    // The points are read by number below, so it must be exactly seven of them.
    const KWAnnotLines text = linesOf(*m_style);
    if (text.lines.isEmpty() || p.size() != 7)
        return nullptr;
    const QRectF frame(p[1], p[2]);
    const QPolygonF all({ p[0], p[1], p[2] });
    // Covers the spot, the frame and the text, which may be larger than the frame. With the spot
    // at (10,10), a frame from (50,40) to (150,80) and a text of 120 by 30, that reaches from
    // (10,10) to (170,80), and with the margins from (3,3) to (171,81).
    const QRectF box = (all.boundingRect() | QRectF(frame.topLeft(), text.size())).adjusted(-7, -7, 1, 1);
    KWAnnotOutline leader;
    // Each move() starts a new stroke without joining it to the last. The first runs to the spot
    // and on to p[5], the second from the spot to p[6], and the third links p[4] with p[3].
    leader.move(p[4]);
    leader.line(p[0]);
    leader.line(p[5]);
    leader.move(p[0]);
    leader.line(p[6]);
    leader.move(p[4]);
    leader.line(p[3]);
    KWNewAnnot annot = create(page, AnnotNoteBox, box);
    const KWEngineColor red(Qt::red);
    // The text goes into the frame, while the annotation takes the larger box that also holds the
    // leader.
    if (!annot || !keepsColor(annot.get()) || !text.write(annot.get(), box, frame)
        || !addPath(annot.get(), box, leader, red) || !addPath(annot.get(), box, kwFrameOutline(frame), red))
        return nullptr;
    return annot;
}

// ---- marks on text ----

namespace {

struct Line {
    // Turn counts quarter turns; an odd one means that the line runs up or down the page.
    int page, turn;
    QRectF rect;

    // Programs draw a line in pieces, a vertical one letter by letter.
    bool add(const stTextChar &next)
    {
        const QRectF &a = rect, &b = next.rect;
        // How far the two boxes overlap across the line. Boxes from 100 to 112 and from 101 to 111
        // share 10, more than half of the smaller height of 10, so they are one line. The gap
        // along the line does not matter. With an odd turn, left and right take the place of top
        // and bottom.
        const double common = turn % 2 ? qMin(a.right(), b.right()) - qMax(a.left(), b.left())
                                       : qMin(a.bottom(), b.bottom()) - qMax(a.top(), b.top());
        const double height = turn % 2 ? qMin(a.width(), b.width()) : qMin(a.height(), b.height());
        if (page != next.page || turn != next.turn || common <= height / 2)
            return false;
        rect |= next.rect;
        return true;
    }
    // Gives the line as an upright box at the origin with a transform to its place, so outlines
    // can be drawn as if no text were turned.
    KWTextLine whole() const
    {
        const QRect place = rect.toAlignedRect();
        const QSize size = turn % 2 ? place.size().transposed() : place.size();
        // Read from the end: the box is centred on the origin, turned, then moved to the middle of
        // its place. For a place of 20 by 100 at (0,0) with turn 1 the box is 100 by 20, and its
        // top left corner lands at (20,0).
        QTransform toPage = QTransform::fromTranslate(
            place.x() + place.width() / 2.0, place.y() + place.height() / 2.0);
        toPage.rotate(90 * turn).translate(-size.width() / 2.0, -size.height() / 2.0);
        return { size, toPage };
    }
};

QVector<Line> linesOf(const stTextChars &selection)
{
    const int betweenPages = 13;
    QVector<Line> lines;
    // Only the last line is tried, so the characters must come in reading order. One that does not
    // fit begins a new line.
    for (const stTextChar &character : selection)
        if (character.code != betweenPages && !character.rect.isEmpty()
            && (lines.isEmpty() || !lines.last().add(character)))
            lines.append({ character.page, character.turn, character.rect });
    return lines;
}

} // namespace

kwpw_annot *KWDocAnnotManager::addHighLightAnnot(const stTextChars &selection, int annotType)
{
    KW_DEBUG(KWLogAnnot, QStringLiteral("addHighLightAnnot() start"));
    if (!m_style)
        return nullptr;
    // A type that does not mark text falls back to a highlight instead of failing.
    annotType = marksText(annotType) ? annotType : AnnotHighlight;
    // Sorted by page, so the handle returned is that of the lowest page on which a mark could be
    // made.
    QMap<int, QVector<KWTextLine>> pages;
    for (const Line &line : linesOf(selection))
        pages[line.page].append(line.whole());
    kwpw_annot *first = nullptr;
    for (auto page = pages.begin(); page != pages.end(); ++page) {
        kwpw_annot *annot = keep(drawMarkup(page.key(), page.value(), annotType), page.key(), annotType);
        first = first ? first : annot;
        if (isRevision(annotType)) // it keeps to one page
            break;
    }
    if (first)
        KW_DEBUG(KWLogAnnot, QStringLiteral("addHighLightAnnot() end"));
    return first;
}

KWNewAnnot KWDocAnnotManager::drawMarkup(int page, const QVector<KWTextLine> &lines, int annotType)
{
    const kwpw_ops *engine = kwEngine();
    const int width = m_style->linewidth;
    const bool filled = annotType == AnnotHighlight || annotType == AnnotCorrection;
    // The style's alpha is left out here because it is applied to the whole annotation at the end.
    const KWEngineColor color(filled ? QColor(Qt::yellow) : QColor(m_style->color.rgb()));
    const bool wave = annotType == AnnotSquiggly || annotType == AnnotMovedOut;
    // Lines under the text need space in the box: with a width of 2 a wave gets 9 and an underline
    // 3.
    const int room = wave ? 2 * width + 5 : annotType == AnnotUnderline ? width + 1 : 0; // below the text
    QRectF box;
    for (const KWTextLine &line : lines) {
        // The room is added before mapping, so it lies below the letters of a turned line, too.
        box |= line.toPage.mapRect(QRectF({}, line.size).adjusted(0, 0, 0, room));
    }
    KWNewAnnot annot = create(page, annotType, box);
    // The first line uses the object that the new annotation already has; each further line adds
    // its own.
    int object = annot ? kwAnnotObjects(annot.get()).value(0) : 0;
    for (int i = 0; annot && i < lines.size(); ++i) {
        const KWAnnotOutline outline = kwMarkupOutline(
            annotType, QRect({}, lines[i].size), width, i == lines.size() - 1)
                                           .mapped(lines[i].toPage);
        // Each object gets the box of the whole annotation, not that of its line, since the
        // outlines are already mapped to the page.
        if ((i && engine->annot_add_object(annot.get(), "PathObject", &object) != KWPW_OK)
            || !kwSetAnnotRect(annot.get(), box, object)
            || engine->annot_set_object_path(annot.get(), outline.path.constData(), object) != KWPW_OK
            || (filled && engine->annot_set_object_fill_color(annot.get(), color.parts, 4, object) != KWPW_OK)
            || engine->annot_set_object_stroke_color(annot.get(), color.parts, 4, object) != KWPW_OK
            || (!filled && engine->annot_set_object_line_width(annot.get(), float(width), object) != KWPW_OK))
            return nullptr;
    }
    // The explicit move is needed, as a unique_ptr inside a conditional expression would otherwise
    // be copied, which it does not allow.
    return annot && kwSetOpacity(annot.get(), m_style->color.alphaF()) && sign(annot.get()) ? std::move(annot)
                                                                                            : nullptr;
}
