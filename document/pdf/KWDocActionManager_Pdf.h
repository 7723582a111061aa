/*
 * PDF documents handle actions as OFD ones do; only the Qt class is new.
 */
#ifndef DOCUMENT_PDF_KWDOCACTIONMANAGER_PDF_H
#define DOCUMENT_PDF_KWDOCACTIONMANAGER_PDF_H

#include "document/ofd/KWDocActionManager_Ofd.h"

class KWDocActionManager_Pdf : public KWDocActionManager_Ofd {
    Q_OBJECT
public:
    using KWDocActionManager_Ofd::KWDocActionManager_Ofd;
};

#endif
