#ifndef TESTS_READER_HTTP_SERVER_H
#define TESTS_READER_HTTP_SERVER_H

#include <QProcess>

// Starts http_server.py over the files of a folder. Answers its address, or nothing.
inline QString startServer(QProcess *server, const QString &folder)
{
    server->start("python3", { qEnvironmentVariable("KW_SOURCE") + "/tests/reader/http_server.py", folder });
    while (!server->canReadLine())
        if (!server->waitForReadyRead(20000))
            return {};
    return "http://127.0.0.1:" + server->readLine().trimmed().split(' ').first();
}

#endif
