/*
 * Declares the text side of a document: a search that moves from hit to hit, and the page text
 * behind a selection. The search is held as its text, two flags and the current hit, and one
 * shared step serves both directions. Selection text is kept in a map by page number, next to the
 * anchor from which the selection began. The lock covers the masks and not the search or selection
 * fields.
 */
#ifndef DOCUMENT_FIXED_KWDOCTEXTMANAGER_H
#define DOCUMENT_FIXED_KWDOCTEXTMANAGER_H

#include <map>
#include <mutex>

#include "document/IKWDocTextManager.h"

class KWFixedDocument;
struct kwpw_hit;
struct kwpw_page;
struct kwpw_text;

// Keeps one search, and the text of the pages that a selection touches.
class KWDocTextManager : public IKWDocTextManager {
    Q_OBJECT
public:
    explicit KWDocTextManager(KWFixedDocument *document);

    bool getCasesensitive() override { return m_caseSensitive; }
    void setCasesensitive(bool on) override { m_caseSensitive = on; }
    bool getWholeWord() override { return m_wholeWord; }
    void setWholeWord(bool on) override { m_wholeWord = on; }
    stTextChars searchStart(
        const QString &text, int page, bool wholeWord, bool caseSensitive, bool backward) override;
    stTextChars searchNext(bool reverse) override { return step(reverse); }
    // The direction is turned round before the shared step, so searchPrev(true) moves the same way
    // as searchNext(false).
    stTextChars searchPrev(bool reverse) override { return step(!reverse); }
    void searchEnd() override;
    QList<stTextChars> searchAllText(const QString &text, bool wholeWord, bool caseSensitive) override;
    QList<stTextChars> searchPage(
        int page, const QString &text, bool wholeWord, bool caseSensitive, bool *hasText) override;
    stTextChars getText(int page, bool *readable = nullptr) override;
    stTextChars getText(int page, QPoint point, int length, bool backward) override;
    stTextChars getText(int startPage, QPoint start, int endPage, QPoint end, bool *boxSelect,
        const stTextChars &previous) override;
    stTextChars getAllText() override;
    void readForSelection(int page) override;
    void releaseTextCache() override;
    void setMasks(const QVector<stDispMask> &masks) override;

private:
    // The two engine pointers are raw and the struct has no destructor, so erasing an entry from
    // the map frees neither of them.
    struct PageText {
        kwpw_page *page = nullptr;
        kwpw_text *text = nullptr; // null: the page has none
        stTextChars characters;
    };

    stTextChars besideMasks(stTextChars characters);
    stTextChars step(bool backward);
    stTextChars searchFrom(int page, bool backward);
    const PageText &selectedText(int page);
    bool startsBox(int page, QPoint point);
    // The characters between two points in reading order; null is the page's start or end.
    stTextChars between(int page, const QPoint *start, const QPoint *end);

    KWFixedDocument *m_document;

    QString m_text;
    bool m_wholeWord = false, m_caseSensitive = false;
    int m_askedPage = 0, m_hitPage = 0;
    kwpw_hit *m_hit = nullptr;

    std::map<int, PageText> m_selectedTexts;
    bool m_readAhead = false; // they are those of the selection that begins
    // Pages count from 1, so -1 can name none of them.
    int m_anchorPage = -1;
    QPoint m_anchor;
    bool m_boxSelect = false;

    std::mutex m_lock; // of the masks
    QVector<stDispMask> m_masks;
};

#endif
