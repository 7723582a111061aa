// Both ends of a component's connection: JSON objects, one a line, over a local socket. automation/README.md
// describes them.
#ifndef AUTOMATION_COMPONENT_KWCOMPONENTCHANNEL_H
#define AUTOMATION_COMPONENT_KWCOMPONENTCHANNEL_H

#include <QJsonObject>
#include <QLocalSocket>
#include <QQueue>
#include <QVariant>

class KWComponentChannel : public QObject {
    Q_OBJECT
public:
    // Takes the connected socket. Another user's is closed at once.
    explicit KWComponentChannel(QLocalSocket *socket, QObject *parent = nullptr);

    bool isOpen() const { return m_socket->state() == QLocalSocket::ConnectedState; }
    void send(const QJsonObject &message);
    void close() { m_socket->disconnectFromServer(); } // what was sent still arrives
    int descriptor() const { return int(m_socket->socketDescriptor()); }

    // Values of the types of KWComponentClass. Only what is sent as another type is converted: bytes as
    // Base64.
    static QJsonValue toJson(const QVariant &value);
    static QVariant toVariant(const QJsonValue &value, int type);

signals:
    // One message an event, so that those behind it arrive while a slot runs an event loop of its own.
    void received(const QJsonObject &message);
    void closed();

private:
    void read();
    void deliver();
    void refuse(const QString &why);

    QLocalSocket *m_socket;
    QByteArray m_begun;           // of a line that is not whole yet
    QQueue<QByteArray> m_waiting; // whole lines
};

#endif
