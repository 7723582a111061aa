#ifndef DOCUMENT_PDF_KWDOCENCRYPTMANAGER_PDF_H
#define DOCUMENT_PDF_KWDOCENCRYPTMANAGER_PDF_H

#include "document/fixed/KWDocEncryptManager.h"

// Opens a PDF document that asks for a password; the engine refuses all else for PDF.
class KWDocEncryptManager_Pdf : public KWDocEncryptManager {
    Q_OBJECT
public:
    using KWDocEncryptManager::KWDocEncryptManager;
    int docEncryptArea() override { return 0; }
    bool openEncryptDoc(const QString &user, const QString &secret, ofd_sign_interface *provider) override;
};

#endif
