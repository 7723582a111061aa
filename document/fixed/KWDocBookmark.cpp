/*
 * Keeps a copy of one engine bookmark, so that the getters answer without the engine. A change
 * goes to the engine first; only if that succeeds is the copy updated and the document told. After
 * letGo() the copy can still be read, but each change returns false.
 */
#include "document/fixed/KWDocBookmark.h"

#include "base/KWLog.h"
#include "document/fixed/KWFixedDocument.h"

KWDocBookmark::KWDocBookmark(KWFixedDocument *document, kwpw_bookmark *item, QObject *parent)
    : IKWDocBookmark(parent)
    , m_document(document)
    , m_item(item)
{
    read();
}

void KWDocBookmark::read()
{
    if (!m_item)
        return;
    const kwpw_ops *engine = kwEngine();
    kwpw_document *document = m_document->d->handle();
    m_name = takeText(engine->bookmark_get_name(document, m_item));
    m_destType = takeText(engine->bookmark_get_dest_type(document, m_item));
    int page = 0, x = 0, y = 0;
    // If the engine gives no destination, the earlier values stay; at the first read these are
    // page 1 and the point (0,0).
    if (engine->bookmark_get_dest(document, m_item, &page, &x, &y) == KWPW_OK) {
        m_page = page;
        m_position = QPoint(x, y);
    }
    float zoom = 0;
    if (engine->bookmark_get_dest_extent(document, m_item, &zoom, &x, &y) == KWPW_OK) {
        m_zoom = zoom;
        m_destCorner = QPoint(x, y);
    }
}

bool KWDocBookmark::rename(const QString &name)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("rename%1").arg(kwLengthOf(name)));
    if (!m_item || name.isEmpty()
        || kwEngine()->bookmark_rename(m_document->d->handle(), m_item, name.toUtf8().constData()) != KWPW_OK)
        return false;
    m_name = name;
    m_document->contentChanged();
    return true;
}

bool KWDocBookmark::relocate(int page, int x, int y)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("relocate(%1,QPOint(%2,%3))").arg(page).arg(x).arg(y));
    if (!m_item || kwEngine()->bookmark_set_dest(m_document->d->handle(), m_item, page, x, y) != KWPW_OK)
        return false;
    m_page = page;
    // The corner moves by the same distance as the position, so this must run before m_position
    // changes. From position (10,20) with corner (110,220), a move to (30,50) gives the corner
    // (130,250).
    m_destCorner += QPoint(x, y) - m_position;
    m_position = QPoint(x, y);
    m_document->contentChanged();
    return true;
}

bool KWDocBookmark::removeFromDocument()
{
    if (!m_item || kwEngine()->document_delete_bookmark(m_document->d->handle(), m_item) != KWPW_OK)
        return false;
    // Let go before the document announces the change, so that nobody reached by it can use the
    // deleted item.
    letGo();
    m_document->contentChanged();
    return true;
}
