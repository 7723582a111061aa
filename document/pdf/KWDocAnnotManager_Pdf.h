/*
 * Annotations in PDF documents run through the OFD manager's code, with nothing overridden.
 */
#ifndef DOCUMENT_PDF_KWDOCANNOTMANAGER_PDF_H
#define DOCUMENT_PDF_KWDOCANNOTMANAGER_PDF_H

#include "document/ofd/KWDocAnnotManager_Ofd.h"

class KWDocAnnotManager_Pdf : public KWDocAnnotManager_Ofd {
    Q_OBJECT
public:
    using KWDocAnnotManager_Ofd::KWDocAnnotManager_Ofd;
};

#endif
