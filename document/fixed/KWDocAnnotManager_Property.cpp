// What single annotations say and look like.
#include "document/fixed/KWDocAnnotManager.h"

#include <QDateTime>

#include "base/KWLog.h"
#include "document/fixed/KWAnnotKinds.h"
#include "document/fixed/KWAnnotObjects.h"
#include "document/fixed/KWFixedDocument.h"

namespace {

using namespace AnnotProperty;

using ColorGetter = kwpw_result (*)(kwpw_annot *, float[4], int *, int);
using ColorSetter = kwpw_result (*)(kwpw_annot *, const float *, int, int);

// The first object of the wanted sort whose colour the engine can read speaks for the whole
// annotation; others are not compared with it. Without one the colour is invalid, which callers
// can tell from black.
QColor colorOf(kwpw_annot *annot, const QVector<int> &objects, bool ofTexts, ColorGetter get)
{
    for (int object : objects) {
        // Preset to opaque black, so a part that the getter leaves unwritten still has a defined
        // value.
        float color[4] = { 0, 0, 0, 1 };
        int count = 0;
        if (kwIsText(annot, object) == ofTexts && get(annot, color, &count, object) == KWPW_OK)
            return kwQtColor(color);
    }
    return QColor();
}

// Colours all objects of one sort, texts or shapes, and leaves the other sort alone. With no
// object of that sort nothing happens.
void setColor(
    kwpw_annot *annot, const QVector<int> &objects, bool ofTexts, ColorSetter set, const QColor &color)
{
    const KWEngineColor value(color);
    for (int object : objects)
        if (kwIsText(annot, object) == ofTexts)
            set(annot, value.parts, 4, object);
}

// Widths of 0 or less are passed over, so a text object in front does not hide the width of a path
// behind it. Found widths come back as float, the fallback as the int 0; toFloat() reads both.
QVariant lineWidthOf(kwpw_annot *annot, const QVector<int> &objects)
{
    for (int object : objects) {
        const float width = kwEngine()->annot_get_object_line_width(annot, object);
        if (width > 0)
            return width;
    }
    return 0;
}

// Turns the engine's 0 to 1 into 0 to 255, so 0.5 becomes 127.5 and is rounded to 128. A negative
// alpha is skipped, and with none left the annotation counts as opaque.
int opacityOf(kwpw_annot *annot, const QVector<int> &objects)
{
    for (int object : objects) {
        const float alpha = kwEngine()->annot_get_object_alpha(annot, object);
        if (alpha >= 0)
            return qRound(alpha * 255);
    }
    return 255;
}

} // namespace

// ---- parameters ----

QString KWDocAnnotManager::getAnnotParam(kwpw_annot *handle, const QString &name)
{
    // A null from the engine becomes an empty string. The temporary UTF-8 name lives until the
    // call is over, so its pointer is good for that long.
    return QString::fromUtf8(kwEngine()->annot_get_parameter(handle, name.toUtf8().constData()));
}

// Listeners hear nothing of this and the date stays as it is, so it also suits an annotation still
// in the making, as in addPreSealAnnot().
bool KWDocAnnotManager::setAnnotParam(kwpw_annot *annot, const QString &name, const QString &value)
{
    KW_DEBUG(KWLogAnnot, QStringLiteral("setAnnotParam(%1,%2) start").arg(name, value));
    return kwEngine()->annot_set_parameter(annot, name.toUtf8().constData(), value.toUtf8().constData())
        == KWPW_OK
        && kwEngine()->annot_notify(annot) == KWPW_OK;
}

// ---- properties ----

QVariant KWDocAnnotManager::getAnnotProperty(kwpw_annot *annot, int property)
{
    // A null handle and an unknown property both give an invalid QVariant.
    const kwpw_ops *engine = kwEngine();
    if (!annot)
        return QVariant();
    const QVector<int> objects = kwAnnotObjects(annot);
    int page = 0;
    switch (property) {
    case LineWidth:
        return lineWidthOf(annot, objects);
    case FillColor:
        return colorOf(annot, objects, false, engine->annot_get_object_fill_color);
    case StrokeColor:
        return colorOf(annot, objects, false, engine->annot_get_object_stroke_color);
    case Opacity:
        return opacityOf(annot, objects);
    case Font:
        return kwAnnotLines(m_document->d->handle(), annot).font;
    case TextColor:
        return colorOf(annot, objects, true, engine->annot_get_object_fill_color);
    case Remark:
        return QString::fromUtf8(engine->annot_get_remark(annot));
    case Creator:
        return QString::fromUtf8(engine->annot_get_creator(annot));
    case Changed:
        return changedAt(annot);
    case Kind:
        return int(kwAnnotKind(engine->annot_get_kind(annot)).type);
    case Rect:
        return kwAnnotRect(annot);
    // Asks for the visible flag that setAnnotProperty() sets. setAnnotVisable() works on another
    // one, the hidden flag, so the two can differ.
    case Visible:
        return engine->annot_is_visible(annot) == 1;
    case Page:
        engine->annot_get_page_no(annot, &page);
        return page;
    // Joined with the same character at which setAnnotProperty() splits, so text read here can be
    // written back line by line.
    case Text:
        return kwAnnotLines(m_document->d->handle(), annot).lines.join(QLatin1Char('\n'));
    default:
        return QVariant();
    }
}

// Reads the text with its font and colour, lets the caller change one of them and writes the whole
// back, so the rest stays as it was.
bool KWDocAnnotManager::setLines(kwpw_annot *annot, const std::function<void(KWAnnotLines *)> &change)
{
    KWAnnotLines text = kwAnnotLines(m_document->d->handle(), annot);
    if (text.lines.isEmpty())
        return false; // it is no box with text
    change(&text);
    int page = 0;
    kwEngine()->annot_get_page_no(annot, &page);
    return text.rewrite(annot, m_document->pageSize(page));
}

// Nobody's name stands alone over words that another has changed.
bool KWDocAnnotManager::addWriter(kwpw_annot *annot)
{
    // Three cases succeed without writing: no creator is known, no writer is set in the style, or
    // the writer is already in the list.
    const QString known = QString::fromUtf8(kwEngine()->annot_get_creator(annot));
    const QString writer = m_style ? m_style->creator : QString();
    // Joins the names and splits them again. With A known and B writing, the creator becomes A,
    // this character, B; the next change by B finds the name and adds nothing. Whole names are
    // compared, so Ann is not taken for Anna.
    const QChar comma(0x3001);
    return known.isEmpty() || writer.isEmpty() || known.split(comma).contains(writer)
        || kwEngine()->annot_set_creator(annot, (known + comma + writer).toUtf8().constData()) == KWPW_OK;
}

bool KWDocAnnotManager::setAnnotProperty(kwpw_annot *annot, int property, const QVariant &value)
{
    KW_DEBUG(KWLogAnnot, QStringLiteral("setAnnotProperty(%1) ").arg(property));
    const kwpw_ops *engine = kwEngine();
    if (!annot)
        return false;
    const QVector<int> objects = kwAnnotObjects(annot);
    const auto is = [](kwpw_result result) { return result == KWPW_OK; };
    // Stays true for width and colours, which go to several objects and are not checked one by
    // one.
    bool done = true;
    switch (property) {
    case LineWidth:
        for (int object : objects)
            engine->annot_set_object_line_width(annot, value.toFloat(), object);
        break;
    case FillColor:
        setColor(annot, objects, false, engine->annot_set_object_fill_color, value.value<QColor>());
        break;
    case StrokeColor:
        setColor(annot, objects, false, engine->annot_set_object_stroke_color, value.value<QColor>());
        break;
    case Opacity:
        // Bounded before dividing, so 300 counts as 255 and gives 1.0, while 128 gives about
        // 0.502. Dividing by 255.0 keeps the fraction; whole numbers would leave only 0 and 1.
        done = kwSetOpacity(annot, qBound(0, value.toInt(), 255) / 255.0);
        break;
    case Font:
        done = setLines(annot, [&](KWAnnotLines *text) { text->font = value.value<QFont>(); });
        break;
    case TextColor:
        setColor(annot, objects, true, engine->annot_set_object_fill_color, value.value<QColor>());
        break;
    case Remark:
        // The writer is added only once the remark itself is written.
        done = is(engine->annot_set_remark(annot, value.toString().toUtf8().constData())) && addWriter(annot);
        break;
    case Creator:
        done = is(engine->annot_set_creator(annot, value.toString().toUtf8().constData()));
        break;
    case Changed:
        // Whole seconds since 1970, the form in which changedAt() reads them back.
        done = is(engine->annot_set_last_mod_date(annot, value.toDateTime().toSecsSinceEpoch(), 0));
        break;
    case Rect:
        done = kwSetAnnotRect(annot, value.toRectF());
        break;
    case Visible:
        done = is(value.toBool() ? engine->annot_set_visible(annot) : engine->annot_set_invisible(annot));
        break;
    case Text:
        done = setLines(
            annot, [&](KWAnnotLines *text) { text->lines = value.toString().split(QLatin1Char('\n')); });
        done = done && addWriter(annot);
        break;
    // Leaves before the date is touched, so an unknown property changes nothing.
    default:
        return false;
    }
    // The order matters, as each step runs only if the one before succeeded. Setting the date
    // itself skips date(), which would put the present time over the value just written. Listeners
    // are told last, when the engine has taken the change in.
    return done && (property == Changed || date(annot)) && engine->annot_notify(annot) == KWPW_OK
        && changed(annot, true);
}

// With inDocument false only the signal goes out and the document is not reported as changed.
bool KWDocAnnotManager::changed(kwpw_annot *annot, bool inDocument)
{
    int page = 0;
    kwEngine()->annot_get_page_no(annot, &page);
    if (inDocument)
        m_document->contentChanged();
    emit annotChanged(page, kwAnnotKind(kwEngine()->annot_get_kind(annot)).type);
    return true;
}

bool KWDocAnnotManager::modifyAnnotPos(kwpw_annot *annot, const QVector<QPointF> &points, int page)
{
    KW_DEBUG(KWLogAnnot, QStringLiteral("modifyAnnotPos() start"));
    // Only the first and last points count, as opposite corners. Normalizing lets them come in
    // either direction: (100,80) to (40,20) gives a box at (40,20) of 60 by 60.
    if (!annot || points.size() < 2
        || !kwSetAnnotRect(annot, QRectF(points.first(), points.last()).normalized()) || !date(annot)
        || kwEngine()->annot_notify(annot) != KWPW_OK)
        return false;
    m_document->contentChanged();
    // A move is announced as an addition without a type, not through annotChanged.
    emit addAnnotSuccess(page, AnnotNone);
    KW_DEBUG(KWLogAnnot, QStringLiteral("modifyAnnotPos() end"));
    return true;
}

bool KWDocAnnotManager::setAnnotVisable(kwpw_annot *annot, bool visible)
{
    KW_DEBUG(KWLogAnnot, QStringLiteral("setAnnotVisable(%1)").arg(visible));
    if (!annot)
        return false;
    // Already as wanted: for visible true this means a hidden flag of 0. It succeeds without a
    // signal, so repeated calls do not stir the listeners.
    if (kwEngine()->annot_is_hidden(annot) == !visible)
        return true;
    const auto turn = visible ? kwEngine()->annot_show : kwEngine()->annot_hide;
    // Showing and hiding is told to listeners but does not count as a change of the document.
    return turn(annot) == KWPW_OK && changed(annot, false);
}

bool KWDocAnnotManager::setAnnotRemark(kwpw_annot *handle, const QString &remark)
{
    // Going through setAnnotProperty() also brings the writer's name, the new date and the signal.
    return setAnnotProperty(handle, Remark, remark);
}
