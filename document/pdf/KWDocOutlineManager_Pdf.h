/*
 * The outline of a PDF document is managed by the inherited OFD code, without changes.
 */
#ifndef DOCUMENT_PDF_KWDOCOUTLINEMANAGER_PDF_H
#define DOCUMENT_PDF_KWDOCOUTLINEMANAGER_PDF_H

#include "document/ofd/KWDocOutlineManager_Ofd.h"

class KWDocOutlineManager_Pdf : public KWDocOutlineManager_Ofd {
    Q_OBJECT
public:
    using KWDocOutlineManager_Ofd::KWDocOutlineManager_Ofd;
};

#endif
