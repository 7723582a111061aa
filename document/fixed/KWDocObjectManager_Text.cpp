// Text objects: read as runs of characters with their places, and written from such runs.
#include "document/fixed/KWDocObjectManager.h"

#include <cmath>

#include <QFontMetricsF>
#include <QHash>
#include <QRegularExpression>
#include <QTransform>

#include "document/fixed/KWFixedDocument.h"
#include "document/fixed/KWShownFaces.h"
#include "document/KWShownFont.h"

using namespace ObjectProperty;

// At 96 px to 72 points, 12 points are 16 px.
static double emOf(const QFont &font) { return font.pointSizeF() * 96 / 72; } // px

static QTransform turnedBy(const stTextObjectInfo &info)
{
    return QTransform().rotate(double(info.rotation));
}

// Where the font puts the characters of a line that begins at the top left of its rectangle. A spacing of 0
// is the font's own, as of 100 percent.
static QVector<QPointF> originsOf(const stTextObjectInfo &info)
{
    // Each character is measured alone at this size and scaled down. At 12 points the scale is 16
    // / 1000, so an advance of 500 becomes 8 px, and 8.8 with a spacing of 110 percent. The result
    // has one place more than there are characters, the last being the end of the line.
    const int fine = 1000; // px, at which no hinting shows
    QFont font = shownFont(info.font);
    const double spacing = font.letterSpacing() > 0 ? font.letterSpacing() / 100 : 1;
    font.setPixelSize(fine);
    // The spacing is multiplied in by hand below, so the font that measures must not add it too.
    font.setLetterSpacing(QFont::PercentageSpacing, 100);
    const QFontMetricsF metrics(font);
    const double scale = emOf(info.font) / fine;
    // Origins lie on the baseline, which is the ascent below the top of the rectangle.
    QPointF place(info.rect.left(), info.rect.top() + metrics.ascent() * scale);
    QVector<QPointF> origins = { place };
    // Goes by code points, so that a character made of two QChars gets one origin and not two.
    for (uint code : info.text.toUcs4()) {
        place.rx() += metrics.horizontalAdvance(QString::fromUcs4(&code, 1)) * scale * spacing;
        origins.append(place);
    }
    return origins;
}

// What the letters need, with room for accents and tails.
static QRectF boundsOf(const stTextObjectInfo &info)
{
    const double em = emOf(info.font);
    const QTransform turn = turnedBy(info);
    // A thin strip from 0.95 em above the baseline to 0.25 em below it, turned like the text. With
    // an em of 16 px it reaches from -15.2 to 4. The strips at all places together make the
    // bounds.
    const QRectF ends = turn.mapRect(QRectF(0, -0.95 * em, 0.01 * em, 1.2 * em));
    QVector<QPointF> places = info.origins;
    // Needs at least two origins, the last being the end of the text; writeText sees to that.
    const QPointF end = places.takeLast(), along = turn.map(QPointF(1, 0));
    const double width = QPointF::dotProduct(
        end - places.last(), along); // none: in a column it is the next letter
    // The last letter has no follower to mark its far side, so a place is added at its width along
    // the line, or at one em where the width is unknown.
    places.append(places.last() + along * (width > 0.01 * em ? width : em));
    QRectF bounds;
    for (const QPointF &place : qAsConst(places))
        bounds |= ends.translated(place);
    return bounds;
}

bool KWDocObjectManager::addText(int page, const stTextObjectInfo &info)
{
    QVector<int> ids;
    return writeText(page, info, &ids) && changed(KWPW_OK);
}

// Writes one text as one or more objects, split where the source's font lacks characters, and adds
// their IDs to ids. On failure it deletes what it added itself and leaves earlier IDs alone. It
// does not report the change; its callers do.
bool KWDocObjectManager::writeText(int page, stTextObjectInfo info, QVector<int> *ids)
{
    const QVector<uint> codes = info.text.toUcs4();
    if (codes.isEmpty())
        return false;
    // Origins are kept only if there is one for each character and one for the end. Edited text
    // seldom fits that and is laid out anew.
    if (info.origins.size() != codes.size() + 1)
        info.origins = originsOf(info);
    // An objectId of 0 means text without a source, to be written as a new object.
    kwpw_object *source = info.objectId ? objectById(page, info.objectId) : nullptr;
    const stTextObjectInfo before = formatOf(source);
    const bool sameFont = source && before.font.family() == info.font.family()
        && before.font.bold() == info.font.bold() && before.font.italic() == info.font.italic();
    // A document's own font has few characters, often just those that it showed.
    QVector<uint> lacking;
    if (sameFont)
        lacking = takeText(kwEngine()->object_lacks(source, info.text.toUtf8().constData())).toUcs4();
    const int count = ids->size();
    const bool changes = changesShape(info.text);
    for (int from = 0, to; from < codes.size(); from = to) {
        // The engine's answer is read by position, with a blank for a character that the font has.
        // For "abc" and an answer of " b", a and c keep the font and b gets another, which makes
        // three runs. Text that changes shape is not split: one lacking character moves all of it
        // to the other font.
        const auto lacks = [&](int place) { // one font shapes a whole line
            return changes ? !lacking.isEmpty() : lacking.value(place, ' ') != ' ';
        };
        for (to = from + 1; to < codes.size() && lacks(to) == lacks(from); ++to) { }
        stTextObjectInfo part = info;
        part.text = QString::fromUcs4(codes.constData() + from, to - from);
        // One origin more than the run has characters, so that it ends where the next one begins.
        part.origins = info.origins.mid(from, to - from + 1);
        if (writeRun(page, part, sameFont && !lacks(from), ids))
            continue;
        deleteByIds(page, ids->mid(count));
        ids->resize(count);
        return false;
    }
    return true;
}

// Makes one object, as a copy of the source if there is one, and changes just what differs from
// it. Its ID is added only when all steps worked; otherwise the object is deleted.
bool KWDocObjectManager::writeRun(int page, const stTextObjectInfo &info, bool keepFont, QVector<int> *ids)
{
    const kwpw_ops *engine = kwEngine();
    // Looked up anew for each run, as the object added by the run before has ended the engine's
    // lists.
    kwpw_object *source = info.objectId ? objectById(page, info.objectId) : nullptr;
    // What is typed is written as it is read, whichever text it took its looks from.
    kwpw_object *const latest = ids->isEmpty() ? nullptr : objectById(page, ids->last());
    kwpw_object *object = source ? engine->object_copy(source, latest)
                                 : engine->page_create_object(pageData(page), KWPW_OBJECT_TEXT);
    if (!object)
        return false;
    const QFont &font = info.font;
    const stTextObjectInfo before = formatOf(source);
    const bool showsNothing = source && !before.color.isValid() // what is typed is seen
        && !objectProperty(source, StrokeColor).isValid();
    // Runs the steps only if something differs, and counts as done if nothing does. The chain
    // stops at the first failure.
    const auto set = [&](bool differs, const auto &steps) { return !differs || steps() == KWPW_OK; };
    const bool done = set(!keepFont, [&] {
        engine->object_set_italic(object, font.italic());
        engine->object_set_weight(object, font.bold() ? 700 : 400);
        return engine->object_set_font(
            object, font.family().toUtf8().constData(), "", font.bold(), font.italic());
    }) && set(!source || std::abs(font.pointSizeF() - before.font.pointSizeF()) > 0.01, [&] {
        return engine->object_set_font_size(object, float(font.pointSizeF()));
    }) && set(!source || info.color != before.color || showsNothing, [&] {
        // Text without a colour becomes black here, as does a copy of a source that has neither
        // fill nor stroke. A source with just a stroke stays an outline as long as the colour is
        // unchanged.
        const QColor color = info.color.isValid() ? info.color : QColor(Qt::black);
        return setObjectProperty(object, FillColor, color) ? KWPW_OK : KWPW_FAILED;
    });
    if (!source) // its letters stand upright on the sheet, which itself may be turned
        engine->object_rotate(object, info.rotation - engine->object_get_rotation(object));
    const QRectF bounds = boundsOf(info);
    QVector<float> origins;
    // The engine takes the origins as one row of x and y in turn, the end of the text included.
    for (const QPointF &origin : info.origins)
        origins << float(origin.x()) << float(origin.y());
    if (done
        && engine->object_set_boundary(object, float(bounds.left()), float(bounds.top()),
               float(bounds.right()), float(bounds.bottom()))
            == KWPW_OK
        && engine->object_set_glyphs(object, info.text.toUtf8().constData(), origins.constData())
            == KWPW_OK) {
        ids->append(engine->object_id(object));
        return true;
    }
    engine->object_delete(object);
    return false;
}

// Writes the new texts while the old ones still stand, since they are copied from these, then
// hands on the tags and deletes the old ones. If a text fails, the new ones go and the old ones
// stay.
bool KWDocObjectManager::replaceText(int page, int index, const QList<stTextObjectInfo> &texts)
{
    if (texts.isEmpty())
        return clearObject(page, index);
    // The old text goes when the new one stands.
    QVector<int> oldIds, newIds;
    Heirs heirs;
    // IDs are noted and not handles, because writing the new texts ends this chain.
    for (auto *child = firstChild(page, index); child; child = kwEngine()->object_next_child(child))
        oldIds.append(kwEngine()->object_id(child));
    if (oldIds.isEmpty())
        return false;
    for (const stTextObjectInfo &text : texts) {
        const int count = newIds.size();
        if (!writeText(page, text, &newIds)) {
            deleteByIds(page, newIds);
            return false;
        }
        // If text 7 is written as 12 and 13, heirs[7] holds both.
        heirs[text.objectId] += newIds.mid(count);
    }
    // Must come before the deletion, while the old object can still be found. An old text without
    // heirs passes on an empty list.
    for (int id : qAsConst(oldIds))
        kwEngine()->object_hand_on_tags(objectById(page, id), heirs[id].constData(), heirs[id].size());
    // Noted only within a step, for takeBackStep to hand the tags back.
    if (!m_heirs.isEmpty())
        m_heirs.last() = heirs;
    // Told before the old texts go, as the new ones already stand even if a deletion fails.
    changed(KWPW_OK);
    return deleteByIds(page, oldIds);
}

// Before the old texts stand there again.
void KWDocObjectManager::handBackTags(int page)
{
    const Heirs heirs = m_heirs.isEmpty() ? Heirs() : m_heirs.takeLast();
    for (auto old = heirs.cbegin(); old != heirs.cend(); ++old)
        for (int i = 0; i < old->size(); ++i)
            kwEngine()->object_hand_on_tags(objectById(page, old->at(i)), &old.key(), i == 0);
}

// Gathers the block's characters into runs, a new one beginning wherever the object ID changes.
// Each run has the format of its object, and its origins follow the rule that writeText checks.
// Characters without a known place are left out.
QList<stTextObjectInfo> KWDocObjectManager::textObjects(int page, int index)
{
    const kwpw_ops *engine = kwEngine();
    kwpw_block *block = this->block(page, index);
    QList<stTextObjectInfo> runs;
    kwpw_char *characters = engine->object_chars(block);
    for (kwpw_char *item = characters; item; item = engine->object_next_char(item)) {
        stTextChar character;
        float left = 0, top = 0, width = 0, height = 0, origin[2] = {};
        if (engine->text_glyph_geometry(
                pageData(page), item, &character.code, &left, &top, &width, &height, &character.objectId)
                != KWPW_OK
            || engine->text_glyph_baseline(pageData(page), item, origin) != KWPW_OK)
            continue;
        character.page = page;
        character.rect = QRectF(double(left), double(top), double(width), double(height));
        if (runs.isEmpty() || runs.last().objectId != character.objectId)
            runs.append(formatOf(engine->object_find_child(block, character.objectId)));
        stTextObjectInfo &run = runs.last();
        character.index = run.characters.size();
        run.characters.append(character);
        run.text += QString::fromUcs4(reinterpret_cast<const uint *>(&character.code), 1);
        // Drops the provisional end before the next origin and end are added. Letters 8 and 5 px
        // wide starting at 0 give 0, 8 and then 0, 8, 13.
        if (!run.origins.isEmpty())
            run.origins.removeLast();
        const QPointF place = { double(origin[0]), double(origin[1]) };
        // True from about 45 degrees off the horizontal, so for text turned by 90 or 270. The line
        // then runs along the height of the character's box.
        const bool upright = std::abs(std::sin(double(run.rotation) * M_PI / 180)) > 0.7;
        const double advance = upright ? character.rect.height() : character.rect.width();
        run.origins << place << place + turnedBy(run).map(QPointF(advance, 0));
    }
    // Dropped only now, as the loop goes from one item of this list to the next.
    engine->object_drop_chars(characters);
    return runs;
}

// Null gives a default description, whose objectId of 0 marks it as without a source.
stTextObjectInfo KWDocObjectManager::formatOf(kwpw_object *object)
{
    const kwpw_ops *engine = kwEngine();
    kwpw_document *document = m_document->d->handle();
    stTextObjectInfo info;
    if (!object)
        return info;
    // "ABCDEF+Nimbus-BoldItalic" is a part of the family Nimbus, and so is "Nimbus-BoldMT".
    static const QRegularExpression markOfSubset(QStringLiteral("^[A-Z]{6}\\+"));
    static const QRegularExpression styles(
        QStringLiteral("[-, ]+(Bold|Black|Italic|Oblique|Regular)+(MT|-\\w*)?$"));
    kwpw_font *font = engine->object_get_font(object);
    // The mark of a subset goes first, then the style words are read from the name, and only then
    // removed from it. "ABCDEF+Nimbus-BoldItalic" yields "-BoldItalic", so bold and italic, and
    // leaves "Nimbus".
    QString family = QString::fromUtf8(engine->font_get_family(document, font)).remove(markOfSubset);
    const QString style = QString::fromUtf8(engine->font_get_style(document, font))
        + styles.match(family).captured();
    const auto says = [&style](const char *word) { return style.contains(QLatin1String(word)); };
    family.remove(styles);
    // compare gives 0 for equal names, so simsun in any case takes the second branch.
    info.font.setFamily(
        family.compare(QLatin1String("simsun"), Qt::CaseInsensitive) ? family : QStringLiteral("宋体"));
    // Qt refuses a point size of 0 or less, hence the lower limit.
    info.font.setPointSizeF(qMax(0.1, double(engine->object_get_font_size(object))));
    // Bold may show in the name, in the font's style or in the object's weight; any one is enough,
    // and likewise for italic.
    info.font.setBold(says("Bold") || says("Black") || engine->object_get_weight(object) > 400);
    info.font.setItalic(says("Italic") || says("Oblique") || engine->object_get_italic(object) == 1);
    info.lineWidth = engine->object_get_line_width(object);
    info.color = objectProperty(object, FillColor).value<QColor>();
    info.rect = objectProperty(object, Bounds).toRectF();
    info.rotation = engine->object_get_rotation(object);
    info.objectId = engine->object_id(object);
    return info;
}

// Lists families in order of preference: the document's own font if it can serve, then the one
// shown in its place, then those for letters of the line that change shape.
QStringList KWDocObjectManager::shownFamilies(int page, const stTextObjectInfo &text, const QString &line)
{
    const kwpw_ops *engine = kwEngine();
    kwpw_object *object = text.objectId ? objectById(page, text.objectId) : nullptr;
    kwpw_font *font = object ? engine->object_get_font(object) : nullptr;
    QStringList families;
    const void *bytes = nullptr;
    int length = 0;
    const bool tellsShapes = !changesShape(text.text); // a document's own font knows letters one by one
    if (font && tellsShapes && !engine->font_is_system(m_document->d->handle(), font)
        && engine->font_get_data(m_document->d->handle(), font, &bytes, &length) == KWPW_OK) {
        // fromRawData copies nothing, so the array is good only as long as the engine's bytes. The
        // callback captures local variables by reference and must not be kept beyond this call.
        families << KWShownFaces::familyOf(QByteArray::fromRawData(static_cast<const char *>(bytes), length),
            line, [&](const QByteArray &name) {
                void *file = nullptr;
                int size = 0;
                engine->object_font_file(object, name.constData(), &file, &size);
                return takeBytes(file, size);
            });
    }
    families << shownFont(text.font).family();
    QVector<uint> letters = line.toUcs4();
    // Sorted, so that upper_bound can skip repeats: "abab" becomes "aabb" and each letter is
    // looked at once.
    std::sort(letters.begin(), letters.end());
    for (auto letter = letters.begin(); letter != letters.end();
         letter = std::upper_bound(letter, letters.end(), *letter))
        if (changesShape(*letter)) // in another font its neighbours would stand elsewhere
            families << shownFont(text.font, *letter).family();
    // Drops the empty names of faces that were not found. Of duplicates the first stays, which
    // keeps the order of preference.
    families.removeAll(QString());
    families.removeDuplicates();
    return families;
}
