/*
 * Answers two local ports, each with its own handler: command() takes system commands, component()
 * is a letter box where one program posts a reply and another fetches it. Both handlers run in the
 * event loop, and the replies wait in m_answers, in memory only.
 */
#include "platform/service/PlatformService.h"

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QThread>
#include <QUrlQuery>

#include "base/CJsonObject.h"

PlatformService::PlatformService()
    : m_commands([this](const LocalRequest &request) { return command(request); })
    , m_components([this](const LocalRequest &request) { return component(request); })
{
}

bool PlatformService::listen(quint16 commandPort, quint16 componentPort, int timeoutMs)
{
    QElapsedTimer timer;
    timer.start();
    const auto has = [](LocalServer &server, quint16 port) {
        // A server that already listens is left as it is, since a second listen() on it would fail
        // and the loop would never end.
        return server.isListening() || server.listen(QHostAddress::LocalHost, port);
    };
    while (!has(m_commands, commandPort) || !has(m_components, componentPort)) {
        if (timer.elapsed() >= timeoutMs)
            return false;
        // Blocks the whole thread, so no caller is served until both ports are held.
        QThread::msleep(50);
    }
    return true;
}

// Requests to the other plug-ins are the bridge's, in the caller's process: logins of two programs never
// meet.
LocalAnswer PlatformService::command(const LocalRequest &request)
{
    if (request.method != "POST")
        return { 405, {}, {} };
    if (request.path == "/heartbeat")
        return { 200, "ok", {} };
    if (request.path != "/rpc")
        return { 404, {}, {} };
    neb::CJsonObject json;
    // Request and reply are JSON in Base64. Errors in it come as a code within status 200; HTTP
    // statuses tell only of a wrong method or path.
    if (!json.Parse(QByteArray::fromBase64(request.body).toStdString()))
        return { 200, QByteArray(R"({"code":"1"})").toBase64(), {} };
    if (json("plugin") != "SysCmd")
        return { 200, QByteArray(R"({"code":"2"})").toBase64(), {} };
    if (json("fun") != "ShutDownServer")
        return { 200, QByteArray(R"({"code":"3"})").toBase64(), {} };
    // Quitting right here would end the event loop before the answer is sent, so it is left for
    // afterwards.
    return { 200, QByteArray(R"({"code":"0","reslut":"0"})").toBase64(), [] { QCoreApplication::quit(); } };
}

LocalAnswer PlatformService::component(const LocalRequest &request)
{
    if (request.path != "/components")
        return { 404, {}, {} };
    if (request.method == "GET") {
        const QString name = QUrlQuery(QString::fromUtf8(request.query))
                                 .queryItemValue("component", QUrl::FullyDecoded);
        // Taking removes it: a second GET for the same name gets 204 until a new reply is posted.
        const QByteArray answer = m_answers.take(name.toUtf8());
        return { answer.isEmpty() ? 204 : 200, answer, {} };
    }
    neb::CJsonObject json;
    if (request.method != "POST")
        return { 405, {}, {} };
    if (!request.headers.value("content-type").startsWith("application/json"))
        return { 415, {}, {} };
    if (!json.Parse(request.body.toStdString()) || json("action") != "Response" || json("component").empty())
        return { 400, {}, {} };
    // The whole body is kept, not only the parsed part, and replaces one that nobody has fetched.
    m_answers.insert(QByteArray::fromStdString(json("component")), request.body);
    return { 200, R"({"code":"0"})", {} };
}
