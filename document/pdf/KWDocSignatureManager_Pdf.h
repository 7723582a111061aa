#ifndef DOCUMENT_PDF_KWDOCSIGNATUREMANAGER_PDF_H
#define DOCUMENT_PDF_KWDOCSIGNATUREMANAGER_PDF_H

#include "document/fixed/KWDocSignatureManager.h"

// PDF documents take seals of the national standard only, so the provider converts others.
class KWDocSignatureManager_Pdf : public KWDocSignatureManager {
    Q_OBJECT
public:
    using KWDocSignatureManager::KWDocSignatureManager;

protected:
    Seal sealOf(const stSealData &record) override;
};

#endif
