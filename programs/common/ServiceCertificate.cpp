/*
 * Finds, checks and replaces the service's certificate and key, which lie under the same names in
 * the user's folder and in the installation. Reading and the check after writing both go through
 * serviceFile, so they agree on which copy counts.
 */
#include "programs/common/ServiceCertificate.h"

#include <memory>
#include <openssl/pem.h>

#include <QDir>
#include <QFileInfo>
#include <QSaveFile>

#include "base/KWFile.h"
#include "base/KWPaths.h"
#include "crypto/certificate.h"

static QString pathIn(const QString &folder, ServiceFile file)
{
    return folder
        + (file == ServiceFile::Key ? QStringLiteral("/ymarkcet.key") : QStringLiteral("/ymarkcet.pem"));
}

QString serviceFile(ServiceFile file)
{
    const QString own = pathIn(getUserDataPath(), file);
    return QFileInfo::exists(own) ? own : pathIn(getInstallPath(), file);
}

bool isServicePair(const QByteArray &certificate, const QByteArray &key)
{
    using Text = std::unique_ptr<BIO, decltype(&BIO_free)>;
    // Reads the caller's bytes in place without copying them, so the array must outlive it.
    const Text certificateText(BIO_new_mem_buf(certificate.constData(), certificate.size()), BIO_free);
    const Text keyText(BIO_new_mem_buf(key.constData(), key.size()), BIO_free);
    char noPassword[] = "";
    const x509_ptr first(PEM_read_bio_X509(certificateText.get(), nullptr, nullptr, nullptr));
    // With no callback given, OpenSSL takes the last argument as the password instead of asking
    // for one at the terminal.
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> second(
        PEM_read_bio_PrivateKey(keyText.get(), nullptr, nullptr, noPassword), EVP_PKEY_free);
    return first && second && X509_check_private_key(first.get(), second.get()) == 1;
}

static bool writePrivately(const QString &path, const QByteArray &content)
{
    QSaveFile file(path);
    // The rights are narrowed before the content goes in, so the key is at no time readable by
    // others. If a step fails, nothing is committed and the old file stays.
    return file.open(QIODevice::WriteOnly) && file.setPermissions(QFile::ReadOwner | QFile::WriteOwner)
        && file.write(content) == content.size() && commitWhole(&file);
}

static bool writeServiceFile(ServiceFile file, const QByteArray &content)
{
    QDir().mkpath(getUserDataPath());
    // Single failures don't matter here: what counts is that the copy serviceFile now picks holds
    // the new content. With an installation that can't be written, the user's copy alone is
    // enough.
    for (const QString &folder : { getUserDataPath(), getInstallPath() })
        writePrivately(pathIn(folder, file), content);
    QFile written(serviceFile(file));
    return written.open(QIODevice::ReadOnly) && written.readAll() == content;
}

// The key first: the updater renews a certificate that lacks its key only while it is the old one.
bool writeServiceCertificate(const QByteArray &certificate, const QByteArray &key)
{
    // If the key fails, the certificate isn't touched.
    return writeServiceFile(ServiceFile::Key, key) && writeServiceFile(ServiceFile::Certificate, certificate);
}
