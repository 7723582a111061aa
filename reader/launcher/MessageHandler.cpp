#include "reader/launcher/MessageHandler.h"

#include <QFileInfo>
#include <QJsonDocument>
#include <QJsonObject>
#include <QUrl>

#include "base/IKWCurlManager.h"
#include "base/IKWGlobalManager.h"
#include "ui/frame/IKWMainWindow.h"

// The platform's local service keeps the answer for whoever sent the command.
static const char AnswerUrl[] = "http://127.0.0.1:7089/components";
static const QString FileScheme = QStringLiteral("file://");

MessageHandler::MessageHandler(IKWMainWindow *window)
    : m_window(window)
{
}

void MessageHandler::handle(const QString &text)
{
    m_window->setWindowState(m_window->windowState() & ~Qt::WindowMinimized);
    m_window->show();
    m_window->raise();
    m_window->activateWindow();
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
    if (encoded.endsWith('/'))
        encoded.chop(1);
    const QByteArray decoded = QByteArray::fromBase64(encoded);
    for (const QString &path : { QString::fromUtf8(decoded), QUrl(text).toLocalFile() }) {
        if (QFileInfo(path).isFile())
            return m_window->openFiles({ path });
    }
    postAnswer(m_window->jsonCommand(decoded)); // which says what is wrong with a broken one
}

void MessageHandler::postAnswer(const QByteArray &answer)
{
    const QJsonObject message{ { "action", "Response" }, { "component", "QuorelReader" },
        { "params", QJsonDocument::fromJson(answer).object() } };
    IKWCurlManager *client = m_window->globalManager()->newCurlManager(this);
    connect(client, &IKWCurlManager::RequestSuccess, client, &QObject::deleteLater);
    connect(client, &IKWCurlManager::RequestError, client, &QObject::deleteLater); // it has logged why
    client->addHeader("Content-Type", "application/json");
    client->post(AnswerUrl, QJsonDocument(message).toJson(QJsonDocument::Compact).toStdString(), true);
}
