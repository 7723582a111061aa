#ifndef DOCUMENT_PDF_KWDOCUMENT_PDF_H
#define DOCUMENT_PDF_KWDOCUMENT_PDF_H

#include "document/fixed/KWFixedDocument.h"

// A PDF document: the engine decides by its handle how each operation is done.
class KWDocument_Pdf : public KWFixedDocument {
    Q_OBJECT
public:
    using KWFixedDocument::KWFixedDocument;
    int docType() override { return PdfDocument; }
};

#endif
