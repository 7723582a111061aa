// A platform bridge that gives the replies it was told to, and keeps the requests.
#include <cstring>

#include "tests/provider/scripted_bridge.h"

// Puts one shared script behind the C functions of the bridge: a test fetches it by
// scriptOfBridge, fills in replies and looks through the requests that yRPCWrite kept.
#define ENTRY extern "C" __attribute__((visibility("default")))

static ScriptedBridge script;

ENTRY ScriptedBridge *scriptOfBridge() { return &script; }

ENTRY int yRPCWrite(const char *request, int length)
{
    script.requests.emplace_back(request, size_t(length));
    return 0;
}

ENTRY int yRPCRead(char *reply, int *length)
{
    if (script.replies.empty())
        return 9;
    const std::string &next = script.replies.front();
    // Without a buffer the caller learns the length and the reply stays queued; the next call with
    // a buffer copies and removes it.
    if (!reply) {
        *length = int(next.size());
        return 0;
    }
    memcpy(reply, next.data(), next.size());
    script.replies.pop_front();
    return 0;
}

#define UNUSED(name)                                                                                         \
    ENTRY int name() { return 0; }
UNUSED(yInit)
UNUSED(yUninit)
UNUSED(yRPCIsRun)
UNUSED(yHttpRequest)
UNUSED(yHttpResponse)
UNUSED(yFreeHttpResponse)
UNUSED(yRPCInvokeComponent)
UNUSED(yRPCInvokeComponentV2)
