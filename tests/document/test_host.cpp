/*
 * Gives the document manager a small host inside the test process and a loopback HTTP server to
 * exchange files with. The host's client speaks HTTP/1.0 over plain sockets; an asynchronous
 * download reads on its own thread and queues its signals to the client's thread, so a test must
 * pump events, as waitFor does. The server answers one connection at a time on another thread,
 * while the test stops, resumes or cuts off a file midway through state guarded by one mutex.
 */
#include "tests/document/test_host.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QFile>
#include <QPointer>
#include <QTemporaryDir>
#include <QUrl>

#include "base/IKWCurlManager.h"
#include "base/IKWGlobalManager.h"

namespace {

int connectTo(int port)
{
    sockaddr_in place = {};
    place.sin_family = AF_INET;
    place.sin_port = htons(uint16_t(port));
    place.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const int connection = socket(AF_INET, SOCK_STREAM, 0);
    if (connect(connection, reinterpret_cast<sockaddr *>(&place), sizeof place) == 0)
        return connection;
    close(connection);
    return -1;
}

// A plain HTTP client for 127.0.0.1.
class TestClient : public IKWCurlManager {
public:
    explicit TestClient(QObject *parent)
        : IKWCurlManager(parent)
    {
    }
    // The worker uses this object's members, and destroying a joinable std::thread ends the
    // program, so it is joined first.
    ~TestClient() override { stop(); }

    void addHeader(const std::string &name, const std::string &value) override
    {
        // Headers pile up until the next GET or POST takes them all with std::exchange, so they
        // apply to one request.
        m_headers += QByteArray::fromStdString(name + ": " + value + "\r\n");
    }
    int downloadToFile(const std::string &url, const std::string &path, bool) override
    {
        QFile file(QString::fromStdString(path));
        // The target is opened only after the whole body came in, so a failed download leaves an
        // existing file as it was.
        const bool done = run(get(url), url, nullptr) && file.open(QIODevice::WriteOnly)
            && file.write(m_body) == m_body.size();
        return finish(done) ? 0 : 1;
    }
    QBuffer *downloadToMemory(const std::string &url, bool asynchronous) override
    {
        const QByteArray request = get(url);
        if (!asynchronous)
            return finish(run(request, url, nullptr)) ? buffer() : nullptr;
        // An earlier asynchronous download must have gone through finish() by now, because
        // assigning to a joinable std::thread terminates the program.
        m_thread = std::thread([=] {
            const auto piece = [this](const QByteArray &data) {
                QMetaObject::invokeMethod(
                    this, [=] { emit DataArrived(data); }, Qt::QueuedConnection);
            };
            const bool done = run(request, url, piece);
            // Queued behind all the pieces, so the final signal follows the last DataArrived. It
            // cannot run on the worker itself, because finish() joins that thread.
            QMetaObject::invokeMethod(
                this, [=] { finish(done); }, Qt::QueuedConnection);
        });
        return nullptr;
    }
    QBuffer *memoryBuffer() override { return m_buffer; }
    const char *downloadFileName() override { return m_fileName.constData(); }
    int uploadFile(const std::string &path, const std::string &url, const std::string &name, bool) override
    {
        QFile file(QString::fromStdString(path));
        if (!file.open(QIODevice::ReadOnly))
            return 1;
        const QByteArray data = file.readAll();
        return uploadData(url, name, data.constData(), data.size(), false);
    }
    int uploadData(
        const std::string &url, const std::string &name, const char *data, int length, bool) override
    {
        m_uploadName = QByteArray::fromStdString(name);
        const QByteArray request = "POST " + path(url) + " HTTP/1.0\r\n"
            + std::exchange(m_headers, QByteArray()) + "X-Name: " + m_uploadName
            + "\r\nContent-Length: " + QByteArray::number(length) + "\r\n\r\n" + QByteArray(data, length);
        return finish(run(request, url, nullptr)) ? 0 : 1;
    }
    const char *uploadFileName() override { return m_uploadName.constData(); }
    int post(const std::string &, const std::string &, bool) override { return 1; }
    const char *responseText() override { return m_body.constData(); }
    int state() override { return m_state; }

private:
    static QByteArray path(const std::string &url)
    {
        return QUrl(QString::fromStdString(url)).toEncoded(QUrl::RemoveScheme | QUrl::RemoveAuthority);
    }
    QByteArray get(const std::string &url)
    {
        return "GET " + path(url) + " HTTP/1.0\r\n" + std::exchange(m_headers, QByteArray()) + "\r\n";
    }
    // Ownership passes to the receiver: the buffer has no parent, and the QPointer turns null once
    // it is deleted.
    QBuffer *buffer()
    {
        m_buffer = new QBuffer;
        m_buffer->setData(m_body);
        m_buffer->open(QIODevice::ReadOnly);
        return m_buffer;
    }
    bool finish(bool done)
    {
        // The worker is joined and the state set before the signal, so a slot can read state() and
        // start another download at once.
        stop();
        m_state = done ? 3 : 2;
        if (done)
            emit RequestSuccess();
        else
            emit RequestError();
        return done;
    }
    void stop()
    {
        // Shutdown wakes a recv() blocked in the worker, which would otherwise keep join() waiting
        // for the server. Closing the descriptor stays with run().
        if (m_connection >= 0)
            shutdown(m_connection, SHUT_RDWR);
        if (m_thread.joinable())
            m_thread.join();
    }
    // Any thread. True when all that the server announced came in.
    bool run(const QByteArray &request, const std::string &url, const std::function<void(QByteArray)> &piece)
    {
        m_body.clear();
        m_fileName.clear();
        m_connection = connectTo(QUrl(QString::fromStdString(url)).port());
        if (m_connection < 0)
            return false;
        for (int sent = 0; sent < request.size();)
            sent += int(
                send(m_connection, request.constData() + sent, size_t(request.size() - sent), MSG_NOSIGNAL));
        QByteArray head;
        // -1 means the blank line after the headers has not come yet. If the connection ends that
        // early, the final comparison fails, since no body size is -1.
        qint64 expected = -1;
        char data[8192];
        for (ssize_t n; (n = recv(m_connection, data, sizeof data, 0)) > 0;) {
            QByteArray part(data, int(n));
            if (expected < 0) {
                head += part;
                const int end = head.indexOf("\r\n\r\n");
                if (end < 0)
                    continue;
                part = head.mid(end + 4);
                // A missing length converts to 0, so then only an empty body counts as complete.
                expected = header(head, "Content-Length: ").toLongLong();
                m_fileName = header(head, "X-File: ");
            }
            m_body += part;
            if (piece && !part.isEmpty())
                piece(part);
        }
        // The number is taken out before closing, so a later stop() cannot shut down a descriptor
        // the system has reused.
        close(m_connection.exchange(-1));
        return m_body.size() == expected;
    }
    static QByteArray header(const QByteArray &head, const char *name)
    {
        const int at = head.indexOf(name);
        const int begin = at + int(strlen(name));
        return at < 0 ? QByteArray() : head.mid(begin, head.indexOf('\r', begin) - begin);
    }

    QByteArray m_headers, m_body, m_fileName, m_uploadName;
    QPointer<QBuffer> m_buffer;
    std::atomic<int> m_state{ 0 }, m_connection{ -1 };
    std::thread m_thread;
};

// Paths come back empty, names unchanged and managers null, apart from a log path in the temporary
// folder and a new client from each newCurlManager() call.
class TestGlobal : public IKWGlobalManager {
public:
    QString programPath() override { return QString(); }
    QString resourcePath() override { return QString(); }
    QString qrcPath(const QString &name) override { return name; }
    QString configPath() override { return QString(); }
    QString configFile(const QString &name) override { return name; }
    QString userConfigPath() override { return QString(); }
    QString userConfigFile(const QString &name) override { return name; }
    QString userHistoryPath() override { return QString(); }
    QString userHistoryFile(const QString &name) override { return name; }
    QString userLogPath() override { return testFile(QStringLiteral("log")); }
    QString frameDir() override { return QString(); }
    QString lastOpenFilePath() override { return QString(); }
    void setLastOpenFilePath(const QString &) override { }
    QString lastSaveFilePath() override { return QString(); }
    void setLastSaveFilePath(const QString &) override { }
    QString lastImagePath() override { return QString(); }
    void setLastImagePath(const QString &) override { }
    bool isEmbedded() override { return false; }
    void setEmbedded(bool) override { }
    IKWConfigManager *configManager() override { return nullptr; }
    IKWSetting *setting() override { return nullptr; }
    IKWThemeManager *themeManager() override { return nullptr; }
    IKWRecentFileManager *recentFileManager() override { return nullptr; }
    ILog *log() override { return nullptr; }
    IKWCurlManager *curlManager() override { return nullptr; }
    IKWCurlManager *newCurlManager(QObject *parent) override { return new TestClient(parent); }
    IKWOESManager *oesManager() override { return nullptr; }
    IKWDocManager *docManager() override { return nullptr; }
    PlatformBridgeApi *platformBridge() override { return nullptr; }
    IKWFramesManager *framesManager() override { return nullptr; }
};

} // namespace

IKWDocManager *docManager()
{
    // Static, so the address handed to the manager stays valid after this function returns.
    static TestGlobal global;
    void *manager = nullptr;
    KW_CreateDocInstane(&manager, &global);
    return static_cast<IKWDocManager *>(manager);
}

QString testFile(const QString &name)
{
    // Made on the first call and shared by all later ones; QTemporaryDir removes it with its
    // contents at normal exit.
    static const QTemporaryDir folder;
    return folder.filePath(name);
}

QString writeTestFile(const QString &name, const QByteArray &data)
{
    // Opening for writing truncates, so a repeated name replaces the earlier contents.
    QFile file(testFile(name));
    file.open(QIODevice::WriteOnly);
    file.write(data);
    return file.fileName();
}

bool waitFor(const std::function<bool()> &condition)
{
    QElapsedTimer time;
    for (time.start(); time.elapsed() < 10000 && !condition();) {
        QCoreApplication::processEvents(QEventLoop::AllEvents, 10);
        // processEvents() does not carry out deleteLater() when no event loop encloses it, so
        // these deletions are delivered explicitly.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    return condition();
}

TestServer::TestServer(const QByteArray &file, const QString &fileName)
    : m_file(file)
    , m_fileName(fileName)
{
    sockaddr_in place = {};
    place.sin_family = AF_INET;
    place.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    m_socket = socket(AF_INET, SOCK_STREAM, 0);
    // The port is still 0 here, so the system picks a free one; getsockname() reads it back for
    // address().
    bind(m_socket, reinterpret_cast<sockaddr *>(&place), sizeof place);
    socklen_t length = sizeof place;
    getsockname(m_socket, reinterpret_cast<sockaddr *>(&place), &length);
    m_port = ntohs(place.sin_port);
    listen(m_socket, 8);
    m_thread = std::thread([this] { serve(); });
}

TestServer::~TestServer()
{
    // Order matters: breakOff() frees a held answer, shutdown makes accept() fail so that serve()
    // ends, and the socket is closed only after the thread has stopped using it.
    breakOff();
    shutdown(m_socket, SHUT_RDWR);
    m_thread.join();
    close(m_socket);
}

QString TestServer::address() const
{
    return QStringLiteral("http://127.0.0.1:%1/%2").arg(m_port).arg(m_fileName);
}

// Counts bytes of the file body, not the headers, and must lie between 0 and the file's size.
// Clearing m_broken lets later answers be resumed after a breakOff().
void TestServer::holdAfter(int bytes)
{
    std::lock_guard<std::mutex> lock(m_lock);
    m_hold = bytes;
    m_broken = false;
}

void TestServer::goOn()
{
    std::lock_guard<std::mutex> lock(m_lock);
    m_hold = -1;
    m_change.notify_all();
}

// Drops the rest of a held answer. The flag stays until holdAfter(), so while a hold is set, later
// downloads are cut at the same point without waiting.
void TestServer::breakOff()
{
    std::lock_guard<std::mutex> lock(m_lock);
    m_broken = true;
    m_change.notify_all();
}

QByteArray TestServer::posted()
{
    std::lock_guard<std::mutex> lock(m_lock);
    return m_posted;
}

QByteArray TestServer::request()
{
    std::lock_guard<std::mutex> lock(m_lock);
    return m_request;
}

// While one answer is held, further clients wait in the listen queue. Closing marks the end of the
// body.
void TestServer::serve()
{
    for (int connection; (connection = accept(m_socket, nullptr, nullptr)) >= 0;) {
        answer(connection);
        close(connection);
    }
}

void TestServer::answer(int connection)
{
    QByteArray request;
    int head = -1, length = 0;
    char data[8192];
    while (head < 0 || request.size() < head + 4 + length) {
        const ssize_t n = recv(connection, data, sizeof data, 0);
        if (n <= 0)
            return;
        request.append(data, int(n));
        head = request.indexOf("\r\n\r\n");
        const int at = request.indexOf("Content-Length: ");
        if (head >= 0 && at >= 0 && at < head)
            length = request.mid(at + 16, request.indexOf('\r', at) - at - 16).toInt();
    }
    // Locked only after the request is in, so a slow client cannot block holdAfter() or
    // breakOff().
    std::unique_lock<std::mutex> lock(m_lock);
    m_request = request.left(head);
    const bool post = request.startsWith("POST");
    if (post)
        m_posted = request.mid(head + 4);
    const QByteArray body = post ? QByteArray("stored") : m_file;
    const QByteArray answer = "HTTP/1.0 200 OK\r\nX-File: " + m_fileName.toUtf8()
        + "\r\nContent-Length: " + QByteArray::number(body.size()) + "\r\n\r\n" + body;
    // Uploads are never held. With 60 bytes of headers, a file of 1000 and a hold of 100, first is
    // 1060 - 1000 + 100 = 160.
    const int first = m_hold < 0 || post ? answer.size() : answer.size() - body.size() + m_hold;
    send(connection, answer.constData(), size_t(first), MSG_NOSIGNAL);
    // Waiting releases the lock, which lets goOn(), breakOff() and the readers in. A complete
    // answer does not wait.
    m_change.wait(lock, [&] { return first == answer.size() || m_hold < 0 || m_broken; });
    if (!m_broken)
        send(connection, answer.constData() + first, size_t(answer.size() - first), MSG_NOSIGNAL);
}
