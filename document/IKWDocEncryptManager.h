#ifndef DOCUMENT_IKWDOCENCRYPTMANAGER_H
#define DOCUMENT_IKWDOCENCRYPTMANAGER_H

#include "base/KWExport.h"
#include <QByteArray>
#include <QObject>
#include <QStringList>

struct ofd_sign_interface;

// Protection of a document or of some pages. A secret is a password, or the machine code of a document that
// is bound to a machine; a provider is needed for certificates only.
class KW_EXPORT IKWDocEncryptManager : public QObject {
    Q_OBJECT
public:
    explicit IKWDocEncryptManager(QObject *parent)
        : QObject(parent)
    {
    }

    // empty pages: the whole document
    virtual bool encryptDocByPwd(const QString &user, const QString &secret, bool bindMachine,
        const QString &pages, ofd_sign_interface *provider = nullptr)
        = 0;
    // with the secret that opened it
    virtual bool decryptDocByPwd(const QString &user, ofd_sign_interface *provider = nullptr) = 0;
    virtual int docEncryptArea() = 0; // 0 not protected, 1 the whole document, 2 pages
    // 0 password, 1 bound to a machine, 2 certificate, 3 none or unreadable
    virtual int machineBindState(const QString &user) = 0;
    virtual bool isbindMachine(const QString &user) = 0;
    virtual bool openEncryptDoc(
        const QString &user, const QString &secret, ofd_sign_interface *provider = nullptr)
        = 0;
    virtual QStringList getEncryptPages(const QString &user) = 0;
    virtual QByteArray getCertData(const QString &user) = 0; // DER
    virtual bool isOpened(const QString &user) = 0;
    virtual QString storedPassword(const QString &user) = 0; // in memory only

signals:
    void decryptFinished();
};

#endif
