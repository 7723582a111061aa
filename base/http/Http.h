// One HTTP exchange, carried out on the thread that asks. Its rules hold for all: http and https alone,
// certificates checked, five redirections, addresses of this machine without a proxy, answers unpacked. What
// is sent never follows to another host, nor do the headers. A library of its own, since what it brings along
// takes long to load.
#ifndef BASE_HTTP_HTTP_H
#define BASE_HTTP_HTTP_H

#include <cstdint>
#include <functional>

#include <QByteArray>
#include <QString>

#include "base/KWExport.h"

struct HttpTransfer { // bytes; a whole of 0 is an unknown length
    int64_t received = 0, toReceive = 0, sent = 0, toSend = 0;
};

struct HttpAnswer { // of the last address, behind all redirections; whole before the first byte is received
    int status = 0;
    QByteArray address;
    QByteArray disposition; // what the header Content-Disposition says
    QByteArray error;       // why there is no whole answer
    QString reason;         // what users know of that, or of a status of 400 and more
};

struct HttpExchange {
    QByteArray url, method = "GET";
    QByteArray headers; // lines
    QByteArray body;
    enum {
        NoForm,
        BodyInForm,
        FileInForm
    } form
        = NoForm; // a posted form with one file: `body`, or a file's content
    QByteArray fileName, filePath;
    int timeoutMs = 30000; // 0: as long as something comes
    bool local = false;    // with this machine alone, whatever host the address names: no redirection
    std::function<bool(const char *bytes, size_t count)> receive; // false ends it
    // Called at least once a second, also while nothing comes. False ends it.
    std::function<bool(const HttpTransfer &)> progress;
};

// The HTTP status; 0 without a whole answer.
extern "C" KW_EXPORT int exchangeHttp(const HttpExchange &exchange, HttpAnswer *answer);

#endif
