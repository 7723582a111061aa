// Draws watermarks that are only shown or printed, and previews of those that are written.
#ifndef DOCUMENT_KWWATERMARKPAINTER_H
#define DOCUMENT_KWWATERMARKPAINTER_H

#include <QPainter>

#include "base/KWExport.h"
#include "document/DocumentRecords.h"

// The painter's units are those of the page.
KW_EXPORT void drawWatermark(QPainter *painter, const KWWatermarkParam &param, const QSizeF &page);

#endif
