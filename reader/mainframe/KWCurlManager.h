// The HTTP client over libcurl: requests of the caller's thread, or one thread a request.
#ifndef READER_MAINFRAME_KWCURLMANAGER_H
#define READER_MAINFRAME_KWCURLMANAGER_H

#include <list>
#include <memory>
#include <thread>

#include <QPointer>

#include "base/IKWCurlManager.h"

struct HttpRequest;

class KWCurlManager : public IKWCurlManager {
    Q_OBJECT
    Q_PROPERTY(int timeoutMs MEMBER m_timeoutMs) // of the next requests
    // Downloads to memory in the background come as DataArrived alone, and memoryBuffer() stays empty.
    Q_PROPERTY(bool piecesOnly MEMBER m_piecesOnly)
    Q_PROPERTY(bool tooLarge MEMBER m_tooLarge) // the last answer
    Q_PROPERTY(QString reason MEMBER m_reason)  // why the last request failed, for users
public:
    explicit KWCurlManager(QObject *parent = nullptr);
    ~KWCurlManager() override; // ends running requests

    void addHeader(const std::string &name, const std::string &value) override;
    int downloadToFile(const std::string &url, const std::string &path, bool asynchronous) override;
    QBuffer *downloadToMemory(const std::string &url, bool asynchronous) override;
    QBuffer *memoryBuffer() override { return m_buffer; }
    const char *downloadFileName() override { return m_downloadName.c_str(); }
    int uploadFile(const std::string &path, const std::string &url, const std::string &fileName,
        bool asynchronous) override;
    int uploadData(const std::string &url, const std::string &fileName, const char *bytes, int length,
        bool asynchronous) override;
    const char *uploadFileName() override { return m_uploadName.c_str(); }
    int post(const std::string &url, const std::string &body, bool asynchronous) override;
    const char *responseText() override { return m_response.c_str(); }
    int state() override { return m_state; }

private:
    enum State { Prepared = 0, Running = 1, Failed = 2, Finished = 3, SettingUp = 11 };
    enum Kind { ToFile, ToMemory, Sending };
    struct Job {
        std::shared_ptr<HttpRequest> request;
        std::thread thread;
    };

    std::shared_ptr<HttpRequest> prepare(const std::string &url);
    bool run(HttpRequest *request);
    bool runBesideWindow(HttpRequest *request, Kind kind);
    int start(const std::shared_ptr<HttpRequest> &request, Kind kind, bool asynchronous);
    void finish(HttpRequest *request, Kind kind, bool done, bool asynchronous);

    std::vector<std::string> m_headers; // of the next request
    std::list<Job> m_jobs;
    QPointer<QBuffer> m_buffer;
    std::string m_downloadName, m_uploadName, m_response;
    int m_state = Prepared;
    QString m_reason;
    int m_timeoutMs = 0; // as long as something comes
    bool m_piecesOnly = false, m_tooLarge = false;
};

#endif
