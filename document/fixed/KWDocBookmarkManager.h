#ifndef DOCUMENT_FIXED_KWDOCBOOKMARKMANAGER_H
#define DOCUMENT_FIXED_KWDOCBOOKMARKMANAGER_H

#include <QList>

#include "document/IKWDocBookmarkManager.h"

class KWDocBookmark;
class KWFixedDocument;

// Reads the bookmarks when they are first asked for, and anew after the document showed another content.
class KWDocBookmarkManager : public IKWDocBookmarkManager {
    Q_OBJECT
public:
    explicit KWDocBookmarkManager(KWFixedDocument *document);

    int bookmarkCount() override { return list().size(); }
    IKWDocBookmark *bookmark(int index) override;
    IKWDocBookmark *findBookmark(const QString &name) override;
    IKWDocBookmark *addBookmark(int index, int page, const QString &name, QPoint position) override;
    bool deleteBookmark(int index) override;
    void follow(); // after pages came, went or moved: some took bookmarks with them

private:
    QList<KWDocBookmark *> &list();

    KWFixedDocument *m_document;
    QList<KWDocBookmark *> m_bookmarks;
    bool m_loaded = false;
};

#endif
