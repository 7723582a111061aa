/*
 * Sends one blocking HTTP request and takes any response with a status code for an answer, even a
 * 404 or a 500.
 */
#include "platform/softseal/ServerTest.h"

#include <curl/curl.h>

bool serverAnswers(const QByteArray &url)
{
    const long seconds = 5;
    CURL *request = curl_easy_init();
    if (!request)
        return false;
    curl_easy_setopt(request, CURLOPT_URL, url.constData());
    curl_easy_setopt(request, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(request, CURLOPT_TIMEOUT, seconds);
    // Keeps libcurl from using signals for its timeouts, which could disturb other threads.
    curl_easy_setopt(request, CURLOPT_NOSIGNAL, 1L);
    // Without a callback libcurl would write the body to stdout; returning the full size tells it
    // to go on.
    curl_easy_setopt(
        request, CURLOPT_WRITEFUNCTION,
        +[](char *, size_t size, size_t count, void *) { return size * count; });
    const CURLcode code = curl_easy_perform(request);
    long status = 0;
    curl_easy_getinfo(request, CURLINFO_RESPONSE_CODE, &status);
    curl_easy_cleanup(request);
    return code == CURLE_OK && status > 0;
}
