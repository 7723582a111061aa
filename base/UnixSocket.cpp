/*
 * Makes stream sockets that are files in the user's private runtime folder, connects to them and
 * sends through them. A name goes through path(), and its result to listenAt() at one end and
 * connectTo() at the other; an empty path is refused there, so callers needn't check it between.
 * The descriptors returned belong to the caller, who has to close them.
 */
#include "base/UnixSocket.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <QElapsedTimer>
#include <QFile>

#include "base/KWPaths.h"

namespace UnixSocket {

QByteArray path(const QByteArray &name)
{
    const QByteArray folder = QFile::encodeName(privateRuntimePath());
    if (folder.isEmpty() || name.isEmpty() || name.startsWith('.') || name.contains('/')
        || name.contains('\0'))
        return {};
    return folder + '/' + name;
}

static bool fillAddress(const QByteArray &path, sockaddr_un *address)
{
    memset(address, 0, sizeof *address);
    address->sun_family = AF_UNIX;
    // One byte must remain for the zero that ends the path.
    if (path.isEmpty() || size_t(path.size()) >= sizeof address->sun_path)
        return false;
    memcpy(address->sun_path, path.constData(), size_t(path.size()));
    return true;
}

int listenAt(const QByteArray &path)
{
    sockaddr_un address;
    if (!fillAddress(path, &address))
        return -1;
    const int listener = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    // bind() refuses a path that exists, as a process that was killed leaves one behind.
    unlink(path.constData());
    const mode_t old = umask(0177); // the socket is born with mode 0600
    // If socket() has failed, bind() fails on -1 as well, so one check covers both.
    const bool bound = bind(listener, reinterpret_cast<sockaddr *>(&address), sizeof address) == 0;
    umask(old);
    if (bound && listen(listener, 16) == 0)
        return listener;
    if (listener >= 0)
        close(listener);
    return -1;
}

int connectTo(const QByteArray &path, int timeoutMs)
{
    sockaddr_un address;
    if (!fillAddress(path, &address))
        return -1;
    QElapsedTimer timer;
    timer.start();
    for (;;) {
        // With a full queue a blocking connect() would wait as long as the listener hangs.
        const int peer = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
        if (peer >= 0 && connect(peer, reinterpret_cast<sockaddr *>(&address), sizeof address) == 0) {
            // Blocking again, because sendAll() takes the EAGAIN of a full buffer for a failure.
            fcntl(peer, F_SETFL, fcntl(peer, F_GETFL) & ~O_NONBLOCK);
            return peer;
        }
        if (peer >= 0)
            close(peer);
        if (timer.elapsed() >= timeoutMs)
            return -1;
        usleep(20 * 1000);
    }
}

bool sendAll(int socket, const char *bytes, qint64 count)
{
    while (count > 0) {
        // Without MSG_NOSIGNAL a closed peer would end this process with SIGPIPE instead of an
        // error.
        const ssize_t sent = send(socket, bytes, size_t(count), MSG_NOSIGNAL);
        if (sent < 0 && errno != EINTR)
            return false;
        if (sent > 0) {
            bytes += sent;
            count -= sent;
        }
    }
    return true;
}

bool waitReadable(int socket, int timeoutMs)
{
    pollfd wanted = { socket, POLLIN, 0 };
    return poll(&wanted, 1, timeoutMs) > 0;
}

} // namespace UnixSocket
