#ifndef DOCUMENT_OFD_KWDOCBOOKMARKMANAGER_OFD_H
#define DOCUMENT_OFD_KWDOCBOOKMARKMANAGER_OFD_H

#include <QList>

#include "document/IKWDocBookmarkManager.h"

class KWDocBookmark_Ofd;
class KWDocument;

// Reads the bookmarks when they are first asked for, and anew after the document showed another content.
class KWDocBookmarkManager_Ofd : public IKWDocBookmarkManager {
    Q_OBJECT
public:
    explicit KWDocBookmarkManager_Ofd(KWDocument *document);

    int bookmarkCount() override { return list().size(); }
    IKWDocBookmark *bookmark(int index) override;
    IKWDocBookmark *findBookmark(const QString &name) override;
    IKWDocBookmark *addBookmark(int index, int page, const QString &name, QPoint position) override;
    bool deleteBookmark(int index) override;

private:
    QList<KWDocBookmark_Ofd *> &list();
    void refresh(int firstPage); // those that lie there or behind: the pages have other numbers

    KWDocument *m_document;
    QList<KWDocBookmark_Ofd *> m_bookmarks;
    bool m_loaded = false;
};

#endif
