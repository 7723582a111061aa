// The seal platform's bridge library: its table and its loader. An entry that the library lacks is null.
#ifndef BASE_PLATFORMBRIDGE_H
#define BASE_PLATFORMBRIDGE_H

#include <QString>

#include "base/KWExport.h"

struct PlatformBridgeApi {
    int (*yInit)();
    int (*yUninit)();
    const char *(*yGetConfigPath)();
    const char *(*yGetInstallPath)();
    int (*yRPCWrite)(const char *request, int length);
    int (*yRPCRead)(char *reply, int *length); // null reply: length only
    int (*yRPCIsRun)();
    int (*yHttpRequest)(const char *url, const char *method, const char *body, int slot, const char *headers);
    const char *(*yHttpResponse)(int slot);
    void (*yFreeHttpResponse)(const char *text);
    const char *(*yRPCInvokeComponent)(const char *request, int mode);
    const char *(*yRPCInvokeComponentV2)(const char *request, int mode, const char *program);
};

// The path may lack prefix and suffix. True when all entries but the two path getters were found.
KW_EXPORT bool LoadPlatformBridge(const QString &path);
KW_EXPORT PlatformBridgeApi *GetPlatformBridgeApi(); // null before the first load
KW_EXPORT void FreePlatformBridgeLib();
// Sends a request and takes its reply. 0, else the bridge's status; -1 when nothing came back.
KW_EXPORT int askPlatformBridge(const char *request, int length, QByteArray *reply);

#endif
