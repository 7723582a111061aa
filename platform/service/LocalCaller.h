// One caller of the local server: reads his request within its limits, answers, and ends.
#ifndef PLATFORM_SERVICE_LOCALCALLER_H
#define PLATFORM_SERVICE_LOCALCALLER_H

#include "platform/service/LocalServer.h"

class QTcpSocket;

class LocalCaller : public QObject {
public:
    LocalCaller(QTcpSocket *socket, LocalServer::Handler handler); // deletes itself

private:
    void read();
    int readHead(); // the status that refuses it, else 0
    int refusal() const;
    void answer(const LocalAnswer &answer);

    QTcpSocket *m_socket;
    const LocalServer::Handler m_handler;
    LocalRequest m_request;
    QByteArray m_received; // of the head, then of the body
    int m_bodyLength = -1; // -1: the head is not complete
    bool m_answered = false;
};

#endif
