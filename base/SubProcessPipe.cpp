// Messages as frames over a stream socket. T bytes of text travel as
//   magic, T + 9, text, a zero byte, T + 9, "@YM@"      (numbers: 32 bits, little-endian)
#include <cstring>
#include <sys/socket.h>
#include <unistd.h>

#include <QtEndian>

#include "base/SubProcessTransport.h"
#include "base/UnixSocket.h"

static const int HeaderSize = 8;
// The zero byte, the repeated length (4) and the trailer (4). A text of 5 bytes has the length 14
// and a frame of 8 + 14 = 22 bytes.
static const uint32_t Overhead = 9; // what the length counts beyond the text
static const char Trailer[] = "@YM@";

class PipeTransport : public SubProcessTransport {
public:
    PipeTransport(const QByteArray &channel, Side side)
        : SubProcessTransport(channel, side)
    {
    }
    ~PipeTransport() override { PipeTransport::close(); }

    bool open() override;
    int read(QByteArray *message) override;
    int write(const QByteArray &message) override;
    void close() override;
    bool isOver() override
    {
        char next;
        // MSG_PEEK leaves the byte for read(). 0 means that the other end has closed and nothing
        // is left unread; a silent but open socket gives -1.
        return isPeerGone() || recv(m_socket, &next, 1, MSG_PEEK | MSG_DONTWAIT) == 0;
    }

private:
    enum Frame { Incomplete, Complete, Broken };

    bool acceptChild();
    void stopListening();
    Frame takeFrame(QByteArray *message);

    QByteArray m_path;
    int m_listener = -1, m_socket = -1;
    QByteArray m_received; // a socket cuts messages anywhere: what belongs to the next one stays here
};

bool PipeTransport::open()
{
    close();
    m_path = UnixSocket::path(m_channel);
    if (m_side == Parent)
        m_listener = UnixSocket::listenAt(m_path);
    else
        m_socket = UnixSocket::connectTo(m_path, OpenMs);
    return m_listener >= 0 || m_socket >= 0;
}

void PipeTransport::stopListening()
{
    if (m_listener >= 0) {
        ::close(m_listener);
        // The child never has a listener, so its close() leaves the parent's path alone.
        unlink(m_path.constData());
    }
    m_listener = -1;
}

void PipeTransport::close()
{
    stopListening();
    if (m_socket >= 0)
        ::close(m_socket);
    m_socket = -1;
    m_received.clear();
}

bool PipeTransport::acceptChild()
{
    // The parent accepts at its first read() or write(); a child has its socket since open() and
    // skips this. Waiting in slices lets it notice a child that ended without connecting.
    while (m_socket < 0 && m_listener >= 0) {
        if (UnixSocket::waitReadable(m_listener, SliceMs))
            m_socket = accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC);
        else if (isPeerGone())
            break;
    }
    if (m_socket >= 0)
        stopListening(); // so that nothing stays of it, however this process ends
    return m_socket >= 0;
}

PipeTransport::Frame PipeTransport::takeFrame(QByteArray *message)
{
    const int start = m_received.indexOf(QByteArray::fromRawData(Magic, sizeof Magic));
    // Drops what precedes the magic. Without one the last 3 bytes stay, as the next piece may
    // complete them: of 10 bytes, 10 - 4 + 1 = 7 go.
    m_received.remove(0, start >= 0 ? start : qMax(0, m_received.size() - int(sizeof Magic) + 1));
    if (start < 0 || m_received.size() < HeaderSize)
        return Incomplete;
    const uint32_t length = qFromLittleEndian<uint32_t>(m_received.constData() + 4);
    // Checked before the sums below: a smaller length would wrap in length - Overhead, and the
    // upper limit keeps `whole` within an int.
    if (length < Overhead || length > MaxMessage)
        return Broken;
    const int whole = HeaderSize + int(length);
    if (m_received.size() < whole)
        return Incomplete;
    // For a text of 5 bytes, whole is 22 and end stands at 14, behind header, text and zero byte.
    const char *end = m_received.constData() + whole - 8;
    if (qFromLittleEndian<uint32_t>(end) != length || memcmp(end + 4, Trailer, 4) != 0)
        return Broken;
    *message = m_received.mid(HeaderSize, int(length - Overhead));
    m_received.remove(0, whole);
    return Complete;
}

int PipeTransport::read(QByteArray *message)
{
    if (!acceptChild())
        return -1;
    for (;;) {
        // Comes before the waiting, because the last recv() may have brought this message along
        // with the one before.
        const Frame frame = takeFrame(message);
        if (frame == Complete)
            return message->size();
        if (frame == Broken) {
            // The socket stays open; a later read() searches for the next magic in what arrives
            // from then on.
            m_received.clear();
            return -1;
        }
        if (!UnixSocket::waitReadable(m_socket, SliceMs)) {
            // Asked only when nothing is readable, so that what a peer sent before its end is
            // still read.
            if (isPeerGone())
                return -1;
            continue;
        }
        char piece[65536];
        const ssize_t count = recv(m_socket, piece, sizeof piece, 0);
        if (count <= 0)
            return -1;
        m_received.append(piece, int(count));
    }
}

int PipeTransport::write(const QByteArray &message)
{
    if (uint32_t(message.size()) > MaxMessage - Overhead || !acceptChild())
        return -1;
    char length[4];
    qToLittleEndian(uint32_t(message.size()) + Overhead, length);
    QByteArray frame;
    // 17 are the 8 bytes of the header and the 9 of Overhead.
    frame.reserve(message.size() + 17);
    frame.append(Magic, 4).append(length, 4).append(message).append('\0').append(length, 4).append(
        Trailer, 4);
    return UnixSocket::sendAll(m_socket, frame.constData(), frame.size()) ? message.size() : -1;
}

std::unique_ptr<SubProcessTransport> newPipeTransport(
    const QByteArray &channel, SubProcessTransport::Side side)
{
    return std::make_unique<PipeTransport>(channel, side);
}
