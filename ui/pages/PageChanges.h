// Changes of several pages that are made whole or not at all.
#ifndef UI_PAGES_PAGECHANGES_H
#define UI_PAGES_PAGECHANGES_H

#include <QList>

#include "base/KWExport.h"

class IKWDocument;
class QString;

// The pages, in their order, go before the page `gap`; one more than there are: to the end.
KW_EXPORT bool movePages(IKWDocument *document, const QList<int> &pages, int gap);
KW_EXPORT bool exchangePages(IKWDocument *document, int one, int other);
// The chosen pages of the file take the place of the page.
KW_EXPORT bool replacePage(IKWDocument *document, int page, const QString &file, const QString &pages);
KW_EXPORT int deletePages(IKWDocument *document, const QList<int> &pages); // how many went

// Ascending, as IKWDocument::parsePageDesc() reads them: "1,2,5-12".
KW_EXPORT QString pageList(QList<int> pages, const QString &separator = QStringLiteral(","));

#endif
