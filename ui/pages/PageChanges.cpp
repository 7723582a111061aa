/*
 * Turns changes of several pages into single calls on the document, in an order that keeps the
 * numbers of the pages still to be handled valid. Moving and exchanging share a helper that undoes
 * its finished steps after a failure, replacing removes what it added, and deleting goes on and
 * counts. Page numbers start at 1.
 */
#include "ui/pages/PageChanges.h"

#include <algorithm>

#include <QPair>
#include <QStringList>

#include "document/IKWDocument.h"

namespace {

// Moves that are taken back when one of them fails.
class Moves {
public:
    explicit Moves(IKWDocument *document)
        : m_document(document)
    {
    }
    bool move(int from, int to)
    {
        if (from == to)
            return true;
        if (m_document->movePage(from, to)) {
            m_done.append({ from, to });
            return true;
        }
        // Newest first and with the ends swapped, since the numbers of a move hold only in the
        // order of pages that it left behind.
        while (!m_done.isEmpty()) {
            const QPair<int, int> last = m_done.takeLast();
            m_document->movePage(last.second, last.first);
        }
        return false;
    }

private:
    IKWDocument *m_document;
    QList<QPair<int, int>> m_done;
};

} // namespace

bool movePages(IKWDocument *document, const QList<int> &pages, int gap)
{
    QList<int> sorted = pages;
    std::sort(sorted.begin(), sorted.end());
    // Pages below the gap go up to it, the others down. With {2, 5} and gap 4, `before` is 1: 2
    // goes to 3, then 5 to 4, which gives 1, 3, 2, 5, 4.
    const int before = int(std::lower_bound(sorted.begin(), sorted.end(), gap) - sorted.begin());
    Moves moves(document);
    // Outwards from the gap, so that no move shifts a page that has yet to go.
    for (int i = before - 1; i >= 0; --i) {
        if (!moves.move(sorted[i], gap - before + i))
            return false;
    }
    for (int i = before; i < sorted.size(); ++i) {
        if (!moves.move(sorted[i], gap + i - before))
            return false;
    }
    return true;
}

bool exchangePages(IKWDocument *document, int one, int other)
{
    const int low = qMin(one, other), high = qMax(one, other);
    Moves moves(document);
    // For 2 and 5: 5 goes to 2, which pushes the old 2 to 3, and then 3 goes to 5. Neighbours need
    // only the first move.
    return low == high || (moves.move(high, low) && moves.move(low + 1, high));
}

bool replacePage(IKWDocument *document, int page, const QString &file, const QString &pages)
{
    const int before = document->pageCount();
    // Inserted behind the page, so that the page keeps its number for the deletion below.
    if (page < 1 || page > before || !document->insertPage(page + 1, file, pages, QSizeF()))
        return false;
    if (document->deletePage(page))
        return true;
    // Each deletion brings the next added page to page + 1.
    for (int added = document->pageCount() - before; added > 0; --added)
        document->deletePage(page + 1);
    return false;
}

int deletePages(IKWDocument *document, const QList<int> &pages)
{
    QList<int> sorted = pages;
    // From the back, so that no deletion shifts a number still to come; the numbers must differ.
    std::sort(sorted.begin(), sorted.end(), std::greater<int>());
    return int(std::count_if(
        sorted.begin(), sorted.end(), [document](int page) { return document->deletePage(page); }));
}

QString pageList(QList<int> pages, const QString &separator)
{
    std::sort(pages.begin(), pages.end());
    QStringList parts;
    for (int first = 0, next; first < pages.size(); first = next) {
        for (next = first + 1; next < pages.size() && pages[next] == pages[next - 1] + 1;)
            ++next;
        // 1, 2, 5, 6, 7 gives "1,2,5-7": the run of two is cut to one, and the next round takes
        // the 2.
        if (next - first == 2) // no shorter with a dash
            next = first + 1;
        parts.append(QString::number(pages[first]));
        if (next - first > 1)
            parts.last() += QLatin1Char('-') + QString::number(pages[next - 1]);
    }
    return parts.join(separator);
}
