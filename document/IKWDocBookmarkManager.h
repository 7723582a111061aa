/*
 * Reaches a document's bookmarks by index or by name and hands out pointers, through which a
 * single one is then read or changed.
 */
#ifndef DOCUMENT_IKWDOCBOOKMARKMANAGER_H
#define DOCUMENT_IKWDOCBOOKMARKMANAGER_H

#include "base/KWExport.h"
#include <QObject>
#include <QPoint>
#include <QString>

// Enough for pointers; whoever calls into a bookmark must include its own header.
class IKWDocBookmark;

// The bookmarks of a document.
class KW_EXPORT IKWDocBookmarkManager : public QObject {
    Q_OBJECT
public:
    explicit IKWDocBookmarkManager(QObject *parent)
        : QObject(parent)
    {
    }

    virtual int bookmarkCount() = 0;
    virtual IKWDocBookmark *bookmark(int index) = 0;
    virtual IKWDocBookmark *findBookmark(const QString &name) = 0;
    // index -1 appends; null for a name in use
    virtual IKWDocBookmark *addBookmark(int index, int page, const QString &name, QPoint position) = 0;
    virtual bool deleteBookmark(int index) = 0;
};

#endif
