/*
 * Reads and changes the objects that an annotation is composed of, above all its lines of text.
 * kwAnnotLines() collects text, font, colour and opacity into a KWAnnotLines; its size() measures
 * the room they need, write() puts them into an annotation as one text object a line, and
 * rewrite() replaces those already there and lets the frame grow around them. The smaller
 * functions wrap single engine calls and turn their result codes into Qt values or a bool.
 */
#include "document/fixed/KWAnnotObjects.h"

#include <algorithm>

#include <QFontMetricsF>

#include "document/fixed/KWAnnotOutline.h"
#include "document/KWShownFont.h"

// Asks twice: without a buffer for the number, then with one for the ids. The second answer sets
// the final length, and a negative one gives an empty list.
QVector<int> kwAnnotObjects(kwpw_annot *annot)
{
    QVector<int> ids(qMax(0, kwEngine()->annot_get_object_ids(annot, nullptr, 0)));
    ids.resize(ids.isEmpty() ? 0 : qMax(0, kwEngine()->annot_get_object_ids(annot, ids.data(), ids.size())));
    return ids;
}

// The engine gives left, top, right and bottom, not a width and height. A failure gives a null
// rectangle, which rewrite() takes as a reason to stop.
QRectF kwAnnotRect(kwpw_annot *annot)
{
    float edges[4] = {};
    if (kwEngine()->annot_get_rect(annot, edges) != KWPW_OK)
        return QRectF();
    return { QPointF(double(edges[0]), double(edges[1])), QPointF(double(edges[2]), double(edges[3])) };
}

// object 0 stands for the annotation as a whole, any other value for that one object.
bool kwSetAnnotRect(kwpw_annot *annot, const QRectF &rect, int object)
{
    const float left = float(rect.left()), top = float(rect.top()), right = float(rect.right()),
                bottom = float(rect.bottom());
    return (object ? kwEngine()->annot_set_object_rect(annot, left, top, right, bottom, object)
                   : kwEngine()->annot_set_rect(annot, left, top, right, bottom))
        == KWPW_OK;
}

bool kwIsText(kwpw_annot *annot, int object)
{
    return kwEngine()->annot_get_object_font_size(annot, object) > 0;
}

// Moves the rectangle without resizing it: on a page 100 wide, one 20 wide at 90 goes to 80. One
// larger than the page starts at 0 and sticks out on the right or at the bottom, because the outer
// qMax wins.
QRectF kwOnPage(QRectF rect, const QSizeF &page)
{
    rect.moveLeft(qMax(0.0, qMin(rect.left(), page.width() - rect.width())));
    rect.moveTop(qMax(0.0, qMin(rect.top(), page.height() - rect.height())));
    return rect;
}

// Stops at the first object that refuses; those before it keep the new value. An annotation
// without objects counts as a success.
bool kwSetOpacity(kwpw_annot *annot, double opacity)
{
    const QVector<int> objects = kwAnnotObjects(annot);
    return std::all_of(objects.begin(), objects.end(), [&](int object) {
        return kwEngine()->annot_set_object_alpha(annot, float(opacity), object) == KWPW_OK;
    });
}

QColor kwQtColor(const float color[4])
{
    const auto part = [&](int i) { return qBound(0.0, double(color[i]), 1.0); };
    return QColor::fromRgbF(part(0), part(1), part(2), part(3));
}

KWEngineColor::KWEngineColor(const QColor &color)
    : parts{ float(color.redF()), float(color.greenF()), float(color.blueF()), float(color.alphaF()) }
{
}

// ---- lines of text ----

static QFontMetricsF metricsOf(QFont font)
{
    // Points become pixels at 96 per inch, so 12 pt are 16 px; a pixel size has to be at least 1.
    font.setPixelSize(qMax(1, qRound(font.pointSizeF() * 96 / 72)));
    return QFontMetricsF(shownFont(font));
}

static const QPointF margin(4, 5);
static const double lead = 3;

// The wider of two measures counts for each line. Ten Chinese characters at 12 pt have 10 ems, 10
// * 12 * 96 / 72 = 160 px; with both margins the width is at least 168. Characters for which
// letterRoom() is 0 add nothing to the ems and count through the metrics alone.
QSizeF KWAnnotLines::size() const
{
    const QFontMetricsF metrics = metricsOf(font);
    double width = 0;
    for (const QString &line : lines) {
        double ems = 0; // as a Chinese font has it, which may stand in for this one elsewhere
        for (uint character : line.toUcs4())
            ems += letterRoom(character);
        width = qMax(width, qMax(metrics.horizontalAdvance(line), ems * font.pointSizeF() * 96 / 72));
    }
    return { width + 2 * margin.x(), lines.size() * (metrics.height() + lead) + 2 * margin.y() };
}

// Bold is written as 900 and normal as 400; kwAnnotLines() reads anything above 500 as bold, so
// the two must stay on either side of it. Only three colour parts are passed, as write() sets the
// opacity by itself.
static bool writeLine(
    kwpw_annot *annot, int object, const KWAnnotLines &look, const QString &line, const QRectF &box)
{
    const kwpw_ops *engine = kwEngine();
    const KWEngineColor color(look.color);
    return kwSetAnnotRect(annot, box, object)
        && engine->annot_set_object_font(annot, look.font.family().toUtf8().constData(), object) == KWPW_OK
        && engine->annot_set_object_text(annot, line.toUtf8().constData(), object) == KWPW_OK
        && engine->annot_set_object_font_size(annot, float(look.font.pointSizeF()), object) == KWPW_OK
        && engine->annot_set_object_font_weight(annot, look.font.bold() ? 900 : 400, object) == KWPW_OK
        && engine->annot_set_object_italic(annot, look.font.italic(), object) == KWPW_OK
        && engine->annot_set_object_fill_color(annot, color.parts, 3, object) == KWPW_OK;
}

bool KWAnnotLines::write(kwpw_annot *annot, const QRectF &box, const QRectF &frame) const
{
    const kwpw_ops *engine = kwEngine();
    const double height = metricsOf(font).height() + lead;
    // A first object that is text takes the first line; if it is something else, it stays and a
    // new object is added. The loop sets object back to 0, so later lines get objects of their
    // own.
    int object = kwAnnotObjects(annot).value(0); // a new one has its first
    object = kwIsText(annot, object) ? object : 0;
    for (int i = 0; i < lines.size(); ++i, object = 0) {
        if (!object && engine->annot_add_object(annot, "TextObject", &object) != KWPW_OK)
            return false;
        if (!writeLine(annot, object, *this, lines[i], box)
            || (alpha >= 0 && engine->annot_set_object_alpha(annot, alpha, object) != KWPW_OK))
            return false;
        // All lines share box as their rectangle, and this position sets them apart. With a frame
        // top of 100 and a height of 20, the third line starts at 100 + 5 + 2 * 20 = 145.
        const double top = frame.top() + margin.y() + i * height;
        const double place[] = { frame.left() + margin.x(), top, frame.right() - margin.x(), top };
        engine->annot_set_object_text_position(annot, place, lines[i].isRightToLeft() ? 4 : 2, object);
    }
    return true;
}

// The last path may be a frame that is drawn around the texts, seen or not.
struct Frame {
    int object = 0;
    QRectF rect;
};

// Takes a path as triples of a letter and two numbers: "M 0 0 L 10 0 L 10 5 L 0 5" gives a
// rectangle of 10 by 5. Another letter in a triple, a point more than about 0.1 away from the
// corners' edges, or a count other than 4 or 5 points gives a null one. One or two tokens left
// over at the end are ignored.
static QRectF rectangleOf(const QStringList &path)
{
    QPolygonF points;
    for (int i = 0; i + 2 < path.size(); i += 3) {
        if (path[i] != QLatin1String(i ? "L" : "M"))
            return QRectF();
        points.append({ path[i + 1].toDouble(), path[i + 2].toDouble() });
    }
    const QRectF all = points.boundingRect();
    const auto isOneOf = [](double value, double a, double b) {
        return qMin(qAbs(value - a), qAbs(value - b)) < 0.1;
    };
    for (QPointF point : qAsConst(points)) {
        if (!isOneOf(point.x(), all.left(), all.right()) || !isOneOf(point.y(), all.top(), all.bottom()))
            return QRectF();
    }
    return points.size() == 4 || points.size() == 5 ? all : QRectF();
}

static Frame frameOf(kwpw_annot *annot, const QRectF &box)
{
    Frame frame = { 0, box };
    for (int object : kwAnnotObjects(annot)) {
        const QString path = takeText(kwEngine()->annot_get_object_path(annot, object));
        const QRectF rect = rectangleOf(path.split(QLatin1Char(' '), Qt::SkipEmptyParts));
        // Each path replaces what an earlier one set, so a last path that is no rectangle brings
        // back box with object 0: no frame to redraw.
        if (!path.isEmpty())
            frame = rect.isEmpty() ? Frame{ 0, box } : Frame{ object, rect };
    }
    return frame;
}

// The frame is found before the texts are cleared, and write() comes last. The room never shrinks
// below the old frame. Example: a frame 100 wide at 500 on a page 595 wide, with text that needs
// 130, moves to 465; box then runs from 465 to 600 and covers the old place too.
bool KWAnnotLines::rewrite(kwpw_annot *annot, const QSizeF &page) const
{
    const kwpw_ops *engine = kwEngine();
    const QRectF before = kwAnnotRect(annot);
    if (lines.isEmpty() || before.isEmpty())
        return false;
    const Frame frame = frameOf(annot, before);
    const QRectF needed = kwOnPage({ frame.rect.topLeft(), size().expandedTo(frame.rect.size()) }, page);
    const QRectF box = before | needed;
    if (engine->annot_clear_text(
            annot, float(box.left()), float(box.top()), float(box.right()), float(box.bottom()))
        != KWPW_OK)
        return false;
    // Without a frame object, or with room enough already, the path stays untouched.
    if (frame.object && needed != frame.rect
        && (!kwSetAnnotRect(annot, box, frame.object)
            || engine->annot_set_object_path(annot, kwFrameOutline(needed).path.constData(), frame.object)
                != KWPW_OK))
        return false;
    return write(annot, box, needed);
}

KWAnnotLines kwAnnotLines(kwpw_document *document, kwpw_annot *annot)
{
    const kwpw_ops *engine = kwEngine();
    KWAnnotLines text;
    const float points = engine->annot_get_font_size(annot);
    // Written as a negation so that NaN is turned away as well; the caller then gets a record
    // without lines, which rewrite() refuses.
    if (!(points > 0))
        return text;
    text.lines = takeText(engine->annot_get_lines(annot)).split(QLatin1Char('\n'));
    if (kwpw_font *font = engine->annot_get_font(annot))
        text.font.setFamily(QString::fromUtf8(engine->font_get_family(document, font)));
    text.font.setPointSizeF(double(points));
    text.font.setItalic(engine->annot_get_italic(annot) == 1);
    text.font.setBold(engine->annot_get_font_weight(annot) > 500);
    // The first text object speaks for all lines in colour and opacity. Opaque black stands if the
    // engine fills in no colour.
    for (int object : kwAnnotObjects(annot)) {
        if (!kwIsText(annot, object))
            continue;
        float color[4] = { 0, 0, 0, 1 };
        engine->annot_get_object_fill_color(annot, color, nullptr, object);
        text.color = kwQtColor(color);
        text.alpha = engine->annot_get_object_alpha(annot, object);
        break;
    }
    return text;
}
