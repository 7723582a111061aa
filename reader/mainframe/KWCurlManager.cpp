#include "reader/mainframe/KWCurlManager.h"

#include <QUrl>

#include "base/KWLog.h"
#include "reader/mainframe/HttpRequest.h"

KWCurlManager::KWCurlManager(QObject *parent)
    : IKWCurlManager(parent)
{
}

KWCurlManager::~KWCurlManager()
{
    for (Job &job : m_jobs)
        job.request->cancelled = true;
    for (Job &job : m_jobs)
        job.thread.join();
}

void KWCurlManager::addHeader(const std::string &name, const std::string &value)
{
    const std::string line = name + ": " + value;
    if (line.find_first_of("\r\n") == std::string::npos) // one header, not several
        m_headers.push_back(line);
}

std::shared_ptr<HttpRequest> KWCurlManager::prepare(const std::string &url)
{
    m_state = SettingUp;
    auto request = std::make_shared<HttpRequest>();
    request->url = url;
    request->headers.swap(m_headers);
    request->timeoutMs = m_timeoutMs;
    m_response.clear();
    m_downloadName.clear();
    return request;
}

bool KWCurlManager::run(HttpRequest *request)
{
    request->onProgress = [this](int percent) { emit Progress(percent); };
    return request->run();
}

bool KWCurlManager::runBesideWindow(HttpRequest *request, Kind kind)
{
    const KWWorkRunner runner = m_runner;
    bool done = false;
    KWProgress waiting;
    waiting.giveUp = [request] { request->cancelled = true; };
    runner(
        kind == Sending ? QStringLiteral("正在上传，请稍候") : QStringLiteral("正在下载，请稍候"),
        [&] { done = request->run(); }, &waiting);
    return done;
}

int KWCurlManager::start(const std::shared_ptr<HttpRequest> &request, Kind kind, bool asynchronous)
{
    m_state = Running;
    if (!asynchronous) {
        const QPointer<KWCurlManager> alive(this); // its owner may go while the user waits
        const bool done = m_runner ? runBesideWindow(request.get(), kind) : run(request.get());
        if (alive)
            finish(request.get(), kind, done, false);
        return done ? 0 : 1;
    }
    request->onProgress = [this](int percent) {
        QMetaObject::invokeMethod(
            this, [this, percent] { emit Progress(percent); }, Qt::QueuedConnection);
    };
    request->keepsAnswer = kind != ToMemory || !m_piecesOnly;
    if (kind == ToMemory)
        request->onPiece = [this, name = &request->answerName](const QByteArray &piece) {
            QMetaObject::invokeMethod(
                this,
                [this, piece, name = *name] {
                    m_downloadName = name;
                    emit DataArrived(piece);
                },
                Qt::QueuedConnection);
        };
    m_jobs.push_back({ request, std::thread([this, request, kind] {
                          const bool done = request->run();
                          QMetaObject::invokeMethod(
                              this, [this, request, kind, done] { finish(request.get(), kind, done, true); },
                              Qt::QueuedConnection);
                      }) });
    return 0;
}

void KWCurlManager::finish(HttpRequest *request, Kind kind, bool done, bool asynchronous)
{
    for (auto job = m_jobs.begin(); asynchronous && job != m_jobs.end(); ++job) {
        if (job->request.get() == request) {
            job->thread.join();
            m_jobs.erase(job);
            break;
        }
    }
    m_downloadName = request->answerName;
    if (kind == Sending || !done)
        m_response = request->answer.toStdString();
    if (kind == ToMemory && done) {
        m_buffer = new QBuffer(asynchronous ? this : nullptr);
        m_buffer->setData(request->answer);
        m_buffer->open(QIODevice::ReadOnly);
    }
    m_state = done ? Finished : Failed;
    m_tooLarge = request->tooLarge;
    m_reason = done ? QString() : request->reason;
    if (!done) {
        const QUrl url(QString::fromStdString(request->url));
        KW_INFO(KWLogFileOperator,
            QStringLiteral("HTTP %1: %2").arg(url.host(), QString::fromStdString(request->error)));
    }
    if (done)
        emit RequestSuccess();
    else
        emit RequestError();
}

int KWCurlManager::downloadToFile(const std::string &url, const std::string &path, bool asynchronous)
{
    const auto request = prepare(url);
    request->targetPath = path;
    return start(request, ToFile, asynchronous);
}

QBuffer *KWCurlManager::downloadToMemory(const std::string &url, bool asynchronous)
{
    m_buffer = nullptr;
    const QPointer<QBuffer> &buffer = m_buffer;
    return start(prepare(url), ToMemory, asynchronous) == 0 && !asynchronous ? buffer.data() : nullptr;
}

int KWCurlManager::uploadFile(
    const std::string &path, const std::string &url, const std::string &fileName, bool asynchronous)
{
    const auto request = prepare(url);
    request->upload = true;
    request->uploadFromDisk = true;
    request->uploadPath = path;
    request->uploadName = m_uploadName = fileName.empty() ? path.substr(path.rfind('/') + 1) : fileName;
    return start(request, Sending, asynchronous);
}

int KWCurlManager::uploadData(
    const std::string &url, const std::string &fileName, const char *bytes, int length, bool asynchronous)
{
    const auto request = prepare(url);
    request->upload = true;
    request->body.assign(bytes ? bytes : "", bytes && length > 0 ? size_t(length) : 0);
    request->uploadName = m_uploadName = fileName;
    return start(request, Sending, asynchronous);
}

int KWCurlManager::post(const std::string &url, const std::string &body, bool asynchronous)
{
    const auto request = prepare(url);
    request->post = true;
    request->body = body;
    return start(request, Sending, asynchronous);
}
