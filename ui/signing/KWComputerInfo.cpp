#include "ui/signing/KWComputerInfo.h"

#include <QCryptographicHash>
#include <QSysInfo>

static QString shortHash(const QByteArray &bytes)
{
    return bytes.isEmpty()
        ? QString()
        : QString::fromLatin1(QCryptographicHash::hash(bytes, QCryptographicHash::Md5).toHex().mid(8, 16));
}

KWComputerInfo *KWComputerInfo::instance()
{
    static KWComputerInfo info;
    return &info;
}

KWComputerInfo::KWComputerInfo()
    : m_identity(shortHash(QSysInfo::machineUniqueId()))
{
}

QString KWComputerInfo::machineCode() const { return shortHash(m_identity.toUtf8()); }
