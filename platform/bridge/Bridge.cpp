// The bridge's entry points (base/PlatformBridge.h). Any program may call them, from any thread.
#include <array>
#include <cstdlib>
#include <cstring>

#include <QMutex>
#include <QUrl>

#include "base/CJsonObject.h"
#include "base/KWExport.h"
#include "base/KWSecret.h"
#include "platform/bridge/Requests.h"
#include "platform/main/PlatformCore.h"
#include "platform/softseal/Component.h"
#include "platform/softseal/Http.h"

#define ENTRY extern "C" KW_EXPORT

struct KeptText { // a thread's last reply; it may hold a PIN
    QByteArray text;
    // Tells an empty reply from none at all.
    bool present = false;

    ~KeptText() { drop(); }
    void drop()
    {
        wipeSecret(&text);
        present = false;
    }
    void keep(QByteArray &&reply)
    {
        // The old reply is wiped first; mere assignment would release its memory with the text
        // still in it.
        drop();
        text = std::move(reply);
        present = true;
    }
};
// One per thread: a reply can be read only on the thread that wrote the request, and it is wiped
// when that thread ends.
static thread_local KeptText s_reply, s_componentReply;

ENTRY int yInit() { return 0; }

ENTRY int yUninit()
{
    // Reaches the calling thread's replies only.
    s_reply.drop();
    s_componentReply.drop();
    return 0;
}

ENTRY const char *yGetConfigPath() { return YM_GetConfigPath(); }
ENTRY const char *yGetInstallPath() { return YM_GetInstallPath(); }

// ---- requests ----

ENTRY int yRPCWrite(const char *request, int length)
{
    // Before the check, so that a rejected request leaves no older reply to be read.
    s_reply.drop();
    if (!request || length <= 0)
        return 1;
    // The bytes are not copied here: the caller's buffer must stay unchanged until carryOut
    // returns.
    s_reply.keep(carryOut(QByteArray::fromRawData(request, length)));
    return 0;
}

ENTRY int yRPCRead(char *reply, int *length)
{
    // A call with a null reply only gets the length, and a second call fetches the bytes. With 300
    // needed and room for 100 it returns 1 and leaves the length as it was. No closing zero is
    // added, and the reply can be read again.
    const int room = length ? *length : 0, needed = s_reply.text.size();
    if (!length || !s_reply.present || (reply && room < needed))
        return 1;
    if (reply)
        memcpy(reply, s_reply.text.constData(), size_t(needed));
    *length = needed;
    return 0;
}

// ---- components ----

ENTRY const char *yRPCInvokeComponentV2(const char *request, int, const char *program)
{
    neb::CJsonObject json;
    QByteArray name = program, reply;
    // Without a program name, the request's "ymUnit" names the component.
    if (name.isEmpty() && request && json.Parse(request))
        name = QByteArray::fromStdString(json("ymUnit"));
    if (!name.isEmpty())
        runComponent(name, request, &reply);
    s_componentReply.keep(std::move(reply));
    // Never null: without a reply it is an empty text. The pointer holds until this thread's next
    // component call or yUninit.
    return s_componentReply.text.constData();
}

ENTRY const char *yRPCInvokeComponent(const char *request, int mode)
{
    return yRPCInvokeComponentV2(request, mode, nullptr);
}

// ---- the local service ----

static const int MaxAnswer = 64 << 20;

// The HTTP status; 0 without an answer, which then stays null.
static int askService(HttpExchange exchange, int timeoutMs, QByteArray *answer)
{
    // Empty but not null, so that an answer without a body differs from no answer.
    QByteArray received("");
    exchange.local = true;
    exchange.timeoutMs = timeoutMs;
    exchange.receive = [&received](const char *bytes, size_t count) {
        received.append(bytes, int(count));
        // False beyond 64 MiB tells the transfer to stop.
        return received.size() <= MaxAnswer;
    };
    const int status = askHttp(exchange);
    *answer = status > 0 ? received : QByteArray();
    return status;
}

static QMutex s_mutex;
static std::array<QByteArray, 16> s_answers; // null: none

ENTRY int yHttpRequest(const char *url, const char *method, const char *body, int slot, const char *headers)
{
    const QString host = QUrl(QString::fromUtf8(url)).host();
    if (slot < 0 || slot >= int(s_answers.size())
        || (host != QLatin1String("127.0.0.1") && host != QLatin1String("localhost")))
        return 1;
    HttpExchange exchange;
    exchange.url = url;
    exchange.method = method;
    exchange.body = body;
    exchange.headers = headers;
    QByteArray answer;
    const int status = askService(exchange, 5000, &answer);
    // Locked only after the request, which may take seconds; other slots can be read meanwhile.
    const QMutexLocker lock(&s_mutex);
    // A failed request stores null, so the slot's former answer cannot pass for a new one.
    s_answers[size_t(slot)] = answer;
    // Any HTTP status counts as success here, even 404.
    return status > 0 ? 0 : 1;
}

ENTRY const char *yHttpResponse(int slot)
{
    const QMutexLocker lock(&s_mutex);
    if (slot < 0 || slot >= int(s_answers.size()) || s_answers[size_t(slot)].isNull())
        return nullptr;
    // The caller gets a copy of its own, to be given back through yFreeHttpResponse. It ends at
    // the first zero byte.
    const char *text = strdup(s_answers[size_t(slot)].constData());
    // An answer can be fetched once; the next call for the slot gets null.
    s_answers[size_t(slot)] = QByteArray();
    return text;
}

ENTRY void yFreeHttpResponse(const char *text) { free(const_cast<char *>(text)); }

ENTRY int yRPCIsRun()
{
    HttpExchange heartbeat;
    heartbeat.url = "http://127.0.0.1:6551/heartbeat";
    heartbeat.method = "POST";
    QByteArray answer;
    // Running means status 200 and exactly "ok" as the body.
    return askService(heartbeat, 1000, &answer) == 200 && answer == "ok" ? 1 : 0;
}
