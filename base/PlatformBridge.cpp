#include "base/PlatformBridge.h"

#include <climits>

#include <QLibrary>

static PlatformBridgeApi s_api;
static bool s_tried = false;
static QLibrary s_library;

template <typename Function> static bool resolve(Function &entry, const char *name)
{
    entry = reinterpret_cast<Function>(s_library.resolve(name));
    return entry != nullptr;
}

bool LoadPlatformBridge(const QString &path)
{
    if (s_library.isLoaded())
        FreePlatformBridgeLib();
    s_tried = true;
    s_library.setFileName(path);
    if (!s_library.load())
        return false;
    resolve(s_api.yGetConfigPath, "yGetConfigPath");
    resolve(s_api.yGetInstallPath, "yGetInstallPath");
    bool all = true;
#define FIND(name) all = resolve(s_api.name, #name) && all
    FIND(yInit);
    FIND(yUninit);
    FIND(yRPCWrite);
    FIND(yRPCRead);
    FIND(yRPCIsRun);
    FIND(yHttpRequest);
    FIND(yHttpResponse);
    FIND(yFreeHttpResponse);
    FIND(yRPCInvokeComponent);
    FIND(yRPCInvokeComponentV2);
#undef FIND
    return all;
}

PlatformBridgeApi *GetPlatformBridgeApi() { return s_tried ? &s_api : nullptr; }

void FreePlatformBridgeLib()
{
    s_api = {};
    s_library.unload();
}

int askPlatformBridge(const char *request, int length, QByteArray *reply)
{
    if (!s_api.yRPCWrite || !s_api.yRPCRead)
        return -1;
    int size = 0;
    int status = s_api.yRPCWrite(request, length);
    status = status ? status : s_api.yRPCRead(nullptr, &size);
    if (status)
        return status;
    if (size < 0 || size == INT_MAX)
        return -1;
    *reply = QByteArray(size + 1, '\0'); // the bridge may end it with a zero
    size = reply->size();
    s_api.yRPCRead(reply->data(), &size); // what it cannot give stays zero, and is no answer
    reply->truncate(int(qstrnlen(reply->constData(), uint(reply->size()))));
    return 0;
}
