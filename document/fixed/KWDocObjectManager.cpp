/*
 * Lists, edits, adds and deletes the objects of a page through the engine, leaving the writing of
 * text to other methods of the class. An object is reached by its place in the page's chain of
 * blocks, by a handle or by its ID, and edits pass their result through changed, which tells the
 * document. Listing a page is costly, so the lists are kept in m_known together with the engine's
 * state number and read again when that number differs. Steps that can be taken back are bracketed
 * by beginStep and then takeBackStep or keepSteps.
 */
#include "document/fixed/KWDocObjectManager.h"

#include <cmath>

#include <QFile>
#include <QHash>

#include "base/PictureFile.h"
#include "document/BesideWindow.h"
#include "document/fixed/KWFixedDocument.h"
#include "document/fixed/KWShownFaces.h"

namespace {

using namespace ObjectProperty;

// One number is a grey and serves for all three parts: 0.5 alone gives 0.5, 0.5, 0.5, opaque. A
// fourth number is the alpha. The parts are held within 0 and 1, the range that fromRgbF accepts.
QColor colorOf(const float *color, int count)
{
    const auto part = [&](int i) { return qBound(0.0, double(color[count == 1 ? 0 : i]), 1.0); };
    return QColor::fromRgbF(part(0), part(1), part(2), count == 4 ? part(3) : 1);
}

// The four numbers are left, top, right and bottom, not a width and height: 10, 10, 30, 30 is 20
// wide and 20 high.
QRectF rectOf(const float *edges)
{
    return QRectF(QPointF(double(edges[0]), double(edges[1])), QPointF(double(edges[2]), double(edges[3])));
}

// Relies on the engine's kinds from text to path being consecutive. Text becomes 0, and a kind
// outside that range becomes 3.
int typeOf(int kind)
{
    return kind >= KWPW_OBJECT_TEXT && kind <= KWPW_OBJECT_PATH ? kind - KWPW_OBJECT_TEXT : 3;
}

// Writes the path as commands followed by their numbers, in the coordinates of the two points. 38
// is a line, 39 a closed rectangle and 40 an ellipse that fills the box between the points.
// Another shape gives an empty text, which addShape takes as a failure.
QByteArray shapePath(int shape, QPoint from, QPoint to)
{
    const auto draw = [](char command, std::initializer_list<double> numbers) {
        QByteArray text(1, command);
        for (double number : numbers)
            text += ' ' + QByteArray::number(number);
        return text + ' ';
    };
    const double x1 = from.x(), y1 = from.y(), x2 = to.x(), y2 = to.y();
    switch (shape) {
    case 38:
        return draw('M', { x1, y1 }) + draw('L', { x2, y2 });
    case 39:
        return draw('M', { x1, y1 }) + draw('L', { x2, y1 }) + draw('L', { x2, y2 }) + draw('L', { x1, y2 })
            + "C";
    case 40: {
        // For a box from 0, 0 to 20, 10 the centre is 10, 5 with radii 10 and 5. The path starts
        // at 0, 5 and its four curves lead round to that point again, so it needs no closing
        // command.
        const double x = (x1 + x2) / 2, y = (y1 + y2) / 2, rx = std::abs(x2 - x1) / 2,
                     ry = std::abs(y2 - y1) / 2;
        const double kx = rx * 0.5522848, ky = ry * 0.5522848; // a Bezier curve's quarter of a circle
        return draw('M', { x - rx, y }) + draw('B', { x - rx, y - ky, x - kx, y - ry, x, y - ry })
            + draw('B', { x + kx, y - ry, x + rx, y - ky, x + rx, y })
            + draw('B', { x + rx, y + ky, x + kx, y + ry, x, y + ry })
            + draw('B', { x - kx, y + ry, x - rx, y + ky, x - rx, y });
    }
    default:
        return QByteArray();
    }
}

} // namespace

KWDocObjectManager::KWDocObjectManager(KWFixedDocument *document)
    : IKWDocObjectManager(document)
    , m_document(document)
{
}

kwpw_page *KWDocObjectManager::pageData(int page) { return m_document->d->shownPageData(page); }

// Walks the chain from its first block, so the cost grows with the index. A negative index, or one
// past the end, gives null.
kwpw_block *KWDocObjectManager::block(int page, int index)
{
    kwpw_block *block = index < 0 ? nullptr : kwEngine()->page_first_object(pageData(page));
    for (; block && index > 0; --index)
        block = kwEngine()->object_next(block);
    return block;
}

// Searches the children of one block after another. Unlike a handle, an ID can still be looked up
// after objects were added or deleted.
kwpw_object *KWDocObjectManager::objectById(int page, int id)
{
    for (kwpw_block *block = this->block(page, 0); block; block = kwEngine()->object_next(block))
        if (kwpw_object *object = kwEngine()->object_find_child(block, id))
            return object;
    return nullptr;
}

bool KWDocObjectManager::deleteByIds(int page, const QVector<int> &ids)
{
    // Each object is looked up just before it goes, as a deletion ends the engine's lists. The
    // first failure stops the rest, and an empty list counts as success.
    return std::all_of(ids.begin(), ids.end(),
        [=](int id) { return kwEngine()->object_delete(objectById(page, id)) == KWPW_OK; });
}

// Edits end here: the document hears of them only if they succeeded. Methods that need several
// engine calls pass KWPW_OK once all of them are done.
bool KWDocObjectManager::changed(kwpw_result result)
{
    if (result == KWPW_OK)
        m_document->contentChanged();
    return result == KWPW_OK;
}

int KWDocObjectManager::objectCount(int page)
{
    return qMax(0, kwEngine()->page_object_count(pageData(page)));
}

void KWDocObjectManager::readAhead(int page)
{
    KWDocumentUse use(m_document->d);
    kwpw_page *const data = use ? pageData(page) : nullptr;
    // A copy, because the work below must not touch m_known; the result is stored when
    // workBesideWindow has returned.
    KnownPage known = m_known.value(page);
    if (!data || isCurrent(known, data))
        return;
    use.unlock();
    workBesideWindow([&] { known = readObjects(data); });
    m_known[page] = known;
}

// A drawing may have many thousands, and every click asks for them.
QVector<stPageObject> KWDocObjectManager::pageObjects(int page)
{
    KWDocumentUse use(m_document->d);
    kwpw_page *const data = use ? pageData(page) : nullptr;
    // A page not seen before gets a default entry here, whose state of 0 is never current, and so
    // is read.
    if (!isCurrent(m_known[page], data))
        m_known[page] = readObjects(data);
    return m_known[page].objects;
}

bool KWDocObjectManager::isCurrent(const KnownPage &known, kwpw_page *data)
{
    const long long state = kwEngine()->page_objects_state(data);
    // A state of 0 never counts as current, even against a stored 0.
    return state && state == known.state;
}

KWDocObjectManager::KnownPage KWDocObjectManager::readObjects(kwpw_page *data)
{
    struct Page {
        QVector<stPageObject> objects;
        QHash<kwpw_object *, int> places;
    } page;
    kwEngine()->page_object_count(data); // reads them
    // Taken before the listing, so that objects changed meanwhile would leave an older number here
    // and the page would be read again.
    const long long state = kwEngine()->page_objects_state(data);
    kwEngine()->page_list_objects(
        data,
        [](void *user, const kwpw_listed_object *object) {
            Page *page = static_cast<Page *>(user);
            // Remembers where each listed object stands by its first child, since page_find_hidden
            // reports handles and not places.
            page->places[object->first] = page->objects.size();
            // The remainder tells a slanted object from one turned by quarter turns: 90 leaves 0
            // and 89.95 leaves -0.05, both within the tolerance, while 45 is slanted.
            page->objects.append({ object->index, typeOf(object->kind), rectOf(object->rect), {},
                std::abs(std::remainder(double(object->rotation), 90)) > 0.1, object->vertical });
        },
        &page);
    kwEngine()->page_find_hidden(
        data,
        [](void *user, kwpw_object *object, const float edges[4]) {
            Page *page = static_cast<Page *>(user);
            const auto place = page->places.constFind(object);
            // Hidden parts of objects that were not listed are dropped.
            if (place != page->places.cend())
                page->objects[*place].hidden.append(rectOf(edges));
        },
        &page);
    return { page.objects, state };
}

kwpw_object *KWDocObjectManager::objectAt(int page, double x, double y)
{
    return kwEngine()->page_object_at(pageData(page), float(x), float(y));
}

kwpw_object *KWDocObjectManager::firstChild(int page, int index)
{
    return kwEngine()->object_first_child(block(page, index));
}

int KWDocObjectManager::objectType(int page, int index)
{
    return objectProperty(firstChild(page, index), Type).value<int>();
}

QRectF KWDocObjectManager::objectRect(int page, int index)
{
    kwpw_block *block = this->block(page, index);
    // This box of 20 by 20 is the answer where object_bounds fills in nothing. A missing block
    // gives an empty rectangle instead.
    float edges[4] = { 10, 10, 30, 30 };
    if (!block)
        return QRectF();
    kwEngine()->object_bounds(block, edges);
    return rectOf(edges);
}

// Only the x and y of the offset count, not its size. The caller gets the engine's own result
// code, not a bool.
int KWDocObjectManager::moveObject(int page, int index, const QRectF &offset)
{
    const kwpw_result result = kwEngine()->object_move(
        block(page, index), float(offset.x()), float(offset.y()));
    changed(result);
    return result;
}

bool KWDocObjectManager::setObjectVisible(int page, int index, bool visible)
{
    return changed(kwEngine()->object_set_visible(block(page, index), visible));
}

void KWDocObjectManager::concealObject(int page, int index)
{
    // A negative index finds no block, so a null one is passed on; such a call is also the moment
    // for KWShownFaces to forget.
    kwEngine()->page_conceal(pageData(page), block(page, index));
    if (index < 0)
        KWShownFaces::forgetEldest();
}

// Opens a step and adds an empty entry to m_heirs, which replaceText fills. Each entry is used up
// by one takeBackStep or dropped by keepSteps.
void KWDocObjectManager::beginStep(int page)
{
    kwEngine()->page_keep_content(pageData(page));
    m_heirs.append(Heirs());
}

bool KWDocObjectManager::takeBackStep(int page)
{
    // Has to come first: the tags are handed back by the new texts, which are looked up on the
    // page as it stands before the old content returns.
    handBackTags(page);
    return kwEngine()->page_end_content(pageData(page), true) == KWPW_OK;
}

void KWDocObjectManager::keepSteps(int page)
{
    kwEngine()->page_end_content(pageData(page), false);
    // The new texts stay, so none of the open steps will need its entry again.
    m_heirs.clear();
}

bool KWDocObjectManager::clearObject(int page, int index)
{
    return changed(kwEngine()->object_clear(block(page, index)));
}

bool KWDocObjectManager::deleteObject(kwpw_object *object)
{
    return changed(kwEngine()->object_delete(object));
}

bool KWDocObjectManager::mirrorObject(int page, int index, int vertical)
{
    // Works on the first child, where moving, showing and clearing take the whole block.
    return changed(kwEngine()->object_mirror(firstChild(page, index), vertical != 0));
}

QVariant KWDocObjectManager::objectProperty(kwpw_object *object, int code)
{
    const kwpw_ops *engine = kwEngine();
    // Type is answered even for a null object; any other property of it is an invalid QVariant.
    if (code == Type)
        return typeOf(object ? engine->object_kind(object) : 0);
    if (!object)
        return QVariant();
    float numbers[4] = {};
    int used = 0, count = 0;
    switch (code) {
    case LineWidth:
        return engine->object_get_line_width(object);
    case FillColor:
    case StrokeColor: {
        const auto get = code == FillColor ? engine->object_get_fill_color : engine->object_get_stroke_color;
        // A colour that is not used is reported as invalid, which is how the text methods learn
        // that letters have no fill or no stroke.
        if (get(object, &used, numbers, &count) != KWPW_OK || !used)
            return QVariant();
        return colorOf(numbers, count);
    }
    case Opacity:
        return engine->object_get_alpha(object);
    case Bounds:
        if (engine->object_get_boundary(object, numbers) != KWPW_OK)
            return QVariant();
        return rectOf(numbers);
    case Rotation:
        return engine->object_get_rotation(object);
    case Upright:
        return engine->object_get_upright(object);
    case Dash: {
        const QStringList parts = takeText(engine->object_get_dash(object)).split(QLatin1Char(' '));
        // A dash is three parts parted by single spaces; any other text counts as no dash.
        return parts.size() == 3 ? QVariant(parts) : QVariant();
    }
    default:
        return QVariant();
    }
}

// Codes without a case, Type and Upright among them, are refused. The document hears of a change
// only through changed, so a refused one leaves its status alone.
bool KWDocObjectManager::setObjectProperty(kwpw_object *object, int code, const QVariant &value)
{
    const kwpw_ops *engine = kwEngine();
    switch (code) {
    case LineWidth:
        return changed(engine->object_set_line_width(object, value.toFloat()));
    case FillColor:
    case StrokeColor: {
        const QColor color = value.value<QColor>();
        const float parts[4] = { float(color.redF()), float(color.greenF()), float(color.blueF()),
            float(color.alphaF()) };
        const auto set = code == FillColor ? engine->object_set_fill_color : engine->object_set_stroke_color;
        // An invalid colour switches the fill or stroke off through the second argument, the
        // counterpart of the flag that objectProperty reads.
        return changed(set(object, color.isValid(), parts, 4));
    }
    case Opacity:
        return changed(engine->object_set_alpha(object, value.toFloat()));
    case Bounds: {
        const QRectF rect = value.toRectF();
        return changed(engine->object_set_boundary(
            object, float(rect.left()), float(rect.top()), float(rect.right()), float(rect.bottom())));
    }
    case Stacking:
        // Any value but 0 moves the object one way, down, and 0 moves it up.
        return changed(value.toInt() ? engine->object_layer_down(object) : engine->object_layer_up(object));
    case Rotation:
        return changed(engine->object_rotate(object, value.toFloat()));
    case Dash: {
        const QVariantList parts = value.toList();
        return parts.size() == 3
            && changed(
                engine->object_set_dash(object, parts[0].toFloat(), parts[1].toFloat(), parts[2].toFloat()));
    }
    default:
        return false;
    }
}

// In px, smaller where the page has no room for it.
QRectF KWDocObjectManager::placeOfImage(QPointF position, int page, QSizeF size)
{
    const QSizeF whole = m_document->pageSize(page);
    // What is left of the page to the right of and below the position. A position on or past the
    // far edge leaves no room and gives an empty rectangle, which the callers take as a failure.
    const QSizeF room(whole.width() - position.x(), whole.height() - position.y());
    if (room.isEmpty() || size.isEmpty())
        return QRectF();
    // At 500, 100 on a page of 600 by 800 the room is 100 by 700, so an image of 200 by 100
    // shrinks to 100 by 50. A smaller image is never enlarged.
    if (size.width() > room.width() || size.height() > room.height())
        size.scale(room, Qt::KeepAspectRatio);
    return QRectF(position, size);
}

bool KWDocObjectManager::showImage(kwpw_object *object, const QString &path, const QRectF &place)
{
    const kwpw_ops *engine = kwEngine();
    QFile file(path);
    // Place and file are checked before the object is touched, so a bad picture leaves it as it
    // was.
    if (place.isEmpty() || !openPictureFile(&file) || pictureFormat(&file).isEmpty())
        return false;
    const QByteArray picture = file.readAll();
    // The boundary is set first and stays set if the image is then refused; the callers undo that.
    return engine->object_set_boundary(
               object, float(place.left()), float(place.top()), float(place.right()), float(place.bottom()))
        == KWPW_OK
        && engine->object_set_image(
               object, picture.constData(), picture.size(), float(place.width()), float(place.height()))
        == KWPW_OK;
}

bool KWDocObjectManager::addImage(QPoint position, int page, const QString &imagePath, int width, int height)
{
    const QRectF place = placeOfImage(position, page, QSizeF(width, height));
    kwpw_object *object = place.isEmpty() ? nullptr
                                          : kwEngine()->page_create_object(pageData(page), KWPW_OBJECT_IMAGE);
    if (object && showImage(object, imagePath, place))
        return changed(KWPW_OK);
    // An object without its picture must not stay on the page. The document is told nothing, as
    // the page looks as before.
    if (object)
        kwEngine()->object_delete(object);
    return false;
}

// The object stays where it is among the others, and as transparent.
bool KWDocObjectManager::replaceImage(
    kwpw_object *object, int page, const QString &imagePath, int width, int height)
{
    // Gives the top left corner for the new image, and the boundary to return to if it fails.
    const QRectF before = objectProperty(object, Bounds).toRectF();
    if (before.isEmpty())
        return false;
    if (showImage(object, imagePath, placeOfImage(before.topLeft(), page, QSizeF(width, height))))
        return changed(KWPW_OK);
    // showImage may have failed before or after it set the boundary, so it is put back only where
    // it differs.
    if (objectProperty(object, Bounds) != QVariant(before))
        kwEngine()->object_set_boundary(
            object, float(before.left()), float(before.top()), float(before.right()), float(before.bottom()));
    return false;
}

// Uses just the first and last point, and returns the new object's ID or -1. The object is deleted
// again if any step after its creation fails.
int KWDocObjectManager::addShape(const QVector<QPoint> &points, int page, int shape)
{
    if (points.isEmpty())
        return -1;
    QPoint from = points.first(), to = points.last();
    if (shape == 40) { // the centre and a point of the rim
        // From 100, 100 to 103, 104 the radius is 5, so the corners become 95, 95 and 105, 105.
        // The second corner is worked out first, because both need the centre that from still
        // holds.
        const int radius = int(std::hypot(to.x() - from.x(), to.y() - from.y()));
        to = from + QPoint(radius, radius);
        from -= QPoint(radius, radius);
    }
    // Corners are kept from lying left of or above the page.
    from = QPoint(qMax(0, from.x()), qMax(0, from.y()));
    to = QPoint(qMax(0, to.x()), qMax(0, to.y()));
    const QByteArray path = shapePath(shape, from, to);
    if (from == to || path.isEmpty())
        return -1;

    const kwpw_ops *engine = kwEngine();
    kwpw_object *object = engine->page_create_object(pageData(page), KWPW_OBJECT_PATH);
    if (!object)
        return -1;
    const int margin = 11; // for the line's width
    // A line from 100, 100 to 200, 150 gets a boundary of 89, 89 to 211, 161. The smaller and
    // larger values are picked because the points may have been drawn in any direction.
    if (engine->object_set_boundary(object, float(qMin(from.x(), to.x()) - margin),
            float(qMin(from.y(), to.y()) - margin), float(qMax(from.x(), to.x()) + margin),
            float(qMax(from.y(), to.y()) + margin))
            == KWPW_OK
        && engine->object_set_path(object, path.constData()) == KWPW_OK
        && changed(engine->object_set_line_width(object, 2)))
        return engine->object_id(object);
    engine->object_delete(object);
    return -1;
}

// Adds a rectangular path to the given object, made by the same shapePath as a drawn rectangle,
// and finishes it once its fill is set.
bool KWDocObjectManager::addCoverRect(kwpw_object *handle, int left, int top, int right, int bottom)
{
    const kwpw_ops *engine = kwEngine();
    const QByteArray path = shapePath(39, QPoint(left, top), QPoint(right, bottom));
    kwpw_object *clip = engine->object_add_path(handle, path.constData());
    if (!clip)
        return false;
    // White with an alpha of 0, so the fill of the rectangle shows nothing.
    const float clear[4] = { 1, 1, 1, 0 };
    engine->object_set_fill_color(clip, 1, clear, 4);
    return changed(engine->path_finish(clip));
}
