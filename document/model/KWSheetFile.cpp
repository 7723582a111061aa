/*
 * Writes pages onto the sheets of a new file: beginSheet, then addPage for what goes on it, and
 * finish once at the end. They share m_sheets, and while it is null each of them fails.
 */
#include "document/KWSheetFile.h"

#include <QFile>

#include "document/model/KWDocument.h"
#include "document/model/KWEngine.h"

KWSheetFile::KWSheetFile(IKWDocument *document, const QString &path)
    : m_document(qobject_cast<KWDocument *>(document))
{
    if (m_document && kwEngine())
        m_sheets = m_document->newSheets(QFile::encodeName(path));
}

KWSheetFile::~KWSheetFile()
{
    // finish() was not called: the sheets are ended with false, where finish() passes true.
    if (m_sheets)
        kwEngine()->sheets_end(m_sheets, false);
}

bool KWSheetFile::beginSheet(const QSizeF &points)
{
    return m_sheets
        && kwEngine()->sheets_begin(m_sheets, float(points.width()), float(points.height())) == KWPW_OK;
}

bool KWSheetFile::addPage(int page, const KWPrintPageParams &params, const QRectF &place)
{
    return m_sheets && m_document->addToSheet(m_sheets, page, params, place);
}

bool KWSheetFile::finish()
{
    kwpw_sheets *sheets = m_sheets;
    // Cleared first, so that the destructor does not end the sheets again and a second finish()
    // fails.
    m_sheets = nullptr;
    const kwpw_result result = sheets ? kwEngine()->sheets_end(sheets, true) : KWPW_FAILED;
    // An incomplete result still counts as success below; m_damage keeps the engine's message
    // about it.
    if (result == KWPW_INCOMPLETE)
        m_damage = QString::fromUtf8(kwEngine()->get_last_failure(nullptr));
    return result == KWPW_OK || result == KWPW_INCOMPLETE;
}
