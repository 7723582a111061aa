/*
 * Gives PDF documents the OFD handling of attachments under a Qt class of its own.
 */
#ifndef DOCUMENT_PDF_KWDOCATTACHEDMANAGER_PDF_H
#define DOCUMENT_PDF_KWDOCATTACHEDMANAGER_PDF_H

#include "document/ofd/KWDocAttachedManager_Ofd.h"

class KWDocAttachedManager_Pdf : public KWDocAttachedManager_Ofd {
    Q_OBJECT
public:
    using KWDocAttachedManager_Ofd::KWDocAttachedManager_Ofd;
};

#endif
