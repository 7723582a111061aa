#ifndef DOCUMENT_PDF_KWDOCSIGNATUREMANAGER_PDF_H
#define DOCUMENT_PDF_KWDOCSIGNATUREMANAGER_PDF_H

#include "document/fixed/KWDocSignatureManager.h"

// PDF documents take seals of the national standard only, so the provider converts others; and it is asked
// about the signer's certificate, of which the engine knows only that it signed.
class KWDocSignatureManager_Pdf : public KWDocSignatureManager {
    Q_OBJECT
public:
    using KWDocSignatureManager::KWDocSignatureManager;

protected:
    Seal sealOf(const stSealData &record) override;
    void checkFurther(const stOESRef &provider, kwpw_sign *signature, stSignVerifyInfo *report) override;

private:
    void checkCertificate(const stOESRef &provider, kwpw_sign *signature, stSignVerifyInfo *report);
};

#endif
