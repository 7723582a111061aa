/*
 * Takes each waiting connection and asks isOwnUser() about its other end. An accepted socket goes
 * to a LocalCaller, which then owns it; a refused one is deleted unread.
 */
#include "platform/service/LocalServer.h"

#include <QTcpSocket>

#include "platform/service/LocalCaller.h"
#include "platform/service/PeerUser.h"

LocalServer::LocalServer(Handler handler, QObject *parent)
    : QTcpServer(parent)
    , m_handler(std::move(handler))
{
    connect(this, &QTcpServer::newConnection, this, &LocalServer::acceptCaller);
}

void LocalServer::acceptCaller()
{
    while (QTcpSocket *socket = nextPendingConnection()) {
        if (isOwnUser(*socket))
            new LocalCaller(socket, m_handler);
        else
            delete socket;
    }
}
