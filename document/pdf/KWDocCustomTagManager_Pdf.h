/*
 * Custom tags in PDF documents work by the OFD manager's code, which is inherited unchanged.
 */
#ifndef DOCUMENT_PDF_KWDOCCUSTOMTAGMANAGER_PDF_H
#define DOCUMENT_PDF_KWDOCCUSTOMTAGMANAGER_PDF_H

#include "document/ofd/KWDocCustomTagManager_Ofd.h"

class KWDocCustomTagManager_Pdf : public KWDocCustomTagManager_Ofd {
    Q_OBJECT
public:
    using KWDocCustomTagManager_Ofd::KWDocCustomTagManager_Ofd;
};

#endif
