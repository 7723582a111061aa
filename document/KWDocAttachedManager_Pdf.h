/*
 * Adds a class with its own meta-object; all behaviour is inherited from KWDocAttachedManager_Ofd.
 */
#ifndef DOCUMENT_KWDOCATTACHEDMANAGER_PDF_H
#define DOCUMENT_KWDOCATTACHEDMANAGER_PDF_H

#include "document/KWDocAttachedManager_Ofd.h"

class KWDocAttachedManager_Pdf : public KWDocAttachedManager_Ofd {
    Q_OBJECT
public:
    using KWDocAttachedManager_Ofd::KWDocAttachedManager_Ofd;
};

#endif
