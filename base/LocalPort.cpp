#include "base/LocalPort.h"

#include <unistd.h>

#include <QFile>

PortOwner ownerOfPort(quint16 port)
{
    const QByteArray end = ':' + QByteArray::number(port, 16).toUpper().rightJustified(4, '0');
    PortOwner owner = PortOwner::Nobody;
    for (const char *path : { "/proc/self/net/tcp", "/proc/self/net/tcp6" }) {
        QFile table(QString::fromLatin1(path));
        const QByteArray lines = table.open(QIODevice::ReadOnly) ? table.readAll() : QByteArray();
        for (const QByteArray &line : lines.split('\n')) {
            const QList<QByteArray> fields = line.simplified().split(' '); // 1 address, 3 state, 7 user
            if (fields.size() <= 7 || !fields[1].endsWith(end) || fields[3] != "0A") // listening
                continue;
            if (fields[7].toUInt() != getuid())
                return PortOwner::SomebodyElse;
            owner = PortOwner::ThisUser;
        }
    }
    return owner;
}
