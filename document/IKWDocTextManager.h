#ifndef DOCUMENT_IKWDOCTEXTMANAGER_H
#define DOCUMENT_IKWDOCTEXTMANAGER_H

#include "base/KWExport.h"
#include "document/DocumentRecords.h"
#include <QObject>

// The text of the pages: reading, searching and selecting.
class KW_EXPORT IKWDocTextManager : public QObject {
    Q_OBJECT
public:
    explicit IKWDocTextManager(QObject *parent)
        : QObject(parent)
    {
    }

    virtual bool getCasesensitive() = 0;
    virtual void setCasesensitive(bool on) = 0; // kept until the next new search
    virtual bool getWholeWord() = 0;
    virtual void setWholeWord(bool on) = 0;
    // the same call again steps on
    virtual stTextChars searchStart(
        const QString &text, int page, bool wholeWord, bool caseSensitive, bool backward)
        = 0;
    virtual stTextChars searchNext(bool reverse = false) = 0; // empty at the end of the document
    virtual stTextChars searchPrev(bool reverse = false) = 0;
    virtual void searchEnd() = 0;
    // one list a hit
    virtual QList<stTextChars> searchAllText(const QString &text, bool wholeWord, bool caseSensitive) = 0;
    // Every hit on a page. Knows nothing of the search above; on any thread. `hasText` learns whether
    // anything could be found there.
    virtual QList<stTextChars> searchPage(
        int page, const QString &text, bool wholeWord, bool caseSensitive, bool *hasText = nullptr)
        = 0;
    // On any thread. `readable` learns whether these are all: a page that cannot be read has none.
    virtual stTextChars getText(int page, bool *readable = nullptr) = 0;
    // from or up to the character under the point
    virtual stTextChars getText(int page, QPoint point, int length, bool backward) = 0;
    // a mouse selection; previous is the last result
    virtual stTextChars getText(
        int startPage, QPoint start, int endPage, QPoint end, bool *boxSelect, const stTextChars &previous)
        = 0;
    virtual stTextChars getAllText() = 0;
    // Before a mouse selection comes to the page, which then waits for nothing; on any thread, while nobody
    // selects.
    virtual void readForSelection(int page) = 0;
    virtual void releaseTextCache() = 0; // when a selection ends
    // What a window has laid over the pages: nobody reads, finds or copies what lies below.
    virtual void setMasks(const QVector<stDispMask> &masks) = 0;
};

#endif
