/*
 * Sends an HTTP request through libcurl and follows redirections itself, deciding at each one what
 * may be sent on. exchangeHttp() runs the rounds: askOnce() creates a handle, perform() sets it up
 * and runs it, and the callbacks fill the answer through a shared Running. When the answer leads
 * elsewhere, follow() rewrites the question for the next round or refuses. The result is the
 * status, or 0 with error and reason set in the answer.
 */
#include "base/http/Http.h"

#include <memory>

#include <QList>
#include <QUrl>
#include <curl/curl.h>

static const long ConnectMs = 8000, SilentSeconds = 30;
static const int Redirections = 5;
static const long JudgingSeconds = 120; // a server looks at a file that it got before it answers

// Shared by the callbacks of one request. It holds references, so question and answer must outlive
// the transfer.
struct Running {
    const HttpExchange &exchange;
    HttpAnswer &answer;
    CURL *curl;
    QByteArray location; // where the answer leads
};

static void noteAddress(Running *running)
{
    long status = 0;
    char *address = nullptr;
    curl_easy_getinfo(running->curl, CURLINFO_RESPONSE_CODE, &status);
    curl_easy_getinfo(running->curl, CURLINFO_EFFECTIVE_URL, &address);
    running->answer.status = int(status);
    running->answer.address = address;
}

static bool leadsElsewhere(const Running &running)
{
    // A local exchange gets a 3xx status as its final answer.
    return running.answer.status / 100 == 3 && !running.location.isEmpty() && !running.exchange.local;
}

static size_t receive(char *bytes, size_t, size_t count, void *data)
{
    auto *running = static_cast<Running *>(data);
    const auto &take = running->exchange.receive;
    // Done before the caller's function runs, so that it can already look at status and address.
    // askOnce() does it again for answers without a body.
    noteAddress(running);
    // A redirection's own body is swallowed by reporting it as taken. Returning 0 for a piece that
    // the caller refuses makes libcurl stop with CURLE_WRITE_ERROR.
    return leadsElsewhere(*running) || !take || take(bytes, count) ? count : 0;
}

static size_t readHeader(char *bytes, size_t, size_t count, void *data)
{
    static const QByteArray disposition = "content-disposition:", location = "location:";
    const QByteArray line = QByteArray(bytes, int(count)).trimmed();
    auto *running = static_cast<Running *>(data);
    // Servers write header names in any case, so the comparison is in lower case while the value
    // is cut from the line as it came.
    if (line.toLower().startsWith(disposition))
        running->answer.disposition = line.mid(disposition.size());
    else if (line.toLower().startsWith(location))
        running->location = line.mid(location.size()).trimmed();
    return count;
}

static int showProgress(
    void *data, curl_off_t toReceive, curl_off_t received, curl_off_t toSend, curl_off_t sent)
{
    const auto &progress = static_cast<Running *>(data)->exchange.progress;
    // Anything but 0 makes libcurl stop with CURLE_ABORTED_BY_CALLBACK. Note the order: the
    // library names totals first, the caller's function gets them second.
    return !progress || progress({ received, toReceive, sent, toSend }) ? 0 : 1;
}

static bool isLoopback(const QByteArray &url)
{
    const QString host = QUrl(QString::fromUtf8(url)).host();
    return host == QLatin1String("localhost") || host.startsWith(QLatin1String("127."))
        || host == QLatin1String("::1");
}

// Whatever host the address names.
static curl_slist toThisMachine = { const_cast<char *>("::127.0.0.1:"), nullptr };

static void setLimits(CURL *curl, const HttpExchange &exchange)
{
    // libcurl can open other schemes as well, such as file; neither a caller's address nor a
    // redirection gets there.
    curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(curl, CURLOPT_ACCEPT_ENCODING, ""); // all that the library unpacks
    curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT_MS, ConnectMs);
    curl_easy_setopt(curl, CURLOPT_TIMEOUT_MS, long(exchange.timeoutMs));
    // A total limit of 0 means none. Instead the transfer ends when less than 1 byte per second
    // has passed for 30 seconds, or for 120 with a form.
    if (exchange.timeoutMs == 0) { // a server may think for as long as the caller waits
        curl_easy_setopt(curl, CURLOPT_LOW_SPEED_LIMIT, 1L);
        curl_easy_setopt(curl, CURLOPT_LOW_SPEED_TIME, exchange.form ? JudgingSeconds : SilentSeconds);
    }
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L); // threads
    if (exchange.local || isLoopback(exchange.url))
        curl_easy_setopt(curl, CURLOPT_PROXY, "");
    if (exchange.local)
        curl_easy_setopt(curl, CURLOPT_CONNECT_TO, &toThisMachine);
}

static void setBody(CURL *curl, const HttpExchange &exchange)
{
    if (exchange.method == "HEAD") {
        // Naming the method alone wouldn't do: libcurl would wait for the body that a HEAD answer
        // announces but doesn't bring.
        curl_easy_setopt(curl, CURLOPT_NOBODY, 1L);
        return;
    }
    if (exchange.method != "GET" || !exchange.body.isEmpty()) {
        // The size is given because a body may contain zero bytes. libcurl doesn't copy the body,
        // so it has to live until the transfer is over.
        curl_easy_setopt(curl, CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(exchange.body.size()));
        curl_easy_setopt(curl, CURLOPT_POSTFIELDS, exchange.body.constData());
    }
    // POSTFIELDS turns the request into a POST; a PUT with a body keeps the body and gets its name
    // back here.
    if (exchange.method != "POST")
        curl_easy_setopt(curl, CURLOPT_CUSTOMREQUEST, exchange.method.constData());
}

static bool setForm(curl_mime *form, const HttpExchange &exchange)
{
    curl_mimepart *part = curl_mime_addpart(form);
    curl_mime_name(part, "file");
    const CURLcode taken = exchange.form == HttpExchange::BodyInForm
        ? curl_mime_data(part, exchange.body.constData(), size_t(exchange.body.size()))
        : curl_mime_filedata(part, exchange.filePath.constData());
    // Comes after curl_mime_filedata(), which sets the name from the path.
    curl_mime_filename(part, exchange.fileName.constData());
    return taken == CURLE_OK;
}

static CURLcode perform(Running *running)
{
    CURL *curl = running->curl;
    const HttpExchange &exchange = running->exchange;
    curl_slist *lines = curl_slist_append(nullptr, "Expect:"); // no extra round for longer bodies
    for (const QByteArray &line : exchange.headers.split('\n')) {
        if (!line.trimmed().isEmpty())
            lines = curl_slist_append(lines, line.trimmed().constData());
    }
    // The handle keeps bare pointers to these lines and to the form. Both are freed on return, so
    // the handle can't be run a second time.
    const std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> headers(lines, curl_slist_free_all);
    const std::unique_ptr<curl_mime, decltype(&curl_mime_free)> form(
        exchange.form ? curl_mime_init(curl) : nullptr, curl_mime_free);
    // People write all letters, and servers refuse what the standard (RFC 3986) has no place for.
    const QByteArray address = exchange.url.toPercentEncoding(":/?#[]@!$&'()*+,;=%");
    // The percent sign is among the characters left alone, so existing escapes aren't escaped
    // twice: "a b%20c" becomes "a%20b%20c".
    curl_easy_setopt(curl, CURLOPT_URL, address.constData());
    curl_easy_setopt(curl, CURLOPT_HTTPHEADER, lines);
    curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, receive);
    curl_easy_setopt(curl, CURLOPT_WRITEDATA, running);
    curl_easy_setopt(curl, CURLOPT_HEADERFUNCTION, readHeader);
    curl_easy_setopt(curl, CURLOPT_HEADERDATA, running);
    curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, showProgress);
    curl_easy_setopt(curl, CURLOPT_XFERINFODATA, running);
    // libcurl calls the progress function only when this is off.
    curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);
    setLimits(curl, exchange);
    if (!form)
        setBody(curl, exchange);
    else if (setForm(form.get(), exchange))
        curl_easy_setopt(curl, CURLOPT_MIMEPOST, form.get());
    else
        return CURLE_READ_ERROR;
    return curl_easy_perform(curl);
}

// What users can know and do about it.
static QString reasonOf(int result, int status)
{
    static const struct {
        int code; // the library's, or a status
        const char *text;
    } reasons[] = { { CURLE_ABORTED_BY_CALLBACK, "已取消" },
        { CURLE_COULDNT_RESOLVE_HOST, "找不到这个服务器，请检查地址和网络" },
        { CURLE_COULDNT_RESOLVE_PROXY, "找不到代理服务器" }, { CURLE_COULDNT_CONNECT, "无法连接服务器" },
        { CURLE_OPERATION_TIMEDOUT, "服务器没有及时答复" }, { CURLE_WRITE_ERROR, "无法保存收到的内容" },
        { CURLE_PEER_FAILED_VERIFICATION, "服务器的证书不可信" },
        { CURLE_SSL_CONNECT_ERROR, "无法与服务器建立安全连接" }, { 401, "需要先登录" },
        { 403, "服务器不允许访问，可能需要先登录" }, { 404, "服务器上没有这个文件或地址" },
        { 407, "代理服务器要求登录" }, { 410, "服务器上没有这个文件或地址" },
        { 413, "服务器不接受这么大的文件" } };
    // The library's codes in the table are below 100 and the statuses above 400, so one search
    // serves both.
    const int code = result != CURLE_OK ? result : status;
    for (const auto &reason : reasons) {
        if (reason.code == code)
            return QString::fromUtf8(reason.text);
    }
    return result != CURLE_OK ? QStringLiteral("与服务器的连接中断")
        : status / 100 == 2   ? QString()
                              : QStringLiteral("服务器出现错误（%1）").arg(status);
}

// One question and its answer; what comes back is where that leads.
static QByteArray askOnce(const HttpExchange &exchange, HttpAnswer *answer)
{
    // Declared before the handle and so destroyed after it, as libcurl may write here while the
    // handle lives. It can stay empty on an error, and then the general text is used.
    char message[CURL_ERROR_SIZE] = "";
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> curl(curl_easy_init(), curl_easy_cleanup);
    if (!curl) {
        answer->error = "no HTTP library";
        return {};
    }
    curl_easy_setopt(curl.get(), CURLOPT_ERRORBUFFER, message);
    Running running{ exchange, *answer, curl.get(), {} };
    const CURLcode result = perform(&running);
    noteAddress(&running);
    answer->reason = reasonOf(result, answer->status);
    if (result != CURLE_OK)
        answer->error = *message ? message : curl_easy_strerror(result);
    return result == CURLE_OK && leadsElsewhere(running) ? running.location : QByteArray();
}

static bool isSameHost(const QUrl &from, const QUrl &to)
{
    const int http = 80, https = 443;
    const auto port = [&](const QUrl &url) {
        return url.port(url.scheme() == QLatin1String("https") ? https : http);
    };
    const bool becomesSafe = port(from) == http && port(to) == https;
    return from.host() == to.host()
        && (becomesSafe || (from.scheme() == to.scheme() && port(from) == port(to)));
}

// Whether what was sent has to be sent there, too: the address has only moved. Else the server has taken it,
// and there stands what it says of that. With status 302 servers mean the one or the other; many lead to the
// very address that has taken it.
static bool wantsItAgain(bool isFile, int status, const QUrl &from, const QUrl &to, bool had_it)
{
    const int seeThere = 303, found = 302;
    const bool isSamePlace = from.path() == to.path() && from.query() == to.query();
    // 307 asks for it again and 303 never does. With 302 a plain body goes on to an address that
    // hasn't had it; a file does so only if path and query stay the same, as in a move from http
    // to https.
    return status != seeThere && (status != found || (!had_it && (!isFile || isSamePlace)));
}

// Returns false so that callers can pass it on; in exchangeHttp() it becomes 0.
static bool isLost(HttpAnswer *answer)
{
    answer->error = "the address leads nowhere";
    answer->reason = QStringLiteral("服务器的地址不断跳转");
    return false;
}

// Makes of the question the one that the answer leads to. What is sent, and the login that headers carry, are
// for the host that the caller has named: false when they are wanted by another one. No address gets anything
// twice.
static bool follow(const QByteArray &location, HttpExchange *exchange, QList<QUrl> *sent, HttpAnswer *answer)
{
    // A location may be relative: "/done" is resolved against the address that has just answered.
    const QUrl from(QString::fromUtf8(answer->address)),
        to = from.resolved(QUrl(QString::fromUtf8(location)));
    const bool sends = exchange->form || !exchange->body.isEmpty(), sameHost = isSameHost(from, to);
    if (sends && !sameHost) {
        answer->error = "it is wanted on another server: " + to.host().toUtf8();
        answer->reason = QStringLiteral("服务器要求转到另一个地址，可能需要先登录");
        return false;
    }
    // They stay away in later rounds, too, even if one leads back to the first host.
    if (!sameHost)
        exchange->headers.clear();
    // Noted before the search, so that an address leading to itself counts as having had it.
    sent->append(from);
    const bool hadIt = sent->contains(to.adjusted(QUrl::RemoveFragment)),
               again = sends && wantsItAgain(exchange->form, answer->status, from, to, hadIt);
    if (again && hadIt)
        return isLost(answer);
    // What was sent has arrived; the next round only fetches what the server says of it. A
    // question that sends nothing keeps its method, so HEAD stays HEAD.
    if (sends && !again) {
        exchange->form = HttpExchange::NoForm;
        exchange->body.clear();
        exchange->method = "GET";
    }
    exchange->url = to.toEncoded();
    return true;
}

int exchangeHttp(const HttpExchange &exchange, HttpAnswer *answer)
{
    static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
    HttpAnswer unasked;
    HttpAnswer &told = answer ? *answer : unasked;
    // Changed from round to round, while `exchange` keeps telling whether a file was to be sent at
    // first.
    HttpExchange asked = exchange;
    QList<QUrl> sent;
    int receipt = 0; // the status with which the server has taken a file
    // Counting from 0 to 5 gives the first question and up to five redirections.
    for (int moves = 0; ready == CURLE_OK && moves <= Redirections; ++moves) {
        told = {};
        const QByteArray location = askOnce(asked, &told);
        const bool isMissing = told.status == 404 || told.status == 405 || told.status == 410;
        // A form answered with 303 towards a page that gives 404 was still taken: the result is
        // 303, without a reason.
        if (receipt && isMissing && told.error.isEmpty()) { // it has nothing more to say of it
            told.reason.clear();
            return told.status = receipt;
        }
        if (location.isEmpty())
            return told.error.isEmpty() ? told.status : 0;
        const int status = told.status;
        if (!follow(location, &asked, &sent, &told))
            return 0;
        // True in every round after the form was dropped, so a further redirection replaces the
        // receipt by its own status.
        if (exchange.form && !asked.form)
            receipt = status;
    }
    return isLost(&told);
}
