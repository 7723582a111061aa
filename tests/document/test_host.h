// What stands around the document model in its tests: a global manager with an HTTP client, a server that
// sends as slowly as the test wants, a folder, and the document manager.
#ifndef TESTS_DOCUMENT_TEST_HOST_H
#define TESTS_DOCUMENT_TEST_HOST_H

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

#include <QByteArray>
#include <QString>

#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"

IKWDocManager *docManager();

QString testFile(const QString &name); // a path in the test program's folder, which goes with it
QString writeTestFile(const QString &name, const QByteArray &data);

// Runs the event loop until the condition holds; false after ten seconds.
bool waitFor(const std::function<bool()> &condition);

// Answers every GET with the file, and keeps what is posted.
class TestServer {
public:
    explicit TestServer(const QByteArray &file, const QString &fileName = QString());
    ~TestServer();

    QString address() const;   // ends in the file name
    void holdAfter(int bytes); // the next answer stops there ...
    void goOn();               // ... until this
    void breakOff();           // ... or this
    QByteArray posted();       // body of the last POST
    QByteArray request();      // head of the last request

private:
    void serve();
    void answer(int connection);

    QByteArray m_file, m_request, m_posted;
    QString m_fileName;
    int m_socket = -1, m_port = 0;
    std::mutex m_lock;
    std::condition_variable m_change;
    int m_hold = -1;
    bool m_broken = false;
    std::thread m_thread;
};

#endif
