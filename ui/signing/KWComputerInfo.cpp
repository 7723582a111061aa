#include "ui/signing/KWComputerInfo.h"

#if defined(__x86_64__) || defined(__i386__)
#include <cpuid.h>
#endif

#include <QCryptographicHash>
#include <QDir>
#include <QSysInfo>

#include "base/KWFile.h"

static QString shortHash(const QByteArray &bytes)
{
    return bytes.isEmpty()
        ? QString()
        : QString::fromLatin1(QCryptographicHash::hash(bytes, QCryptographicHash::Md5).toHex().mid(8, 16));
}

namespace {

struct Processor {
    QString id = QSysInfo::currentCpuArchitecture();
    bool isVirtual = false;

    Processor()
    {
#if defined(__x86_64__) || defined(__i386__)
        unsigned a = 0, b = 0, c = 0, d = 0;
        __get_cpuid(1, &a, &b, &c, &d);
        id = QString::number(((a * 16 + b) * 16 + c) * 16 + d, 16); // which core answered drops out
        isVirtual = c >> 31;
#endif
    }
};

} // namespace

QStringList KWComputerInfo::diskSerials(const QString &blockDevices)
{
    QStringList disks, serials;
    for (const QFileInfo &device : QDir(blockDevices).entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot))
        disks.append(device.canonicalFilePath());
    disks.sort(); // their names change from start to start, but not where they are plugged in
    for (const QString &disk : qAsConst(disks)) {
        if (disk.contains(QLatin1String("/usb"))
            || fileContent(disk + QLatin1String("/removable")).startsWith('1'))
            continue;
        const int header = 4;
        for (const QByteArray &text : { fileContent(disk + QLatin1String("/device/serial")),
                 fileContent(disk + QLatin1String("/serial")),
                 fileContent(disk + QLatin1String("/device/vpd_pg80")).mid(header) }) {
            const QString serial = QString::fromLatin1(text.constData()).simplified();
            if (!serial.isEmpty()) {
                serials.append(serial);
                break;
            }
        }
    }
    return serials;
}

// Of the first built-in network card.
static QString networkAddress()
{
    QStringList cards;
    for (const QFileInfo &card :
        QDir(QStringLiteral("/sys/class/net")).entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot))
        if (QFile::exists(card.filePath() + QLatin1String("/device")))
            cards.append(card.canonicalFilePath());
    cards.sort();
    return QString::fromLatin1(fileContent(cards.value(0) + QLatin1String("/address"))).simplified();
}

KWComputerInfo *KWComputerInfo::instance()
{
    static KWComputerInfo info;
    return &info;
}

// The machine itself, whatever is installed on it. Only one without a disk of its own is known by its
// installation, as all were once.
KWComputerInfo::KWComputerInfo()
{
    const Processor processor;
    // Disks of virtual machines often have the same number in all of them.
    const QString address = processor.isVirtual ? networkAddress() : QString();
    const bool hasOwnDisks = !processor.isVirtual || !address.isEmpty();
    for (const QString &serial : hasOwnDisks ? diskSerials() : QStringList())
        m_identities.append(shortHash((processor.id + serial + address).toUtf8()));
    m_identities.append(shortHash(QSysInfo::machineUniqueId()));
    m_identities.removeAll(QString());
}

QStringList KWComputerInfo::machineCodes() const
{
    QStringList codes;
    for (const QString &identity : m_identities)
        codes.append(shortHash(identity.toUtf8()));
    return codes;
}

QString KWComputerInfo::machineCode() const { return machineCodes().value(0); }
