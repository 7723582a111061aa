// The printers of this machine, and the one that writes PDF files.
#ifndef UI_PRINT_PRINTERS_H
#define UI_PRINT_PRINTERS_H

#include <atomic>

#include <QPageLayout>
#include <QRectF>
#include <QStringList>
#include <QVector>

#include "base/KWExport.h"

class IKWDocument;
class QWidget;

// Asks the print system while the window goes on. What follows asks again, and quickly: a server that says
// nothing has no printers, until it does. False: that is so.
bool findPrinters(QWidget *window);

// Always the last of the printers.
KW_EXPORT QString pdfFilePrinter();
KW_EXPORT QStringList printerNames();
KW_EXPORT QString systemPrinter(); // its usual one, or nothing
// What a host may name: one of these, or a full path that ends in ".pdf", which the PDF printer writes.
KW_EXPORT bool isPrinter(const QString &name);
inline bool writesPdfFile(const QString &printer)
{
    return printer == pdfFilePrinter() || printer.endsWith(QLatin1String(".pdf"), Qt::CaseInsensitive);
}
// Where the PDF printer writes when nobody says more: a new file in the user's documents.
KW_EXPORT QString pdfFileFor(IKWDocument *document);
// Then no print may replace it: that would end its signatures, and what it holds beside its looks.
bool isOpenDocument(const QString &path);
// The last one chosen in a dialog, else the system's.
KW_EXPORT QString usualPrinter();
KW_EXPORT void rememberPrinter(const QString &name);
struct PrinterPaper {
    QPageSize size;
    QMarginsF margins; // that the printer does not reach; points, of the paper held upright
};
// What a printer says of itself.
struct PrinterFacts {
    QString name; // empty: nobody has answered
    QString model, location;
    bool turnsLongEdge = true, turnsShortEdge = true;
    QVector<PrinterPaper> papers;
    QPageSize usual;
    QSizeF least, most; // points, of the sizes beside these; none: it takes no others
    QMarginsF margins;  // of such a size
};
// Asks the print system while the window goes on, which may be gone afterwards.
KW_EXPORT PrinterFacts askPrinter(const QString &name, QWidget *window);
// What a printer does with the paper that was chosen.
struct PrinterSheet {
    QPageSize paper;  // that it takes: its usual one where it lacks the other
    QSizeF size;      // as it lies before the reader; points, as the next
    QRectF printable; // the part that the printer reaches
};
// The largest page that gets a sheet of its own.
struct PrintedPage {
    QSizeF size;         // points; empty: its sheet does not follow from it
    bool shrinks = true; // to the width of the paper
};
KW_EXPORT PrinterSheet sheetOf(
    const PrinterFacts &printer, const QPageLayout &chosen, const PrintedPage &page = {});
// The part of a sheet that lies that way, by the margins of the paper held upright.
KW_EXPORT QRectF printableArea(QSizeF sheet, QPageLayout::Orientation lies, const QMarginsF &margins);

struct PrinterJob {
    QString printer, title;
    int copies = 1;
    bool twoSided = false, shortEdge = false, grey = false;
    QPageSize paper;
};
// Hands a PDF file to the print system; answers why that failed, or nothing. On any thread; who has stopped
// it does not wait for a server that says nothing.
KW_EXPORT QString sendToPrinter(const QString &file, const PrinterJob &job, const std::atomic<bool> &stopped);

#endif
