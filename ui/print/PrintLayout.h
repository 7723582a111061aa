// Which part of which page stands where on which sheet. The preview and the printed sheets both come from
// here.
#ifndef UI_PRINT_PRINTLAYOUT_H
#define UI_PRINT_PRINTLAYOUT_H

#include <functional>

#include <QMap>
#include <QRectF>
#include <QVector>

#include "base/KWExport.h"

// The pages of "1,3,5-12" that there are, each once and in this order. parity: 0 all, 1 odd, 2 even ones.
KW_EXPORT QVector<int> pagesOfRange(const QString &range, int parity, int pageCount);

struct PrintedPart {
    int page = 0;
    QRectF clip;         // of the page, px
    bool turned = false; // counter-clockwise
    QRectF place;        // on the sheet, points
};

struct KW_EXPORT PrintLayout {
    enum Method { PageOnSheet, PageOnSheets, PagesOnSheet };
    using PageSize = std::function<QSizeF(int page)>;

    QVector<int> pages; // in the order of printing
    // Of paper with two sides the last one comes first; each keeps what stands on its front and back.
    bool lastPaperFirst = false;
    QSizeF sheet;     // points, as the next
    QRectF printable; // the part of the sheet that the printer reaches
    int method = PageOnSheet;

    // PageOnSheet
    double scale = 0;                              // 0: as large as the sheet allows
    std::function<double(int page)> pixelsPerInch; // 96 without it
    bool turns = true, centred = true;
    int sheetsAcross = 2;      // PageOnSheets: and as many down
    int rows = 2, columns = 1; // PagesOnSheet
    double margin = 0;         // round each page, points

    QMap<int, QList<QRectF>> areas; // of a page with an entry only these are printed

    int sheetCount() const; // with a blank back that comes before others
    // Whether the pages lie on their sides for those who read them on this paper held upright.
    bool readsAcross(const PageSize &pageSize) const;
    QVector<PrintedPart> partsOf(int sheet, const PageSize &pageSize) const; // sheets count from 0

private:
    int filledSheets() const;
    bool isTurned(const QSizeF &page) const;
    PrintedPart onePage(int page, const QSizeF &size) const;
    PrintedPart pieceOfPage(int page, const QSizeF &size, int piece) const;
    PrintedPart amongPages(int page, const QSizeF &size, int cell) const;
};

#endif
