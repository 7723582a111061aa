// The channel between the platform's parent process and its child programs: whole messages over a Unix socket
// ("-pipe") or a shared memory ("-shm"). One request and its replies at a time.
#ifndef BASE_SUBPROCESS_H
#define BASE_SUBPROCESS_H

#include <memory>

#include <QByteArray>

#include "base/KWExport.h"

class SubProcessTransport;

class KW_EXPORT SubProcessClient { // the child's end
public:
    SubProcessClient(const QByteArray &mode, const QByteArray &channel);
    ~SubProcessClient();

    bool start(); // opens what the parent made; waits up to 5 s
    int read(
        QByteArray *message); // waits for one whole message: its length; -1 when channel or parent is gone
    int write(const QByteArray &message); // its length, -1
    bool isOver();                        // the parent has closed the channel, or is gone
    void stop();

private:
    std::unique_ptr<SubProcessTransport> m_transport;
};

class KW_EXPORT SubProcessServer { // the parent's end
public:
    SubProcessServer(const QByteArray &mode, const QByteArray &channel);
    ~SubProcessServer();

    bool start();              // makes everything; call it before the child starts
    void setChild(qint64 pid); // reading and writing end with -1 when this process has ended
    int read(QByteArray *message);
    int write(const QByteArray &message);
    void stop();

private:
    std::unique_ptr<SubProcessTransport> m_transport;
};

#endif
