/*
 * Keeps one object for each bookmark the engine lists, built by list() at the first request.
 * Adding and deleting change the engine first and this list after it, while follow() brings the
 * list in line after page changes. When the document's content ends, all objects are let go and
 * the next request reads anew.
 */
#include "document/fixed/KWDocBookmarkManager.h"

#include <QSet>

#include "base/KWLog.h"
#include "document/fixed/KWDocBookmark.h"
#include "document/fixed/KWFixedDocument.h"

KWDocBookmarkManager::KWDocBookmarkManager(KWFixedDocument *document)
    : IKWDocBookmarkManager(document)
    , m_document(document)
{
    // The engine's items end with the content, so the objects lose their pointers at once. They
    // are deleted later, because a caller may still be using one.
    connect(document, &KWFixedDocument::contentEnds, this, [this] {
        for (KWDocBookmark *bookmark : m_bookmarks) {
            bookmark->letGo();
            bookmark->deleteLater();
        }
        m_bookmarks.clear();
        m_loaded = false;
    });
}

QList<KWDocBookmark *> &KWDocBookmarkManager::list()
{
    kwpw_document *document = m_document->d->handle();
    // Without a handle the list is not marked as loaded, so a request made after a document is
    // opened still reads it. The flag is needed because an empty list may also mean a document
    // with no bookmarks.
    if (m_loaded || !document)
        return m_bookmarks;
    m_loaded = true;
    const int count = kwEngine()->document_count_bookmarks(document);
    KW_DEBUG(KWLogFileOperator, QStringLiteral("bookmarkCount(%1)").arg(count));
    for (int i = 0; i < count; ++i)
        if (kwpw_bookmark *item = kwEngine()->document_get_bookmark(document, i))
            m_bookmarks.append(new KWDocBookmark(m_document, item, this));
    return m_bookmarks;
}

void KWDocBookmarkManager::follow()
{
    if (!m_loaded)
        return;
    const kwpw_ops *engine = kwEngine();
    kwpw_document *document = m_document->d->handle();
    QSet<kwpw_bookmark *> present;
    for (int i = engine->document_count_bookmarks(document) - 1; i >= 0; --i)
        present.insert(engine->document_get_bookmark(document, i));
    // Iterates over a copy, since the loop removes entries from m_bookmarks.
    const QList<KWDocBookmark *> before = m_bookmarks;
    for (KWDocBookmark *bookmark : before) {
        // Only the pointer is compared here. An item that is gone must not be passed to the engine
        // by read().
        if (present.contains(bookmark->item())) {
            bookmark->read();
            continue;
        }
        m_bookmarks.removeOne(bookmark);
        bookmark->letGo();
        bookmark->deleteLater();
    }
}

IKWDocBookmark *KWDocBookmarkManager::bookmark(int index) { return list().value(index); }

IKWDocBookmark *KWDocBookmarkManager::findBookmark(const QString &name)
{
    for (KWDocBookmark *bookmark : list())
        if (bookmark->name() == name)
            return bookmark;
    return nullptr;
}

IKWDocBookmark *KWDocBookmarkManager::addBookmark(int index, int page, const QString &name, QPoint position)
{
    KW_DEBUG(KWLogFileOperator,
        QStringLiteral("addBookmark(%1,%2,%3,QPoint(%4,%5))")
            .arg(index)
            .arg(page)
            .arg(kwLengthOf(name))
            .arg(position.x())
            .arg(position.y()));
    // The engine hands out the bookmark that has the name already.
    kwpw_bookmark *item = nullptr;
    // findBookmark() also loads the list before the engine adds the item. Were it loaded
    // afterwards, the new bookmark would be in it already and be inserted twice.
    if (name.isEmpty() || findBookmark(name)
        || kwEngine()->document_add_bookmark(
               m_document->d->handle(), page, position.x(), position.y(), name.toUtf8().constData(), &item)
            != KWPW_OK
        || !item)
        return nullptr;
    KWDocBookmark *bookmark = new KWDocBookmark(m_document, item, this);
    // -1 appends; other values are clamped. With three bookmarks, 7 becomes 3 and -5 becomes 0.
    // The engine is not told the index, so it orders this list only until the next full read.
    m_bookmarks.insert(index == -1 ? m_bookmarks.size() : qBound(0, index, m_bookmarks.size()), bookmark);
    m_document->contentChanged();
    return bookmark;
}

bool KWDocBookmarkManager::deleteBookmark(int index)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("deleteBookmark(%1)").arg(index));
    KWDocBookmark *bookmark = list().value(index);
    // value() gives null for an index out of range. If the engine refuses, the list stays as it
    // was.
    if (!bookmark || !bookmark->removeFromDocument())
        return false;
    m_bookmarks.removeAt(index);
    bookmark->deleteLater();
    return true;
}
