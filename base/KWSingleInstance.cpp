/*
 * A file lock decides which process is the instance, and its holder listens on a socket beside it.
 * Later processes see isRunning() and hand over their text with sendMessage(), which waits for one
 * byte as a receipt. The instance reads through socket notifiers, so it answers only while its
 * event loop runs.
 */
#include "base/KWSingleInstance.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QCryptographicHash>
#include <QSocketNotifier>
#include <QtEndian>

#include "base/UnixSocket.h"

// A message is its length (32 bits, little-endian) and its UTF-8 text; one byte comes back for it.
static const uint32_t MaxMessage = 64u << 20;
static const char Received = 1;

QString displayName()
{
    const QString display = qEnvironmentVariable("DISPLAY", qEnvironmentVariable("WAYLAND_DISPLAY"));
    // The search for the point starts at the last colon, so "host.lan:0.0" becomes "host.lan:0"
    // and keeps the points of the host. Without a point left(-1) gives the whole name.
    return display.left(display.indexOf(QLatin1Char('.'), display.lastIndexOf(QLatin1Char(':')))); // ":0.0"
}

KWSingleInstance::KWSingleInstance(const QString &identity, QObject *parent)
    : QObject(parent)
{
    // The hash makes a short file name of fixed length from any identity; the path of a Unix
    // socket has little room.
    const QByteArray hash = QCryptographicHash::hash(identity.toUtf8(), QCryptographicHash::Sha1).toHex();
    m_path = UnixSocket::path("instance-" + hash.left(16));
    if (m_path.isEmpty())
        return;
    // The lock ends with its process, however that ends, so a socket that was left behind is no obstacle.
    m_lock = open((m_path + ".lock").constData(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600);
    // Only EWOULDBLOCK says that somebody else holds the lock, as flock() can fail for other
    // reasons too.
    m_running = m_lock >= 0 && flock(m_lock, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
    // Listening comes after the lock, so of two programs that start together one alone makes the
    // socket.
    m_listener = m_lock >= 0 && !m_running ? UnixSocket::listenAt(m_path) : -1;
    if (m_listener < 0)
        return;
    auto *notifier = new QSocketNotifier(m_listener, QSocketNotifier::Read, this);
    connect(notifier, &QSocketNotifier::activated, this, &KWSingleInstance::acceptPeer);
}

KWSingleInstance::~KWSingleInstance()
{
    if (m_listener >= 0) {
        close(m_listener);
        // The socket's file goes while the lock is still held. Later it could already be that of
        // the next instance.
        unlink(m_path.constData());
    }
    if (m_lock >= 0)
        close(m_lock);
}

bool KWSingleInstance::isRunning() { return m_running; }

bool KWSingleInstance::sendMessage(const QString &text, int timeoutMs)
{
    const int peer = isRunning() ? UnixSocket::connectTo(m_path, timeoutMs) : -1;
    if (peer < 0)
        return false;
    // 1500 ms become 1 s and 500000 µs. The limit holds for single steps, so the whole call may
    // take longer than timeoutMs.
    const timeval patience = { timeoutMs / 1000, timeoutMs % 1000 * 1000 };
    setsockopt(peer, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    const QByteArray utf8 = text.toUtf8();
    char length[4];
    qToLittleEndian(uint32_t(utf8.size()), length);
    char answer = 0;
    // A peer that closes without the receipt makes recv() return 0, and the message counts as not
    // received.
    const bool received = UnixSocket::sendAll(peer, length, sizeof length)
        && UnixSocket::sendAll(peer, utf8.constData(), utf8.size())
        && UnixSocket::waitReadable(peer, timeoutMs) && recv(peer, &answer, 1, 0) == 1 && answer == Received;
    close(peer);
    return received;
}

void KWSingleInstance::acceptPeer()
{
    const int peer = accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
    if (peer >= 0)
        readPeer(peer);
}

// Collects one message as it comes, so that a slow or silent sender holds up nobody.
void KWSingleInstance::readPeer(int peer)
{
    auto *notifier = new QSocketNotifier(peer, QSocketNotifier::Read, this);
    // The notifier owns the descriptor: it is closed after the message, or together with this
    // object.
    connect(notifier, &QObject::destroyed, [peer] { close(peer); });
    connect(notifier, &QSocketNotifier::activated, this,
        [this, peer, notifier, received = QByteArray()]() mutable {
            char piece[65536];
            const ssize_t count = recv(peer, piece, sizeof piece, 0);
            if (count < 0 && (errno == EAGAIN || errno == EINTR))
                return;
            received.append(piece, int(qMax<ssize_t>(count, 0)));
            // "abc" comes as 3, 0, 0, 0 and three letters. After five bytes 1 >= 3 fails and
            // reading goes on; after seven the message is whole.
            const uint32_t length = received.size() < 4 ? 0
                                                        : qFromLittleEndian<uint32_t>(received.constData());
            const bool whole = received.size() >= 4 && uint32_t(received.size()) - 4 >= length;
            // Reading also ends when the sender is gone, or when the first four bytes announce too
            // much.
            if (!whole && count > 0 && length <= MaxMessage)
                return;
            // deleteLater() acts only later, and until then the notifier could fire again.
            notifier->setEnabled(false);
            notifier->deleteLater();
            // The receipt goes out before the signal, so the sender doesn't wait for the slots. If
            // it can't be sent, the message isn't reported.
            if (whole && length <= MaxMessage && UnixSocket::sendAll(peer, &Received, 1))
                emit messageReceived(QString::fromUtf8(received.constData() + 4, int(length)));
        });
}
