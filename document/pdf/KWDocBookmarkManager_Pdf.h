/*
 * Bookmarks of PDF documents take their whole behaviour, constructors included, from the OFD
 * manager.
 */
#ifndef DOCUMENT_PDF_KWDOCBOOKMARKMANAGER_PDF_H
#define DOCUMENT_PDF_KWDOCBOOKMARKMANAGER_PDF_H

#include "document/ofd/KWDocBookmarkManager_Ofd.h"

class KWDocBookmarkManager_Pdf : public KWDocBookmarkManager_Ofd {
    Q_OBJECT
public:
    using KWDocBookmarkManager_Ofd::KWDocBookmarkManager_Ofd;
};

#endif
