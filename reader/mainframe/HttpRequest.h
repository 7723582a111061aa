// An HTTP request of the reader: its answer goes into memory or a file, and has a name.
#ifndef READER_MAINFRAME_HTTPREQUEST_H
#define READER_MAINFRAME_HTTPREQUEST_H

#include <atomic>
#include <functional>
#include <string>
#include <vector>

#include <QByteArray>
#include <QString>

struct HttpAnswer;
struct HttpExchange;
struct HttpTransfer;

struct HttpRequest {
    std::string url;
    std::vector<std::string> headers; // whole lines
    int timeoutMs = 0;                // as long as something comes

    bool post = false; // with `body`
    std::string body;
    bool upload = false; // a multipart form with one file: `body`, or what lies at `uploadPath`
    bool uploadFromDisk = false;
    std::string uploadPath, uploadName;
    std::string targetPath; // the answer goes into this file instead of `answer`

    bool keepsAnswer = true; // false: whoever takes the pieces keeps them; an error's text is kept all the
                             // same
    QByteArray answer;
    std::string answerName; // the file name that the server gives, a plain one; "" without one
    std::string error;      // why it failed
    QString reason;         // the same for users
    bool tooLarge = false;  // the answer, for memory

    std::atomic<bool> cancelled{ false };
    std::function<void(int percent)> onProgress;          // on the running thread
    std::function<void(const QByteArray &piece)> onPiece; // there too; answerName stands before the first one

    bool run(); // true: an answer of status 2xx is complete, and to an upload a receipt

private:
    HttpExchange exchange() const;
    bool goesOn(const HttpTransfer &now);
    void nameAnswer(const HttpAnswer &from);
    bool perform(const std::function<bool(const HttpAnswer &, const char *, size_t)> &store);

    int m_percent = -1;
};

#endif
