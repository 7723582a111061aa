/*
 * Adapts the fixed-layout document to PDF by overriding its type, two manager factories and a
 * rights query; the rest comes from KWFixedDocument.
 */
#ifndef DOCUMENT_PDF_KWDOCUMENT_PDF_H
#define DOCUMENT_PDF_KWDOCUMENT_PDF_H

#include "document/fixed/KWFixedDocument.h"

// A PDF document, where it differs above the engine.
class KWDocument_Pdf : public KWFixedDocument {
    Q_OBJECT
public:
    using KWFixedDocument::KWFixedDocument;
    int docType() override { return PdfDocument; }

protected:
    IKWDocSignatureManager *newSignatureManager() override;
    IKWDocEncryptManager *newEncryptManager() override;
    bool rightsNeedOthers() const override { return false; }
};

#endif
