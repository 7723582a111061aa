/*
 * Carries JSON objects over a local socket, one a line, between programs of the same user.
 * Arriving bytes go through read(), which cuts them into lines and queues them, then through
 * deliver(), which parses one line per event and emits it. A line that is too long or no JSON
 * object ends the connection by way of refuse().
 */
#include "automation/component/KWComponentChannel.h"

#include <sys/socket.h>
#include <unistd.h>

#include <QJsonDocument>

static const qint64 MaxMessage = 256 << 20; // a document's bytes travel in one

// The kernel supplies the peer's user id, so the other program cannot choose it. A failed query
// counts as a foreign user.
static bool isOwnUser(const QLocalSocket &socket)
{
    ucred peer = {};
    socklen_t size = sizeof peer;
    return getsockopt(int(socket.socketDescriptor()), SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0
        && peer.uid == getuid();
}

KWComponentChannel::KWComponentChannel(QLocalSocket *socket, QObject *parent)
    : QObject(parent)
    , m_socket(socket)
{
    socket->setParent(this);
    connect(socket, &QLocalSocket::readyRead, this, &KWComponentChannel::read);
    connect(socket, &QLocalSocket::disconnected, this, &KWComponentChannel::closed);
    // Nobody can be connected to closed() yet, so a caller learns from isOpen() that the socket
    // was dropped. Otherwise read() fetches what arrived before readyRead was connected.
    if (!isOwnUser(*socket))
        socket->abort();
    else
        read();
}

static QByteArray lineOf(const QJsonObject &message)
{
    return QJsonDocument(message).toJson(QJsonDocument::Compact) + '\n';
}

void KWComponentChannel::send(const QJsonObject &message)
{
    if (m_socket->bytesToWrite() > MaxMessage) // nobody reads there
        m_socket->abort();
    if (!isOpen())
        return;
    const QByteArray line = lineOf(message);
    const QJsonValue id = message.value(QLatin1String("id"));
    // The replacement keeps the id, so that a caller who waits for this answer gets an error
    // instead of waiting on.
    m_socket->write(line.size() <= MaxMessage
            ? line
            : lineOf({ { "id", id }, { "error", QStringLiteral("the message is too long") } }));
}

void KWComponentChannel::read()
{
    const QByteArray piece = m_socket->readAll();
    int from = 0;
    // With {"a": left in m_begun, the piece 1}\n{"b" queues {"a":1} and leaves {"b" for the next
    // read.
    for (int end; (end = piece.indexOf('\n', from)) >= 0; from = end + 1) {
        m_waiting.enqueue(m_begun + piece.mid(from, end - from));
        m_begun.clear();
        QMetaObject::invokeMethod(this, &KWComponentChannel::deliver, Qt::QueuedConnection);
    }
    m_begun += piece.mid(from);
    if (m_begun.size() > MaxMessage)
        refuse(QStringLiteral("the message is too long"));
}

void KWComponentChannel::deliver()
{
    // Each queued line has its own call of deliver(), but refuse() may have emptied the queue
    // since.
    if (m_waiting.isEmpty())
        return;
    QJsonParseError error;
    const QJsonDocument message = QJsonDocument::fromJson(m_waiting.dequeue(), &error);
    if (message.isObject())
        emit received(message.object());
    else
        refuse(
            error.error == QJsonParseError::NoError ? QStringLiteral("no JSON object") : error.errorString());
}

// Whoever sends no messages is not listened to any longer.
void KWComponentChannel::refuse(const QString &why)
{
    m_begun.clear();
    m_waiting.clear();
    disconnect(m_socket, &QLocalSocket::readyRead, this, nullptr);
    send({ { "error", why } });
    close();
}

QJsonValue KWComponentChannel::toJson(const QVariant &value)
{
    if (value.userType() == QMetaType::QByteArray)
        return QString::fromLatin1(value.toByteArray().toBase64());
    return QJsonValue::fromVariant(value);
}

QVariant KWComponentChannel::toVariant(const QJsonValue &value, int type)
{
    // Bytes that are no string or no valid Base64 give an invalid QVariant. Other values keep the
    // type that JSON gives them, and the caller converts.
    if (type == QMetaType::QByteArray) {
        const auto bytes = QByteArray::fromBase64Encoding(
            value.toString().toLatin1(), QByteArray::AbortOnBase64DecodingErrors);
        return value.isString() && bytes ? QVariant(*bytes) : QVariant();
    }
    return value.toVariant();
}
