/*
 * Copies the engine's linked lists of actions into stActionInfo records, for a point, a page, an
 * outline entry or the opening of the document. Most calls fetch a list and hand it to readAll(),
 * which filters it, turns each entry into a record with read() and releases the list. hasAction()
 * and pageLinks() walk and release theirs themselves. An action that leads to an attachment takes
 * a further step in readAttachment(). extractFile() works from a finished record alone, after the
 * list is gone.
 */
#include "document/fixed/KWDocActionManager.h"

#include <algorithm>

#include "base/KWLog.h"
#include "base/KWText.h"
#include "document/fixed/KWDocOutline.h"
#include "document/fixed/KWFixedDocument.h"
#include "document/model/KWExtractedFile.h"

// The edges are left, top, right and bottom: 10, 20, 110, 50 make a place at (10, 20), 100 wide
// and 30 high.
static QRectF toRect(const int edges[4])
{
    return QRectF(edges[0], edges[1], edges[2] - edges[0], edges[3] - edges[1]);
}

// The action's areas, or, when it has none, the object that carries it.
static QVector<QRectF> areasOf(kwpw_actions *action)
{
    const kwpw_ops *engine = kwEngine();
    int count = 0, edges[4];
    QVector<QRectF> areas;
    engine->action_area_count(action, &count);
    if (count == 0 && engine->action_get_rect(action, edges) == KWPW_OK)
        areas.append(toRect(edges));
    // An area that the engine fails to give is left out; the others still count.
    for (int i = 0; i < count; ++i)
        if (engine->action_area_get(action, i, edges) == KWPW_OK)
            areas.append(toRect(edges));
    return areas;
}

static bool contains(kwpw_actions *action, const QPointF &point)
{
    const QVector<QRectF> areas = areasOf(action);
    // One area is enough, and QRectF counts a point on its edge as inside.
    return std::any_of(areas.begin(), areas.end(), [&](const QRectF &area) { return area.contains(point); });
}

KWDocActionManager::KWDocActionManager(KWFixedDocument *document)
    : IKWDocActionManager(document)
    , m_document(document)
{
}

bool KWDocActionManager::hasAction(double x, double y, int page)
{
    const kwpw_ops *engine = kwEngine();
    kwpw_actions *actions = engine->page_get_click_actions(m_document->d->getPageData(page));
    bool found = false;
    for (kwpw_actions *action = actions; action && !found; action = engine->actions_next(action))
        found = contains(action, QPointF(x, y));
    // The release gets the head of the list, which is why the walk above moves a pointer of its
    // own.
    engine->document_release_actions(actions);
    return found;
}

QList<stActionInfo> KWDocActionManager::getAction(double x, double y, int page)
{
    KW_DEBUG(KWLogAction, QStringLiteral("getAction(%1,%2,%3)").arg(x).arg(y).arg(page));
    const QPointF point(x, y);
    return readAll(kwEngine()->page_get_click_actions(m_document->d->getPageData(page)), &point);
}

QList<stActionInfo> KWDocActionManager::getDocOpenAction()
{
    KW_DEBUG(KWLogAction, QStringLiteral("getDocOpenAction()"));
    return readAll(kwEngine()->document_get_do_actions(m_document->d->handle()), nullptr);
}

QList<stActionInfo> KWDocActionManager::getPageOpenAction(int page)
{
    KW_DEBUG(KWLogAction, QStringLiteral("getPageOpenAction(%1)").arg(page));
    // Held until the return, and so for as long as readAll() walks the list.
    KWDocumentUse use(m_document->d);
    if (!use)
        return {};
    return readAll(kwEngine()->page_get_open_actions(m_document->d->getPageData(page)), nullptr);
}

QVector<stPageLink> KWDocActionManager::pageLinks(int page)
{
    const kwpw_ops *engine = kwEngine();
    KWDocumentUse use(m_document->d);
    kwpw_page *data = use ? m_document->d->getPageData(page) : nullptr;
    kwpw_actions *actions = data ? engine->page_get_click_actions(data) : nullptr;
    QVector<stPageLink> links;
    for (kwpw_actions *action = actions; action; action = engine->actions_next(action))
        links.append({ areasOf(action), read(action) });
    engine->document_release_actions(actions);
    return links;
}

QList<stActionInfo> KWDocActionManager::getOulineAction(IKWDocOutline *outline)
{
    KW_DEBUG(KWLogAction, QStringLiteral("getOulineAction()"));
    KWDocOutline *entry = qobject_cast<KWDocOutline *>(outline);
    // qobject_cast gives null both for a null outline and for one of another class.
    if (!entry || !entry->item())
        return {};
    QList<stActionInfo> list = readAll(
        kwEngine()->outline_get_actions(m_document->d->handle(), entry->item()), nullptr);
    if (list.isEmpty() && entry->page() > 0) { // PDF: a place without an action
        stActionInfo info;
        info.type = PlaceAction;
        info.destType = QStringLiteral("XYZ");
        info.page = entry->page();
        // Only the position is of use: a default QSizeF is invalid, -1 by -1.
        info.rect = QRectF(entry->position(), QSizeF());
        list.append(info);
    }
    return list;
}

QList<stActionInfo> KWDocActionManager::readAll(kwpw_actions *actions, const QPointF *point)
{
    const kwpw_ops *engine = kwEngine();
    QList<stActionInfo> list;
    for (kwpw_actions *action = actions; action; action = engine->actions_next(action)) {
        const int type = engine->action_get_type(action);
        // The range rests on the order of the engine's numbers, so a kind placed between the two
        // ends would pass as well. Without a point, every action in the range is taken, wherever
        // it lies.
        if (type >= KWPW_ACTION_GOTO && type <= KWPW_ACTION_MOVIE && (!point || contains(action, *point)))
            list.append(read(action));
    }
    // The records hold copies of the texts and bytes, so they outlast the list.
    engine->document_release_actions(actions);
    return list;
}

stActionInfo KWDocActionManager::read(kwpw_actions *action)
{
    const kwpw_ops *engine = kwEngine();
    stActionInfo info;
    const char *text = nullptr;
    const void *data = nullptr;
    int length = 0;
    // A call that fails leaves its case before the type is set, so the record goes back with the
    // type it began with.
    switch (engine->action_get_type(action)) {
    case KWPW_ACTION_GOTO: {
        int page = 0, edges[4] = {};
        float zoom = 0;
        const char *bookmark = nullptr;
        if (engine->action_get_goto(action, &text, &page, edges, &zoom, &bookmark) != KWPW_OK)
            break;
        // A bookmark wins over a place: the record then carries its name, and page, edges and zoom
        // are dropped.
        info.type = bookmark ? BookmarkAction : PlaceAction;
        info.name = QString::fromUtf8(bookmark);
        if (bookmark)
            break;
        info.destType = QString::fromUtf8(text);
        info.page = page;
        info.rect = toRect(edges);
        info.zoom = zoom;
        break;
    }
    case KWPW_ACTION_GOTOA:
        readAttachment(action, &info);
        break;
    case KWPW_ACTION_URI:
        if (engine->action_get_uri(action, &text) != KWPW_OK)
            break;
        info.type = AddressAction;
        info.name = QString::fromUtf8(text);
        break;
    case KWPW_ACTION_SOUND:
        if (engine->action_get_sound(action, &data, &length, nullptr, nullptr, nullptr, &text) == KWPW_OK)
            info.type = SoundAction;
        break;
    case KWPW_ACTION_MOVIE:
        if (engine->action_get_movie(action, &data, &length, nullptr, &text) == KWPW_OK)
            info.type = MovieAction;
        break;
    }
    // Both kinds fill text, data and length alike. Given a length, QByteArray copies the bytes,
    // zeros among them. The name goes through safeFileName() because extractFile() may later pass
    // it on for writing.
    if (info.type == SoundAction || info.type == MovieAction) {
        info.name = safeFileName(QString::fromUtf8(text));
        info.data = QByteArray(static_cast<const char *>(data), length);
    }
    return info;
}

void KWDocActionManager::readAttachment(kwpw_actions *action, stActionInfo *info)
{
    const kwpw_ops *engine = kwEngine();
    kwpw_document *document = m_document->d->handle();
    int id = 0;
    if (engine->action_get_gotoa(action, &id, nullptr) != KWPW_OK)
        return;
    // Set before the attachment is looked up: when there is none, the record still says
    // AttachmentAction, without name or data.
    info->type = AttachmentAction;
    kwpw_attachment *attachment = engine->document_get_attachment_by_id(document, id);
    if (!attachment)
        return;
    info->name = attachmentFileName(document, attachment);
    void *data = nullptr;
    int length = 0;
    engine->attachment_get_data(document, attachment, &data, &length);
    info->data = takeBytes(data, length);
    engine->attachment_release(document, attachment);
}

QString KWDocActionManager::extractFile(const stActionInfo &action)
{
    // When mayLeave() says no, nothing is written and the caller gets a null string.
    return m_document->mayLeave() ? writeExtractedFile(action.name, action.data) : QString();
}
