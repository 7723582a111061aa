/*
 * Talks to the server as a bare client of its local socket, with one JSON object on a line in each
 * direction. The constructor gets the socket's name from a short-lived process and connects; ask
 * then sends a line and waits for the answer, passing over events. serverProcesses finds the
 * running servers through /proc.
 */
#ifndef TESTS_AUTOMATION_PLAIN_HOST_H
#define TESTS_AUTOMATION_PLAIN_HOST_H

#include <QDir>
#include <QFile>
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
        // The started process prints the socket's name and exits, so all its output is there to
        // read afterwards.
        EXPECT_TRUE(start.waitForFinished());
        socket.connectToServer(QString::fromUtf8(start.readAll()).trimmed());
        EXPECT_TRUE(socket.waitForConnected());
    }
    void send(const QByteArray &line) { socket.write(line + '\n'); }
    QJsonObject next()
    {
        // Waits for a whole line, since one may arrive in pieces. After 20 seconds of silence the
        // result is an empty object, which also ends the loop in answer.
        while (!socket.canReadLine() && socket.waitForReadyRead(20000)) { }
        return QJsonDocument::fromJson(socket.readLine()).object();
    }
    QJsonObject answer()
    {
        QJsonObject message = next();
        while (message.contains("event"))
            message = next();
        return message;
    }
    QJsonObject ask(const QByteArray &line)
    {
        send(line);
        return answer();
    }
    bool isCut()
    {
        // waitForDisconnected returns false on a socket that is already unconnected, so the state
        // is checked first.
        return socket.state() == QLocalSocket::UnconnectedState || socket.waitForDisconnected(20000);
    }

    QLocalSocket socket;
};

// Of this program's server: the one that listens, and "-connection" for each host. Others may run one, too.
inline QList<pid_t> serverProcesses(const QByteArray &option = QByteArray())
{
    const auto contentOf = [](const QString &path) {
        QFile file(path);
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    };
    QList<pid_t> found;
    for (const QString &id : QDir("/proc").entryList({ "[0-9]*" }, QDir::Dirs)) {
        if (QFileInfo("/proc/" + id + "/exe").symLinkTarget().endsWith("/QuorelReaderAPI")
            && contentOf("/proc/" + id + "/environ").contains(qgetenv("XDG_RUNTIME_DIR"))
            && contentOf("/proc/" + id + "/cmdline").contains(option))
            found.append(id.toInt());
    }
    return found;
}

#endif
