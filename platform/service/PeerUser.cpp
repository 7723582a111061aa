#include "platform/service/PeerUser.h"

#include <arpa/inet.h>
#include <unistd.h>

#include <QFile>
#include <QHostAddress>
#include <QTcpSocket>

// An address as the kernel's table of connections writes it.
static QByteArray tableAddress(const QHostAddress &address, quint16 port)
{
    char text[16];
    snprintf(text, sizeof text, "%08X:%04X", htonl(address.toIPv4Address()), port);
    return text;
}

bool isOwnUser(const QTcpSocket &socket)
{
    const QByteArray caller = tableAddress(socket.peerAddress(), socket.peerPort()),
                     here = tableAddress(socket.localAddress(), socket.localPort());
    for (const char *path : { "/proc/self/net/tcp", "/proc/self/net/tcp6" }) { // IPv6 sockets speak IPv4, too
        QFile table(QString::fromLatin1(path));
        if (!table.open(QIODevice::ReadOnly))
            continue;
        for (const QByteArray &line : table.readAll().split('\n')) {
            const QList<QByteArray> fields = line.simplified().split(' '); // 1 from, 2 to, 7 user, 9 inode
            if (fields.size() > 9 && fields[1].endsWith(caller) && fields[2].endsWith(here))
                return fields[9] != "0"
                    && fields[7].toUInt() == getuid(); // one closed by now counts as root's
        }
    }
    return false;
}
