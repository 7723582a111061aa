/*
 * Declares a separately identifiable QObject class that behaves exactly as
 * KWDocBookmarkManager_Ofd does.
 */
#ifndef DOCUMENT_KWDOCBOOKMARKMANAGER_PDF_H
#define DOCUMENT_KWDOCBOOKMARKMANAGER_PDF_H

#include "document/KWDocBookmarkManager_Ofd.h"

class KWDocBookmarkManager_Pdf : public KWDocBookmarkManager_Ofd {
    Q_OBJECT
public:
    using KWDocBookmarkManager_Ofd::KWDocBookmarkManager_Ofd;
};

#endif
