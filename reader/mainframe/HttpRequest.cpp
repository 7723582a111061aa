#include "reader/mainframe/HttpRequest.h"

#include <curl/curl.h>

#include <QRegularExpression>
#include <QSaveFile>
#include <QUrl>

#include "base/KWFile.h"
#include "base/KWText.h"

static const long ConnectMs = 8 * 1000;
static const long MaxRedirections = 5;

static std::string nameOf(const QString &encoded)
{
    return safeFileName(textFromUtf8OrGbk(QByteArray::fromPercentEncoding(encoded.toLatin1()))).toStdString();
}

static std::string nameInDisposition(const QByteArray &header)
{
    static const QRegularExpression extended(QStringLiteral("filename\\*\\s*=\\s*([\\w-]*)'[^']*'([^;\\s]+)"),
        QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression plain(QStringLiteral("filename\\s*=\\s*(?:\"([^\"]*)\"|([^;]+))"),
        QRegularExpression::CaseInsensitiveOption);
    const QString text = QString::fromLatin1(header);
    QRegularExpressionMatch match = extended.match(text);
    if (match.hasMatch())
        return nameOf(match.captured(2));
    match = plain.match(text);
    return nameOf(match.captured(1) + match.captured(2));
}

static size_t onBody(char *bytes, size_t, size_t count, void *store)
{
    return (*static_cast<const std::function<bool(const char *, size_t)> *>(store))(bytes, count) ? count : 0;
}

static size_t onHeader(char *bytes, size_t, size_t count, void *answerName)
{
    const QByteArray line = QByteArray(bytes, int(count)).trimmed();
    std::string *name = static_cast<std::string *>(answerName);
    if (line.startsWith("HTTP/"))
        name->clear(); // the answer behind a redirection counts
    else if (line.toLower().startsWith("content-disposition:"))
        *name = nameInDisposition(line);
    return count;
}

int HttpRequest::onTransfer(void *data, long long toLoad, long long loaded, long long toSend, long long sent)
{
    auto *request = static_cast<HttpRequest *>(data);
    const bool sending = sent < toSend;
    const long long whole = sending ? toSend : toLoad;
    const int percent = whole > 0 ? int(100 * (sending ? sent : loaded) / whole) : -1;
    if (request->onProgress && percent >= 0 && percent != request->m_percent)
        request->onProgress(request->m_percent = percent);
    return request->cancelled ? 1 : 0;
}

static bool isLoopback(const std::string &url)
{
    const QString host = QUrl(QString::fromStdString(url)).host();
    return host == QLatin1String("localhost") || host.startsWith(QLatin1String("127."))
        || host == QLatin1String("::1");
}

// Without a name from the server the address gives one.
void HttpRequest::nameAnswer(CURL *curl)
{
    char *address = nullptr;
    curl_easy_getinfo(curl, CURLINFO_EFFECTIVE_URL, &address);
    if (!answerName.empty() || !address)
        return;
    const QString last = QUrl(QString::fromUtf8(address)).path().section(QLatin1Char('/'), -1);
    if (last.indexOf(QLatin1Char('.')) > 0)
        answerName = safeFileName(last).toStdString();
}

bool HttpRequest::perform(CURL *curl, const std::function<bool(const char *, size_t)> &store)
{
    char message[CURL_ERROR_SIZE] = "";
    curl_slist *lines = nullptr;
    for (const std::string &header : headers)
        lines = curl_slist_append(lines, header.c_str());
    curl_mime *form = nullptr;
    bool readable = true;

    curl_easy_setopt(curl, CURLOPT_URL, url.c_str());
    curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(curl, CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, 1L);
    curl_easy_setopt(curl, CURLOPT_MAXREDIRS, MaxRedirections);
    // A moved address still gets what is sent, instead of an empty question.
    curl_easy_setopt(curl, CURLOPT_POSTREDIR, long(CURL_REDIR_POST_301 | CURL_REDIR_POST_302));
    curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT_MS, ConnectMs);
    curl_easy_setopt(curl, CURLOPT_TIMEOUT_MS, long(timeoutMs));
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(curl, CURLOPT_ERRORBUFFER, message);
    curl_easy_setopt(curl, CURLOPT_HTTPHEADER, lines);
    curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, onBody);
    curl_easy_setopt(curl, CURLOPT_WRITEDATA, &store);
    curl_easy_setopt(curl, CURLOPT_HEADERFUNCTION, onHeader);
    curl_easy_setopt(curl, CURLOPT_HEADERDATA, &answerName);
    curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);
    curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, &HttpRequest::onTransfer);
    curl_easy_setopt(curl, CURLOPT_XFERINFODATA, this);
    if (isLoopback(url))
        curl_easy_setopt(curl, CURLOPT_PROXY, "");
    if (post) {
        curl_easy_setopt(curl, CURLOPT_POST, 1L);
        curl_easy_setopt(curl, CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(body.size()));
        curl_easy_setopt(curl, CURLOPT_POSTFIELDS, body.c_str());
    } else if (upload) {
        form = curl_mime_init(curl);
        curl_mimepart *part = curl_mime_addpart(form);
        curl_mime_name(part, "file");
        if (uploadFromDisk)
            readable = curl_mime_filedata(part, uploadPath.c_str()) == CURLE_OK;
        else
            curl_mime_data(part, body.data(), body.size());
        curl_mime_filename(part, uploadName.c_str());
        curl_easy_setopt(curl, CURLOPT_MIMEPOST, form);
    }

    const CURLcode result = readable ? curl_easy_perform(curl) : CURLE_READ_ERROR;
    long status = 0;
    curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
    if (result != CURLE_OK)
        error = *message ? message : curl_easy_strerror(result);
    else if (status >= 400)
        error = "HTTP status " + std::to_string(status);
    nameAnswer(curl);
    curl_mime_free(form);
    curl_slist_free_all(lines);
    return error.empty();
}

bool HttpRequest::run()
{
    static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
    CURL *curl = ready == CURLE_OK ? curl_easy_init() : nullptr;
    if (!curl) {
        error = "no HTTP library";
        return false;
    }
    bool done;
    if (targetPath.empty()) {
        size_t received = 0;
        done = perform(curl, [this, curl, &received](const char *bytes, size_t count) {
            received += count;
            tooLarge = received > size_t(INT_MAX) / 2;
            if (tooLarge)
                return false;
            long status = 0;
            curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
            if (keepsAnswer || status >= 400)
                answer.append(bytes, int(count));
            if (onPiece && status < 400) {
                nameAnswer(curl);
                onPiece(QByteArray(bytes, int(count)));
            }
            return true;
        });
    } else {
        // The file appears under its name when it is whole.
        QSaveFile file(QString::fromStdString(targetPath));
        done = file.open(QIODevice::WriteOnly);
        if (!done)
            error = "cannot write " + targetPath;
        done = done && perform(curl, [&file](const char *bytes, size_t count) {
            return file.write(bytes, qint64(count)) == qint64(count);
        });
        if (done && !commitWhole(&file)) {
            error = "cannot write " + targetPath;
            done = false;
        }
    }
    curl_easy_cleanup(curl);
    return done;
}
