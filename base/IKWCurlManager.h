// An HTTP client: http and https, certificates checked. Texts are UTF-8.
#ifndef BASE_IKWCURLMANAGER_H
#define BASE_IKWCURLMANAGER_H

#include <string>
#include <utility>

#include <QBuffer>
#include <QObject>

#include "base/KWExport.h"
#include "base/KWProgress.h"

// An int result is 0 on success; of an asynchronous request it only says that it started. A const char* stays
// valid until the next request.
class KW_EXPORT IKWCurlManager : public QObject {
    Q_OBJECT
public:
    explicit IKWCurlManager(QObject *parent = nullptr)
        : QObject(parent)
    {
    }

    // Waits for requests that are not asynchronous, so that the window goes on and its user can stop them;
    // without it the caller's thread waits.
    void setWorkRunner(KWWorkRunner runner) { m_runner = std::move(runner); }

    virtual void addHeader(const std::string &name, const std::string &value) = 0; // of the next request only
    virtual int downloadToFile(const std::string &url, const std::string &path, bool asynchronous) = 0;
    // Open for reading at 0; the caller deletes it. Null on failure and when asynchronous.
    virtual QBuffer *downloadToMemory(const std::string &url, bool asynchronous) = 0;
    virtual QBuffer *memoryBuffer() = 0;        // of the last download to memory; null once it is deleted
    virtual const char *downloadFileName() = 0; // "" when the server named none
    virtual int uploadFile(
        const std::string &path, const std::string &url, const std::string &fileName, bool asynchronous)
        = 0;
    virtual int uploadData(
        const std::string &url, const std::string &fileName, const char *bytes, int length, bool asynchronous)
        = 0;
    virtual const char *uploadFileName() = 0; // given to the last upload
    virtual int post(const std::string &url, const std::string &body, bool asynchronous) = 0;
    virtual const char *responseText() = 0;
    virtual int state() = 0; // 0 prepared, 1 running, 2 failed, 3 finished with success, 11 being set up

signals:
    void RequestSuccess();
    void RequestError();
    void Progress(int percent);
    // Each piece of an asynchronous download to memory as it comes in; downloadFileName() is known by then.
    void DataArrived(const QByteArray &piece);

protected:
    KWWorkRunner m_runner;
};

#endif
