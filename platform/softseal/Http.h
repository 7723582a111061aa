// One HTTP exchange, for all of the platform's libraries.
#ifndef PLATFORM_SOFTSEAL_HTTP_H
#define PLATFORM_SOFTSEAL_HTTP_H

#include <cstdint>
#include <functional>

#include <QByteArray>

#include "base/KWExport.h"

struct HttpExchange {
    QByteArray url, method = "GET";
    QByteArray headers; // lines
    QByteArray body;
    int timeoutMs = 30000; // 0: as long as something comes
    bool local = false;    // with this machine alone: no proxy, no redirection
    std::function<bool(const char *bytes, size_t count)> receive; // false ends it
    // Called at least once a second, also while nothing comes; 0 for an unknown length. False ends it.
    std::function<bool(int64_t done, int64_t whole)> progress;
};

KW_EXPORT int exchangeHttp(const HttpExchange &exchange); // the HTTP status; 0 without a whole answer

#endif
