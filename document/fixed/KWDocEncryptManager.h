/*
 * Declares the manager that keeps a document's secrets by user name, and whether it has been
 * opened, beside what the engine knows of its protection.
 */
#ifndef DOCUMENT_FIXED_KWDOCENCRYPTMANAGER_H
#define DOCUMENT_FIXED_KWDOCENCRYPTMANAGER_H

#include <QMap>

#include "document/IKWDocEncryptManager.h"

class KWFixedDocument;

// Protects a document, and opens a protected one. Secrets stay in memory.
class KWDocEncryptManager : public IKWDocEncryptManager {
    Q_OBJECT
public:
    explicit KWDocEncryptManager(KWFixedDocument *document);

    bool encryptDocByPwd(const QString &user, const QString &secret, bool bindMachine, const QString &pages,
        ofd_sign_interface *provider) override;
    bool decryptDocByPwd(const QString &user, ofd_sign_interface *provider) override;
    int docEncryptArea() override;
    int machineBindState(const QString &user) override;
    bool isbindMachine(const QString &user) override;
    bool openEncryptDoc(const QString &user, const QString &secret, ofd_sign_interface *provider) override;
    QStringList getEncryptPages(const QString &user) override;
    QByteArray getCertData(const QString &user) override;
    // The flag counts for the whole document: once it is set, the answer is true for any user
    // name.
    bool isOpened(const QString &) override { return m_opened; }
    // Empty for a user without a stored secret, which removeProtection treats as a refusal.
    QString storedPassword(const QString &user) override { return m_passwords.value(user); }

protected:
    void setOpened(const QString &user, const QString &secret); // the content can be read from now on

    KWFixedDocument *m_document;

private:
    bool removeProtection(const QString &user, ofd_sign_interface *provider);
    bool protect(const QString &user, const QString &secret, const QStringList &pages, bool bindMachine);

    QMap<QString, QString> m_passwords;
    // Set by opening, encrypting and decrypting alike; no method of this class sets it back.
    bool m_opened = false;
};

#endif
