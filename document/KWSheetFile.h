// Pages of a document on sheets of paper, as a PDF file: what a printer takes, and what "print to a file"
// leaves behind. Written sheet by sheet; the memory it needs does not depend on their number.
#ifndef DOCUMENT_KWSHEETFILE_H
#define DOCUMENT_KWSHEETFILE_H

#include "base/KWExport.h"
#include "document/DocumentRecords.h"

#include <QSizeF>
#include <QString>

class IKWDocument;
class KWDocument;
struct kwpw_sheets;

// A further flag of KWPrintPageParams for sheets: the place becomes a picture, so that nothing of the page
// beside the clip is in the file.
constexpr quint32 PrintAsPicture = 0x800;

// On any thread, and on one at a time. The document stays open meanwhile.
class KW_EXPORT KWSheetFile {
public:
    KWSheetFile(IKWDocument *document, const QString &path);
    ~KWSheetFile(); // without finish() the file is none
    KWSheetFile(const KWSheetFile &) = delete;
    KWSheetFile &operator=(const KWSheetFile &) = delete;

    bool isOpen() const { return m_sheets; }
    bool beginSheet(const QSizeF &points);
    // Shows params.clip in that place of the sheet, in points. Text stays text where the engine can hand it
    // over; pictures get params.dpiX dots per inch.
    bool addPage(int page, const KWPrintPageParams &params, const QRectF &place);
    bool finish();
    QString damage() const { return m_damage; } // what these pages lack, once it is finished

private:
    KWDocument *m_document;
    kwpw_sheets *m_sheets = nullptr;
    QString m_damage;
};

#endif
