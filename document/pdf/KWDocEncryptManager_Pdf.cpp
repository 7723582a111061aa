/*
 * Opens a password-protected PDF and hands user and password to setOpened only once the engine
 * accepts the password.
 */
#include "document/pdf/KWDocEncryptManager_Pdf.h"

#include "document/fixed/KWFixedDocument.h"

bool KWDocEncryptManager_Pdf::openEncryptDoc(const QString &user, const QString &secret, ofd_sign_interface *)
{
    kwpw_document *document = m_document->d->handle();
    // Zero or less is a refusal.
    if (kwEngine()->document_encrypt_type(document) != KWPW_PROTECTED
        || kwEngine()->authenticate_password(document, secret.toUtf8().constData()) <= 0)
        return false;
    setOpened(user, secret);
    return true;
}
