#include "platform/softseal/Http.h"

#include <memory>

#include <QList>
#include <curl/curl.h>

static const long ConnectMs = 8000, SilentSeconds = 30, Redirections = 5;

static size_t receive(char *bytes, size_t size, size_t count, void *exchange)
{
    const auto &take = static_cast<const HttpExchange *>(exchange)->receive;
    return !take || take(bytes, size * count) ? size * count : 0;
}

static int showProgress(void *exchange, curl_off_t whole, curl_off_t done, curl_off_t, curl_off_t)
{
    return static_cast<const HttpExchange *>(exchange)->progress(done, whole) ? 0 : 1;
}

// Whatever host the address names.
static curl_slist toThisMachine = { const_cast<char *>("::127.0.0.1:"), nullptr };

static void setLimits(CURL *curl, const HttpExchange &exchange)
{
    curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(curl, CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT_MS, ConnectMs);
    curl_easy_setopt(curl, CURLOPT_TIMEOUT_MS, long(exchange.timeoutMs));
    curl_easy_setopt(curl, CURLOPT_LOW_SPEED_LIMIT, 1L);
    curl_easy_setopt(curl, CURLOPT_LOW_SPEED_TIME, SilentSeconds);
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L); // threads
    if (exchange.local) {
        curl_easy_setopt(curl, CURLOPT_PROXY, "");
        curl_easy_setopt(curl, CURLOPT_CONNECT_TO, &toThisMachine);
    } else {
        curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, 1L);
        curl_easy_setopt(curl, CURLOPT_MAXREDIRS, Redirections);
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
    curl_easy_setopt(curl, CURLOPT_CUSTOMREQUEST, exchange.method.constData());
}

extern "C" KW_EXPORT int exchangeHttpNow(const HttpExchange &exchange)
{
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> handle(curl_easy_init(), curl_easy_cleanup);
    CURL *curl = handle.get();
    if (!curl)
        return 0;
    curl_slist *lines = curl_slist_append(nullptr, "Expect:"); // no extra round for longer bodies
    for (const QByteArray &line : exchange.headers.split('\n')) {
        if (!line.trimmed().isEmpty())
            lines = curl_slist_append(lines, line.trimmed().constData());
    }
    const std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> headers(lines, curl_slist_free_all);
    curl_easy_setopt(curl, CURLOPT_URL, exchange.url.constData());
    curl_easy_setopt(curl, CURLOPT_HTTPHEADER, lines);
    curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, receive);
    curl_easy_setopt(curl, CURLOPT_WRITEDATA, &exchange);
    if (exchange.progress) {
        curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, showProgress);
        curl_easy_setopt(curl, CURLOPT_XFERINFODATA, &exchange);
        curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);
    }
    setLimits(curl, exchange);
    setBody(curl, exchange);
    long status = 0;
    if (curl_easy_perform(curl) == CURLE_OK)
        curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
    return int(status);
}
