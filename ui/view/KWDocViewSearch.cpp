/*
 * Steps through the hits of one page before it reads the next one. The hits of that page stay in
 * m_hits, with m_hit as the place among them, so a repeated call with the same text and switches
 * often needs no reading at all. Otherwise the pages go one by one through PageByPage, until one
 * has a hit or the user stops.
 */
#include "ui/view/KWDocViewSearch.h"

#include "document/IKWDocTextManager.h"
#include "ui/view/PageByPage.h"

KWDocViewSearch::KWDocViewSearch(IKWDocViewScene *view)
    : ViewLayer(view)
{
}

void KWDocViewSearch::documentEnds() { startOver(); }

void KWDocViewSearch::startOver()
{
    m_text.clear();
    m_page = m_hit = 0;
    m_hits.clear();
}

KWDocViewSearch::Result KWDocViewSearch::find(
    const QString &text, bool wholeWord, bool caseSensitive, bool backward)
{
    IKWDocTextManager *manager = document() ? document()->textManager() : nullptr;
    if (!manager)
        return NoDocument;
    if (text.isEmpty() || PageByPage::of(view())->isReading()) // a host asks while the user waits
        return NotFound;
    const int step = backward ? -1 : 1, count = document()->pageCount();
    const bool further = text == m_text && wholeWord == m_wholeWord && caseSensitive == m_caseSensitive;
    // After an end of the document m_hits is still filled but m_page is 0: then nothing is stepped
    // through, and reading begins anew at an end.
    if (further && m_page > 0 && m_hit + step >= 0 && m_hit + step < m_hits.size()) {
        m_hit += step;
        return Found;
    }

    QVector<int> pages; // in the order of reading
    const int farEnd = backward ? count : 1;
    const int start = !further ? view()->firstVisiblePage() : m_page > 0 ? m_page + step : farEnd;
    for (int page = start; page >= 1 && page <= count; page += step)
        pages.append(page);
    // With 10 pages and page 4 on top, a new search reads 4 to 10, then 1 to 3; backward it reads
    // 4 to 1, then 10 to 5.
    for (int page = farEnd; !further && page != start; page += step) // it may stand before the page shown
        pages.append(page);
    QList<stTextChars> hits;
    int lastRead = 0, withoutText = 0;
    const auto search = [&](int page) {
        bool hasText = true;
        hits = manager->searchPage(page, text, wholeWord, caseSensitive, &hasText);
        withoutText += hasText ? 0 : 1;
        lastRead = page;
        return hits.isEmpty();
    };
    switch (PageByPage::of(view())->read(pages, QStringLiteral("正在查找"), search)) {
    case PageByPage::Gone:
        return NoDocument;
    case PageByPage::Stopped:
        return Stopped;
    case PageByPage::Done:
        break;
    }
    m_pagesWithoutText = withoutText;
    if (hits.isEmpty()) {
        m_page = 0;
        return further ? AtTheEnd : NotFound;
    }
    m_text = text;
    m_wholeWord = wholeWord;
    m_caseSensitive = caseSensitive;
    m_hits = hits;
    m_page = lastRead;
    m_hit = backward ? m_hits.size() - 1 : 0;
    return Found;
}
