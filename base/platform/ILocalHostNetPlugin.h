// HTTP and network addresses for the platform's programs.
#ifndef BASE_PLATFORM_ILOCALHOSTNETPLUGIN_H
#define BASE_PLATFORM_ILOCALHOSTNETPLUGIN_H

#include "base/platform/IPlugin.h"

struct HttpReply { // length 0: no answer or an empty one
    int status;
    const unsigned char *body;
    int length;
};

// What a download answers when no HTTP status tells how it went.
enum DownloadFailure {
    DownloadBusy = -1, // another one is running
    DownloadBrokenOff = 1,
    DownloadNotWritten = 2, // the disk is full, say
    DownloadTooLarge = 3,
    DownloadStopped = 4,
};

class KW_EXPORT ILocalHostNetPlugin : public IPlugin {
public:
    using IPlugin::IPlugin;

    virtual const HttpReply *request(const char *url, const char *method, const unsigned char *body,
        int bodyLength,
        const char *headers)
        = 0;                            // never null
    virtual int downloadProgress() = 0; // 0 to 100; from any thread
    virtual int downloadToFile(const char *url, const char *method, const char *body, int bodyLength,
        const char *headers, const char *path)
        = 0; // HTTP status, or a DownloadFailure
    virtual const char *GetAllNetInfo() = 0;
    virtual void stop() = 0; // from any thread: the requests and downloads that run now end within a second
};

#endif
