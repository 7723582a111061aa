#ifndef DOCUMENT_PDF_KWDOCUMENT_PDF_H
#define DOCUMENT_PDF_KWDOCUMENT_PDF_H

#include "document/ofd/KWDocument_Ofd.h"

// A PDF document: the engine decides by its handle how each operation is done.
class KWDocument_Pdf : public KWDocument_Ofd {
    Q_OBJECT
public:
    using KWDocument_Ofd::KWDocument_Ofd;
    int docType() override { return PdfDocument; }
};

#endif
