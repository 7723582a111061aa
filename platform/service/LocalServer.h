// A small HTTP server for the programs of this user on this machine. Web pages and other users get nothing.
#ifndef PLATFORM_SERVICE_LOCALSERVER_H
#define PLATFORM_SERVICE_LOCALSERVER_H

#include <functional>

#include <QMap>
#include <QTcpServer>

struct LocalRequest {
    QByteArray method, path, query;
    QMap<QByteArray, QByteArray> headers; // names in lower case
    QByteArray body;
};

struct LocalAnswer {
    int status = 200;
    QByteArray body;
    std::function<void()> afterwards; // when the caller has the answer
};

class LocalServer : public QTcpServer {
public:
    using Handler = std::function<LocalAnswer(const LocalRequest &)>;

    explicit LocalServer(Handler handler, QObject *parent = nullptr);

private:
    void acceptCaller();

    Handler m_handler;
};

#endif
