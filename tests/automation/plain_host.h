#ifndef TESTS_AUTOMATION_PLAIN_HOST_H
#define TESTS_AUTOMATION_PLAIN_HOST_H

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QLocalSocket>
#include <QProcess>
#include <gtest/gtest.h>

// A program that knows nothing but the socket.
class PlainHost {
public:
    PlainHost()
    {
        QProcess start;
        start.start(qEnvironmentVariable("KW_INST") + "/quorelreader/QuorelReaderAPI", { "-embedding" });
        EXPECT_TRUE(start.waitForFinished());
        socket.connectToServer(QString::fromUtf8(start.readAll()).trimmed());
        EXPECT_TRUE(socket.waitForConnected());
    }
    void send(const QByteArray &line) { socket.write(line + '\n'); }
    QJsonObject next()
    {
        while (!socket.canReadLine() && socket.waitForReadyRead(20000)) { }
        return QJsonDocument::fromJson(socket.readLine()).object();
    }
    QJsonObject ask(const QByteArray &line)
    {
        send(line);
        QJsonObject answer = next();
        while (answer.contains("event"))
            answer = next();
        return answer;
    }
    bool isCut()
    {
        return socket.state() == QLocalSocket::UnconnectedState || socket.waitForDisconnected(20000);
    }

    QLocalSocket socket;
};

#endif
