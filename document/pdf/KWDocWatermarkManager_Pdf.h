/*
 * Watermarks on PDF documents follow the OFD manager in everything; only the Qt class differs.
 */
#ifndef DOCUMENT_PDF_KWDOCWATERMARKMANAGER_PDF_H
#define DOCUMENT_PDF_KWDOCWATERMARKMANAGER_PDF_H

#include "document/ofd/KWDocWatermarkManager_Ofd.h"

class KWDocWatermarkManager_Pdf : public KWDocWatermarkManager_Ofd {
    Q_OBJECT
public:
    using KWDocWatermarkManager_Ofd::KWDocWatermarkManager_Ofd;
};

#endif
