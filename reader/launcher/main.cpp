// QuorelReader: one instance a user; later starts hand their files and commands to it.
#include <QApplication>
#include <QDir>
#include <QFileInfo>
#include <QTextCodec>
#include <QTimer>

#include "base/KWSingleInstance.h"
#include "reader/launcher/MessageHandler.h"
#include "reader/mainframe/KWMainFrameApi.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"
#include "ui/window/IKWMainWindow.h"

// The other instance has another current folder.
static QString message(const QString &argument)
{
    const QFileInfo file(argument);
    return file.exists() ? QDir::cleanPath(file.absoluteFilePath()) : argument;
}

int main(int argc, char **argv)
{
    QCoreApplication::setAttribute(Qt::AA_UseHighDpiPixmaps);
    QApplication app(argc, argv);
    QTextCodec::setCodecForLocale(QTextCodec::codecForName("UTF-8"));
    QStringList messages;
    for (const QString &argument : app.arguments().mid(1))
        messages.append(message(argument));

    KWSingleInstance instance(QStringLiteral("quorelreader application"));
    if (instance.isRunning()) {
        for (const QString &text : messages.isEmpty() ? QStringList(QString()) : messages)
            instance.sendMessage(text, 5000);
        return 0;
    }

    if (KWMainFrame_Init("default") != 0) {
        KWMessageBox::showMessage(
            nullptr, QStringLiteral("错误"), QStringLiteral("资源加载失败，请确认资源是否完整！"), 0x400, 3);
        return 1;
    }
    installFontSubstitutes();
    IKWMainWindow *window = nullptr;
    KWMainFrame_CreateMainWindow(nullptr, false, nullptr, &window);
    window->show();

    MessageHandler handler(window);
    QObject::connect(&instance, &KWSingleInstance::messageReceived, &handler, &MessageHandler::handle);
    QTimer::singleShot(0, &handler, [&] {
        for (const QString &text : qAsConst(messages))
            handler.handle(text);
    });
    const int result = app.exec();
    delete window;
    return result;
}
