#ifndef DOCUMENT_PDF_KWDOCENCRYPTMANAGER_PDF_H
#define DOCUMENT_PDF_KWDOCENCRYPTMANAGER_PDF_H

#include "document/ofd/KWDocEncryptManager_Ofd.h"

// Opens a PDF document that asks for a password; the engine refuses all else for PDF.
class KWDocEncryptManager_Pdf : public KWDocEncryptManager_Ofd {
    Q_OBJECT
public:
    using KWDocEncryptManager_Ofd::KWDocEncryptManager_Ofd;
    int docEncryptArea() override { return 0; }
    bool openEncryptDoc(const QString &user, const QString &secret, ofd_sign_interface *provider) override;
};

#endif
