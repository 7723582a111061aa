/*
 * Derives a class that adds nothing to KWDocOutlineManager_Ofd except its own meta-object.
 */
#ifndef DOCUMENT_KWDOCOUTLINEMANAGER_PDF_H
#define DOCUMENT_KWDOCOUTLINEMANAGER_PDF_H

#include "document/KWDocOutlineManager_Ofd.h"

class KWDocOutlineManager_Pdf : public KWDocOutlineManager_Ofd {
    Q_OBJECT
public:
    using KWDocOutlineManager_Ofd::KWDocOutlineManager_Ofd;
};

#endif
