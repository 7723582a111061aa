// Watermarks that are only shown or printed, never written into the document.
#ifndef DOCUMENT_OFD_KWWATERMARKPAINTER_H
#define DOCUMENT_OFD_KWWATERMARKPAINTER_H

#include <QPainter>

#include "document/DocumentRecords.h"

// The painter's units are those of the page.
void drawWatermark(QPainter *painter, const KWWatermarkParam &param, const QSizeF &page);

#endif
