#include "reader/launcher/MessageHandler.h"

#include <QApplication>
#include <QFileInfo>
#include <QJsonDocument>
#include <QLabel>
#include <QPointer>
#include <QTimer>
#include <QUrl>

#include "base/IKWCurlManager.h"
#include "base/IKWGlobalManager.h"
#include "base/KWLog.h"
#include "base/LocalPort.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/widgets/KWApplication.h"
#include "ui/widgets/KWMessageBox.h"

// The platform's local service keeps the answer for whoever sent the command.
static const quint16 AnswerPort = 7089;
static const char AnswerUrl[] = "http://127.0.0.1:7089/components";
static const QString FileScheme = QStringLiteral("file://");

MessageHandler::MessageHandler(IKWMainWindow *window)
    : m_window(window)
{
}

void MessageHandler::handle(const QString &text)
{
    bringToFront(m_window);
    if (text.startsWith(FileScheme))
        handleFileAddress(text);
    else if (!text.isEmpty() && !text.startsWith(QLatin1String("/print ")))
        m_window->openFiles({ text });
}

// Behind the scheme stands the Base64 text of a JSON command or of a path; file managers write the path
// itself.
void MessageHandler::handleFileAddress(const QString &text)
{
    QByteArray encoded = QByteArray::fromPercentEncoding(text.toUtf8()).mid(FileScheme.size());
    if (encoded.startsWith('/')) // neither begins so in Base64
        return m_window->openFiles({ QUrl(text).toLocalFile() });
    if (encoded.endsWith('/'))
        encoded.chop(1);
    const QByteArray decoded = QByteArray::fromBase64(encoded);
    for (const QString &path : { QString::fromUtf8(decoded), QUrl(text).toLocalFile() }) {
        if (QFileInfo(path).isFile())
            return m_window->openFiles({ path });
    }
    // Gone: whoever clicked on it hears so.
    const QString path = decoded.startsWith('/') ? QString::fromUtf8(decoded) : QUrl(text).toLocalFile();
    if (!path.isEmpty() && !decoded.trimmed().startsWith('{'))
        return m_window->openFiles({ path });
    run(decoded);
}

// Who sent the command does not wait for a user who reads a message, or has gone home.
void MessageHandler::run(const QByteArray &command)
{
    const int waiting = 4; // ret_code: the user is asked, or told something
    const QPointer<MessageHandler> alive(this);
    bool answered = false;
    QTimer watch;
    connect(&watch, &QTimer::timeout, this, [&] {
        const auto *box = qobject_cast<KWMessageBox *>(QApplication::activeModalWidget());
        if (!box || answered)
            return;
        answered = true;
        const auto *text = box->findChild<QLabel *>(QStringLiteral("messageText"));
        postAnswer(command, { { "ret_code", waiting }, { "ret_msg", text ? text->text() : QString() } });
    });
    watch.start(200);
    const QByteArray answer = m_window->jsonCommand(command); // which says what is wrong with a broken one
    if (alive && !answered)
        postAnswer(command, QJsonDocument::fromJson(answer).object());
}

void MessageHandler::postAnswer(const QByteArray &command, QJsonObject answer)
{
    if (ownerOfPort(AnswerPort) != PortOwner::ThisUser) // what it says is nobody else's business
        return KW_INFO(KWLogCommand, QStringLiteral("no platform service of this user takes the answer"));
    const QJsonObject asked = QJsonDocument::fromJson(command).object();
    for (const char *name : { "interface", "id" }) // so that the sender knows what is answered
        if (asked.contains(QLatin1String(name)))
            answer.insert(QLatin1String(name), asked.value(QLatin1String(name)));
    const QJsonObject message{ { "action", "Response" }, { "component", "QuorelReader" },
        { "params", answer } };
    IKWCurlManager *client = m_window->globalManager()->newCurlManager(this);
    connect(client, &IKWCurlManager::RequestSuccess, client, &QObject::deleteLater);
    connect(client, &IKWCurlManager::RequestError, client, &QObject::deleteLater); // it has logged why
    client->addHeader("Content-Type", "application/json");
    client->post(AnswerUrl, QJsonDocument(message).toJson(QJsonDocument::Compact).toStdString(), true);
}
