/*
 * Runs one HTTP exchange and sorts its result into an answer, a file name and an error. run
 * chooses where the bytes go and passes perform a function that stores them; perform builds the
 * exchange, runs it, then settles name, error and reason. While it runs, progress reports come
 * back through goesOn, which also passes on a cancellation. The answer to an upload is examined
 * further, since status 2xx alone does not make it a receipt. Results of an earlier run are not
 * cleared, and `answer` is appended to, so each request needs an object of its own.
 */
#include "reader/mainframe/HttpRequest.h"

#include <utility>

#include <QJsonDocument>
#include <QJsonObject>
#include <QRegularExpression>
#include <QSaveFile>
#include <QUrl>

#include "base/KWFile.h"
#include "base/KWText.h"
#include "base/http/Http.h"

// "=?UTF-8?B?5oql5YWz5Y2V?=", as letters have their subjects; a long one comes in pieces.
static QByteArray withoutMailCode(const QString &header)
{
    static const QRegularExpression piece(
        QStringLiteral("=\\?[\\w-]+\\?([BQ])\\?([^?]*)\\?=\\s*"), QRegularExpression::CaseInsensitiveOption);
    // The bytes of all pieces are joined before anyone decodes them as text, so a character split
    // between two pieces stays whole. In a Q piece "_" is a space and "=" introduces a hex pair:
    // "a_b=2Ec" gives "a b.c".
    QByteArray name;
    for (auto pieces = piece.globalMatch(header); pieces.hasNext();) {
        const QRegularExpressionMatch one = pieces.next();
        const QByteArray code = one.captured(2).toLatin1();
        name += one.captured(1).toUpper() == QLatin1String("B")
            ? QByteArray::fromBase64(code)
            : QByteArray::fromPercentEncoding(QByteArray(code).replace('_', ' '), '=');
    }
    return name;
}

// A name with letters beyond ASCII was not encoded, whatever follows a "%" in it.
static std::string nameOf(const QString &header)
{
    const QByteArray decoded = withoutMailCode(header);
    if (!decoded.isEmpty())
        return safeFileName(textFromUtf8OrGbk(decoded)).toStdString();
    // A "%" without two hex digits behind it also shows that nothing was encoded: "100%.pdf" keeps
    // its bytes, while "a%20b.pdf" becomes "a b.pdf".
    static const QRegularExpression letter(QStringLiteral("[^\\x00-\\x7f]")),
        stray(QStringLiteral("%(?![0-9A-Fa-f]{2})"));
    const bool isPlain = letter.match(header).hasMatch() || stray.match(header).hasMatch();
    const QByteArray name = header.toLatin1();
    return safeFileName(textFromUtf8OrGbk(isPlain ? name : QByteArray::fromPercentEncoding(name)))
        .toStdString();
}

// What a server answers to whoever has to log in: with status 200, in place of a receipt. It asks for a
// password, is called so, or is one that shows nothing and leads there.
static bool isLoginPage(const QByteArray &asked, const QByteArray &answering, const QString &page)
{
    static const QRegularExpression login(
        QStringLiteral("<input[^>]*type\\s*=\\s*[\"']?password|<title>[^<]*(登录|登陆|log ?in|sign ?in)"),
        QRegularExpression::CaseInsensitiveOption);
    // Scripts, styles and titles go with their contents, of other tags just the tag; a page with
    // only white space left shows nothing.
    static const QRegularExpression unseen(QStringLiteral("<(script|style|title)\\b.*?</\\1>|<[^>]*>"),
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption);
    static const QRegularExpression next(
        QStringLiteral("(?:\\burl|location(?:\\.href)?)\\s*=\\s*[\"']?([^\"'>\\s]+)"),
        QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression name(
        QStringLiteral("(^|[/._#-])(log-?[io]n|sign-?in|sso|cas|passport|oauth2?)([/._;-]|$)"),
        QRegularExpression::CaseInsensitiveOption);
    const auto place = [](const QByteArray &address) {
        const QUrl url(QString::fromUtf8(address));
        return url.path() + QLatin1Char('#') + url.fragment();
    };
    const QString led = next.match(page).captured(1);
    return login.match(page).hasMatch()
        || (name.match(place(answering)).hasMatch() && !name.match(place(asked)).hasMatch())
        || (name.match(place(led.toUtf8())).hasMatch() && QString(page).remove(unseen).trimmed().isEmpty());
}

// Many servers answer all questions with status 200, and tell in JSON how it went.
static int statusTold(const QByteArray &answer)
{
    const QJsonObject told = QJsonDocument::fromJson(answer).object();
    // Going through QVariant lets a code written as a string count, too: {"code":"403"} gives 403.
    // {"code":0,"success":false} gives 500, {"code":200} gives 0, and so does an answer that is no
    // JSON object.
    const int code = told.value(QStringLiteral("code")).toVariant().toInt(), failed = 500;
    return code / 100 == 4 || code / 100 == 5                        ? code
        : told.value(QStringLiteral("success")) == QJsonValue(false) ? failed
                                                                     : 0;
}

// Why the answer to an upload is no receipt; empty when it may be one.
static QString whyNoReceipt(const QByteArray &asked, const QByteArray &answering, const QByteArray &answer)
{
    const int status = statusTold(answer), unknown = 401, forbidden = 403;
    // The patterns search the first MiB at most, however long the answer is.
    const QString page = QString::fromUtf8(answer.left(1 << 20));
    return status == unknown || status == forbidden || isLoginPage(asked, answering, page)
        ? QStringLiteral("可能需要先登录")
        : status ? QStringLiteral("服务器没有接受文件")
                 : QString();
}

static std::string nameInDisposition(const QByteArray &header)
{
    static const QRegularExpression extended(QStringLiteral("filename\\*\\s*=\\s*([\\w-]*)'[^']*'([^;\\s]+)"),
        QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression plain(QStringLiteral("filename\\s*=\\s*(?:\"([^\"]*)\"|([^;]+))"),
        QRegularExpression::CaseInsensitiveOption);
    const QString text = QString::fromLatin1(header);
    // The extended form wins when both are there: from filename="a.pdf";
    // filename*=UTF-8''%E6%8A%A5.pdf it takes "%E6%8A%A5.pdf", which nameOf decodes.
    QRegularExpressionMatch match = extended.match(text);
    if (match.hasMatch())
        return nameOf(match.captured(2));
    match = plain.match(text);
    // At most one of the two groups has matched, quoted or bare, and the other is empty, so the
    // sum is the one that counts.
    return nameOf(match.captured(1) + match.captured(2));
}

// Without a name from the server the address gives one.
void HttpRequest::nameAnswer(const HttpAnswer &from)
{
    answerName = nameInDisposition(from.disposition);
    // The last part of the path serves only with a dot after its first character: "/files/a.pdf"
    // gives "a.pdf", "/download" and "/.pdf" give nothing.
    const QString last = QUrl(QString::fromUtf8(from.address)).path().section(QLatin1Char('/'), -1);
    if (answerName.empty() && last.indexOf(QLatin1Char('.')) > 0)
        answerName = safeFileName(last).toStdString();
}

bool HttpRequest::goesOn(const HttpTransfer &now)
{
    const bool sending = now.sent < now.toSend;
    const int64_t whole = sending ? now.toSend : now.toReceive;
    // Percentages count the sending first, then start again for the receiving: 512 of 2048 bytes
    // is 25. With the size unknown it is -1, and nothing is reported. Equal values in a row are
    // reported once.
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
    // Not a copy: `body` must stay unchanged until the exchange is over.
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
    // Again after the end, because an answer without a body, or one stored without onPiece, has
    // not been named yet.
    nameAnswer(told);
    error = told.error.isEmpty() && status / 100 != 2 ? "HTTP status " + std::to_string(status)
                                                      : told.error.toStdString();
    reason = told.reason;
    // It judges the page by `answer`, so the text has to be kept in memory for that.
    if (upload && error.empty())
        reason = whyNoReceipt(asked.url, told.address, answer);
    if (error.empty() && !reason.isEmpty())
        error = "the answer is no receipt";
    return error.empty();
}

bool HttpRequest::run()
{
    if (targetPath.empty()) {
        const int headSize = 8; // the first piece tells what comes
        size_t received = 0;
        QByteArray head;
        const bool done = perform([&](const HttpAnswer &told, const char *bytes, size_t count) {
            received += count;
            // The limit of 1073741823 bytes keeps the sizes within the int that QByteArray counts
            // in. It holds for answers passed on in pieces as well.
            tooLarge = received > size_t(INT_MAX) / 2;
            if (tooLarge)
                return false;
            const bool isWanted = told.status / 100 == 2;
            if (keepsAnswer || !isWanted)
                answer.append(bytes, int(count));
            if (!onPiece || !isWanted)
                return true;
            nameAnswer(told);
            head.append(bytes, int(count));
            // `received` counts the whole answer, so only the start is held back: chunks of 3, 4
            // and 5 bytes go out as one piece of 12, and each later chunk at once.
            if (received >= size_t(headSize))
                onPiece(std::exchange(head, QByteArray()));
            return true;
        });
        // An answer shorter than headSize is still waiting here. Bytes get into `head` only when
        // onPiece is set, so the call needs no test.
        if (!head.isEmpty())
            onPiece(head);
        return done;
    }
    // The file appears under its name when it is whole.
    QSaveFile file(QString::fromStdString(targetPath));
    const auto write = [&file](const HttpAnswer &, const char *bytes, size_t count) {
        return file.write(bytes, qint64(count)) == qint64(count);
    };
    const bool opened = file.open(QIODevice::WriteOnly);
    // The body of an error page is written as well, but perform then returns false; leaving
    // without a commit makes QSaveFile drop its temporary file, and a file already at the target
    // stays as it was.
    if (opened && !perform(write))
        return false;
    if (opened && commitWhole(&file))
        return true;
    error = "cannot write " + targetPath;
    return false;
}
