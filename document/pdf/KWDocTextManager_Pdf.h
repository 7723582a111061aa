/*
 * Text in PDF documents is handled by the OFD manager's code, inherited as it is.
 */
#ifndef DOCUMENT_PDF_KWDOCTEXTMANAGER_PDF_H
#define DOCUMENT_PDF_KWDOCTEXTMANAGER_PDF_H

#include "document/ofd/KWDocTextManager_Ofd.h"

class KWDocTextManager_Pdf : public KWDocTextManager_Ofd {
    Q_OBJECT
public:
    using KWDocTextManager_Ofd::KWDocTextManager_Ofd;
};

#endif
