#include "programs/yPlatformTools/PlatformService.h"

#include <QByteArray>
#include <QProcess>

#include "base/KWPaths.h"
#include "base/PlatformBridge.h"

bool isPlatformServiceRunning()
{
    const PlatformBridgeApi *bridge = GetPlatformBridgeApi();
    return bridge && bridge->yRPCIsRun() == 1;
}

bool restartPlatformService()
{
    const int slot = 1;
    if (const PlatformBridgeApi *bridge = GetPlatformBridgeApi()) {
        const QByteArray request = R"({"plugin":"SysCmd","fun":"ShutDownServer","params":[]})";
        bridge->yHttpRequest("http://127.0.0.1:6551/rpc", "POST", request.toBase64().constData(), slot, "");
        bridge->yFreeHttpResponse(bridge->yHttpResponse(slot));
    }
    return QProcess::startDetached(getProgramPath(QStringLiteral("yPlatform")), {});
}
