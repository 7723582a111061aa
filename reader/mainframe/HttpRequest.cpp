#include "reader/mainframe/HttpRequest.h"

#include <QRegularExpression>
#include <QSaveFile>
#include <QUrl>

#include "base/KWFile.h"
#include "base/KWText.h"
#include "base/http/Http.h"

// A name with letters beyond ASCII was not encoded, whatever follows a "%" in it.
static std::string nameOf(const QString &header)
{
    static const QRegularExpression letter(QStringLiteral("[^\\x00-\\x7f]")),
        stray(QStringLiteral("%(?![0-9A-Fa-f]{2})"));
    const bool isPlain = letter.match(header).hasMatch() || stray.match(header).hasMatch();
    const QByteArray name = header.toLatin1();
    return safeFileName(textFromUtf8OrGbk(isPlain ? name : QByteArray::fromPercentEncoding(name)))
        .toStdString();
}

// What a server answers to whoever has to log in: with status 200, in place of a receipt.
static bool isLoginPage(const QByteArray &asked, const QByteArray &answering, const QByteArray &page)
{
    static const QRegularExpression field(
        QStringLiteral("<input[^>]*type\\s*=\\s*[\"']?password"), QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression name(
        QStringLiteral("(^|[/._#-])(log-?[io]n|sign-?in|sso|cas|passport|oauth2?)([/._;-]|$)"),
        QRegularExpression::CaseInsensitiveOption);
    const auto place = [](const QByteArray &address) {
        const QUrl url(QString::fromUtf8(address));
        return url.path() + QLatin1Char('#') + url.fragment();
    };
    return field.match(QString::fromUtf8(page)).hasMatch()
        || (name.match(place(answering)).hasMatch() && !name.match(place(asked)).hasMatch());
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

// Without a name from the server the address gives one.
void HttpRequest::nameAnswer(const HttpAnswer &from)
{
    answerName = nameInDisposition(from.disposition);
    const QString last = QUrl(QString::fromUtf8(from.address)).path().section(QLatin1Char('/'), -1);
    if (answerName.empty() && last.indexOf(QLatin1Char('.')) > 0)
        answerName = safeFileName(last).toStdString();
}

bool HttpRequest::goesOn(const HttpTransfer &now)
{
    const bool sending = now.sent < now.toSend;
    const int64_t whole = sending ? now.toSend : now.toReceive;
    const int percent = whole > 0 ? int(100 * (sending ? now.sent : now.received) / whole) : -1;
    if (onProgress && percent >= 0 && percent != m_percent)
        onProgress(m_percent = percent);
    return !cancelled;
}

HttpExchange HttpRequest::exchange() const
{
    HttpExchange exchange;
    exchange.url = QByteArray::fromStdString(url);
    exchange.method = post ? "POST" : "GET";
    for (const std::string &line : headers)
        exchange.headers += QByteArray::fromStdString(line) + '\n';
    exchange.body = QByteArray::fromRawData(body.data(), int(body.size()));
    if (upload)
        exchange.form = uploadFromDisk ? HttpExchange::FileInForm : HttpExchange::BodyInForm;
    exchange.fileName = QByteArray::fromStdString(uploadName);
    exchange.filePath = QByteArray::fromStdString(uploadPath);
    exchange.timeoutMs = timeoutMs;
    return exchange;
}

bool HttpRequest::perform(const std::function<bool(const HttpAnswer &, const char *, size_t)> &store)
{
    HttpAnswer told;
    HttpExchange asked = exchange();
    asked.receive = [&](const char *bytes, size_t count) { return store(told, bytes, count); };
    asked.progress = [this](const HttpTransfer &now) { return goesOn(now); };
    const int status = exchangeHttp(asked, &told);
    nameAnswer(told);
    error = status >= 400 ? "HTTP status " + std::to_string(status) : told.error.toStdString();
    reason = told.reason;
    if (upload && error.empty() && isLoginPage(asked.url, told.address, answer)) {
        error = "a page on which to log in";
        reason = QStringLiteral("可能需要先登录");
    }
    return error.empty();
}

bool HttpRequest::run()
{
    if (targetPath.empty()) {
        size_t received = 0;
        return perform([this, &received](const HttpAnswer &told, const char *bytes, size_t count) {
            received += count;
            tooLarge = received > size_t(INT_MAX) / 2;
            if (tooLarge)
                return false;
            if (keepsAnswer || told.status >= 400)
                answer.append(bytes, int(count));
            if (onPiece && told.status < 400) {
                nameAnswer(told);
                onPiece(QByteArray(bytes, int(count)));
            }
            return true;
        });
    }
    // The file appears under its name when it is whole.
    QSaveFile file(QString::fromStdString(targetPath));
    const auto write = [&file](const HttpAnswer &, const char *bytes, size_t count) {
        return file.write(bytes, qint64(count)) == qint64(count);
    };
    const bool opened = file.open(QIODevice::WriteOnly);
    if (opened && !perform(write))
        return false;
    if (opened && commitWhole(&file))
        return true;
    error = "cannot write " + targetPath;
    return false;
}
