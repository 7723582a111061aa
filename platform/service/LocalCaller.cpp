/*
 * Collects one HTTP request from a socket, gives it to the handler and sends back a single answer.
 * Bytes gather in m_received; read() runs whenever more arrive, and m_bodyLength tells it whether
 * the head or the body is still awaited. A refusal, the handler's result and the timeout all go
 * through answer(), where m_answered lets the first one win. The object owns its socket and goes
 * away when the caller hangs up or the farewell time is over.
 */
#include "platform/service/LocalCaller.h"

#include <sys/socket.h>

#include <QTcpSocket>
#include <QTimer>

static const int MaxHead = 16 << 10, MaxBody = 16 << 20;
static const int RequestMs = 5000, FarewellMs = 5000;

LocalCaller::LocalCaller(QTcpSocket *socket, LocalServer::Handler handler)
    : QObject(socket->parent())
    , m_socket(socket)
    , m_handler(std::move(handler))
{
    socket->setParent(this);
    // Bytes that came before this connection raise no new signal, hence the direct read() at the
    // end.
    connect(socket, &QTcpSocket::readyRead, this, &LocalCaller::read);
    connect(socket, &QTcpSocket::disconnected, this, &QObject::deleteLater);
    QTimer::singleShot(RequestMs, this, [this] { answer({ 408, {}, {} }); });
    read();
}

void LocalCaller::read()
{
    m_received += m_socket->readAll();
    if (m_answered)
        return m_received.clear();
    // Still -1 after readHead() means that the blank line has not come yet, so the next bytes try
    // again.
    if (m_bodyLength < 0) {
        const int refused = readHead();
        if (refused != 0)
            return answer({ refused, {}, {} });
    }
    if (m_bodyLength < 0 || m_received.size() < m_bodyLength)
        return;
    m_request.body = m_received.left(m_bodyLength);
    answer(m_handler(m_request));
}

int LocalCaller::readHead()
{
    const int end = m_received.indexOf("\r\n\r\n");
    // The blank line may be missing, end being -1; then the bytes so far count against the limit,
    // or a head without end would grow forever.
    if (end > MaxHead || (end < 0 && m_received.size() > MaxHead))
        return 431;
    if (end < 0)
        return 0;
    const QList<QByteArray> lines = m_received.left(end).split('\n');
    const QList<QByteArray> start = lines[0].trimmed().split(' ');
    if (start.size() != 3 || !start[2].startsWith("HTTP/1."))
        return 400;
    const QList<QByteArray> target = start[1].split('?');
    m_request.method = start[0];
    m_request.path = target[0];
    m_request.query = target.value(1);
    for (const QByteArray &line : lines.mid(1)) {
        const int colon = line.indexOf(':');
        if (colon <= 0)
            return 400;
        QByteArray &value = m_request.headers[line.left(colon).toLower()];
        // Two Content-Length lines of 5 become "5, 5", which is no number and gets 400.
        value += (value.isEmpty() ? "" : ", ") + line.mid(colon + 1).trimmed(); // said twice, it fits nothing
    }
    m_received.remove(0, end + 4);
    const int refused = refusal();
    // refusal() has checked the number by now, so it fits an int. Without the header it is 0, and
    // the handler runs at once with an empty body.
    m_bodyLength = refused == 0 ? m_request.headers.value("content-length", "0").toInt() : 0;
    return refused;
}

int LocalCaller::refusal() const
{
    const QMap<QByteArray, QByteArray> &headers = m_request.headers;
    for (const char *browser : { "origin", "referer", "sec-fetch-site", "sec-fetch-mode" }) {
        if (headers.contains(browser))
            return 403;
    }
    // A web page whose name leads to this machine is none of its programs.
    const QByteArray host = headers.value("host").split(':')[0].toLower();
    if (host != "127.0.0.1" && host != "localhost")
        return 403;
    bool isNumber = false;
    const qulonglong length = headers.value("content-length", "0").toULongLong(&isNumber);
    // The body is measured by Content-Length alone, so a chunked one is refused first. 16777216
    // bytes still pass, 16777217 get 413.
    return headers.contains("transfer-encoding") ? 411 : !isNumber ? 400 : length > MaxBody ? 413 : 0;
}

void LocalCaller::answer(const LocalAnswer &answer)
{
    if (m_answered)
        return;
    m_answered = true;
    m_received.clear();
    // Runs when this object dies, not now: the answer needs the event loop to leave.
    if (answer.afterwards)
        connect(this, &QObject::destroyed, answer.afterwards);
    m_socket->write("HTTP/1.1 " + QByteArray::number(answer.status)
        + " \r\nConnection: close\r\nCache-Control: no-store\r\nContent-Length: "
        + QByteArray::number(answer.body.size()) + "\r\n\r\n" + answer.body);
    // A caller who still sends would lose the answer if this end closed on him.
    const auto sayGoodbye = [this] {
        // A long answer leaves in several pieces, so only the last closes the sending side. The
        // receiving side stays open, and read() discards what still comes.
        if (m_socket->bytesToWrite() == 0)
            shutdown(int(m_socket->socketDescriptor()), SHUT_WR);
    };
    connect(m_socket, &QTcpSocket::bytesWritten, this, sayGoodbye);
    QTimer::singleShot(FarewellMs, this, &QObject::deleteLater);
}
