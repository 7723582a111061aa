// What the column beside a page tells of the marks for changes of its text: a card a mark.
#ifndef UI_ANNOT_REVISECARDS_H
#define UI_ANNOT_REVISECARDS_H

#include <functional>

#include <QRectF>
#include <QVector>

#include "document/AnnotRecords.h"

class IKWDocAnnotManager;
class QPainter;

struct KW_EXPORT ReviseCard {
    stAnnotProp mark;
    int otherPage = 0, otherId = 0; // of the mark that moved text came from or went to; 0: none
    QRectF place;                   // px of the page as it is turned, from the column's top left

    bool isNote() const; // the user writes on it
    bool isMovedText() const { return mark.annotType == AnnotMovedOut || mark.annotType == AnnotMovedIn; }
    QRectF body() const; // the place of what the user wrote
    void paint(QPainter *painter, bool isCurrent) const;
};

// Each as near to its mark as the others leave room, in their order on the page; that of the current mark
// stands beside it, wherever that leaves the others. markTop: where a mark's rectangle begins on the turned
// page.
KW_EXPORT QVector<ReviseCard> reviseCards(IKWDocAnnotManager *annots, int page, double pageHeight,
    kwpw_annot *current, const std::function<double(const QRectF &)> &markTop);

#endif
