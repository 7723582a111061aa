#include "base/http/Http.h"

#include <memory>

#include <QList>
#include <QUrl>
#include <curl/curl.h>

static const long ConnectMs = 8000, SilentSeconds = 30, Redirections = 5;
static const long JudgingSeconds = 120; // a server looks at a file that it got before it answers

struct Running {
    const HttpExchange &exchange;
    HttpAnswer &answer;
    CURL *curl;
    QByteArray elsewhere; // where a redirection to another host leads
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

static size_t receive(char *bytes, size_t, size_t count, void *data)
{
    auto *running = static_cast<Running *>(data);
    const auto &take = running->exchange.receive;
    noteAddress(running);
    return !take || take(bytes, count) ? count : 0;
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

static bool sends(const HttpExchange &exchange) { return exchange.form || !exchange.body.isEmpty(); }

// What is sent, and the login that headers carry, are for the host that the caller has named. False when the
// answer leads them to another one.
static bool mayFollow(Running *running, const QByteArray &location)
{
    noteAddress(running);
    const QUrl from(QString::fromUtf8(running->answer.address)),
        to = from.resolved(QUrl(QString::fromUtf8(location)));
    if (running->answer.status / 100 != 3 || running->exchange.local || isSameHost(from, to)
        || (running->exchange.headers.isEmpty() && !sends(running->exchange)))
        return true;
    running->elsewhere = to.toEncoded();
    return false;
}

static size_t readHeader(char *bytes, size_t, size_t count, void *data)
{
    static const QByteArray disposition = "content-disposition:", location = "location:";
    const QByteArray line = QByteArray(bytes, int(count)).trimmed();
    auto *running = static_cast<Running *>(data);
    QByteArray &found = running->answer.disposition;
    if (line.startsWith("HTTP/"))
        found.clear(); // the answer behind a redirection counts
    else if (line.toLower().startsWith(disposition))
        found = line.mid(disposition.size());
    else if (line.toLower().startsWith(location) && !mayFollow(running, line.mid(location.size()).trimmed()))
        return 0;
    return count;
}

static int showProgress(
    void *data, curl_off_t toReceive, curl_off_t received, curl_off_t toSend, curl_off_t sent)
{
    const auto &progress = static_cast<Running *>(data)->exchange.progress;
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
    curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(curl, CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT_MS, ConnectMs);
    curl_easy_setopt(curl, CURLOPT_TIMEOUT_MS, long(exchange.timeoutMs));
    if (exchange.timeoutMs == 0) { // a server may think for as long as the caller waits
        curl_easy_setopt(curl, CURLOPT_LOW_SPEED_LIMIT, 1L);
        curl_easy_setopt(curl, CURLOPT_LOW_SPEED_TIME, exchange.form ? JudgingSeconds : SilentSeconds);
    }
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L); // threads
    if (exchange.local || isLoopback(exchange.url))
        curl_easy_setopt(curl, CURLOPT_PROXY, "");
    if (exchange.local) {
        curl_easy_setopt(curl, CURLOPT_CONNECT_TO, &toThisMachine);
    } else {
        curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, 1L);
        curl_easy_setopt(curl, CURLOPT_MAXREDIRS, Redirections);
        // A moved address still gets what is sent, instead of an empty question.
        curl_easy_setopt(curl, CURLOPT_POSTREDIR, long(CURL_REDIR_POST_301 | CURL_REDIR_POST_302));
    }
}

static void setBody(CURL *curl, const HttpExchange &exchange)
{
    if (exchange.method == "HEAD") {
        curl_easy_setopt(curl, CURLOPT_NOBODY, 1L);
        return;
    }
    if (exchange.method != "GET" || !exchange.body.isEmpty()) {
        curl_easy_setopt(curl, CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(exchange.body.size()));
        curl_easy_setopt(curl, CURLOPT_POSTFIELDS, exchange.body.constData());
    }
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
    const std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> headers(lines, curl_slist_free_all);
    const std::unique_ptr<curl_mime, decltype(&curl_mime_free)> form(
        exchange.form ? curl_mime_init(curl) : nullptr, curl_mime_free);
    const QByteArray address = QByteArray(exchange.url).replace(' ', "%20"); // as every browser has it
    curl_easy_setopt(curl, CURLOPT_URL, address.constData());
    curl_easy_setopt(curl, CURLOPT_HTTPHEADER, lines);
    curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, receive);
    curl_easy_setopt(curl, CURLOPT_WRITEDATA, running);
    curl_easy_setopt(curl, CURLOPT_HEADERFUNCTION, readHeader);
    curl_easy_setopt(curl, CURLOPT_HEADERDATA, running);
    curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, showProgress);
    curl_easy_setopt(curl, CURLOPT_XFERINFODATA, running);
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

int exchangeHttp(const HttpExchange &exchange, HttpAnswer *answer)
{
    static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
    HttpAnswer unasked;
    HttpAnswer &told = answer ? *answer : unasked;
    told = {};
    char message[CURL_ERROR_SIZE] = "";
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> curl(
        ready == CURLE_OK ? curl_easy_init() : nullptr, curl_easy_cleanup);
    if (!curl) {
        told.error = "no HTTP library";
        return 0;
    }
    curl_easy_setopt(curl.get(), CURLOPT_ERRORBUFFER, message);
    Running running{ exchange, told, curl.get(), {} };
    const CURLcode result = perform(&running);
    noteAddress(&running);
    if (!running.elsewhere.isEmpty() && !sends(exchange)) {
        HttpExchange moved = exchange;
        moved.url = running.elsewhere;
        moved.headers.clear();
        return exchangeHttp(moved, answer);
    }
    if (result == CURLE_OK)
        return told.status;
    if (!running.elsewhere.isEmpty()) {
        told.error = "it is wanted on another server: "
            + QUrl::fromEncoded(running.elsewhere).host().toUtf8();
        return 0;
    }
    told.error = *message ? message : curl_easy_strerror(result);
    return 0;
}
