// Finds text, page after page.
#ifndef UI_VIEW_KWDOCVIEWSEARCH_H
#define UI_VIEW_KWDOCVIEWSEARCH_H

#include "ui/view/ViewLayer.h"

class KW_EXPORT KWDocViewSearch : public ViewLayer {
    Q_OBJECT
public:
    enum Result { NoDocument = -1, Found, NotFound, AtTheEnd, Stopped };

    explicit KWDocViewSearch(IKWDocViewScene *view);

    // The next hit from the last one on, or from the page at the top of the view when something else is
    // looked for. At an end of the document it stops once, then goes on at the other one.
    Result find(const QString &text, bool wholeWord, bool caseSensitive, bool backward);
    stTextChars hit() const { return m_hits.value(m_hit); }
    int pagesWithoutText() const { return m_pagesWithoutText; } // that the last search has met: scans, say

    void documentEnds() override;
    void startOver(); // pages have other numbers, or other text

private:
    QString m_text;
    bool m_wholeWord = false, m_caseSensitive = false;
    int m_page = 0;            // of the hits; 0: the next search begins at an end of the document
    QList<stTextChars> m_hits; // of that page
    int m_hit = 0;
    int m_pagesWithoutText = 0;
};

#endif
