// QuorelReader: one instance a user; later starts hand their files and commands to it.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>

#include <QApplication>
#include <QDir>
#include <QFileInfo>
#include <QTextCodec>
#include <QTimer>
#include <QWidget>

#include "base/KWSingleInstance.h"
#include "base/KWWaiting.h"
#include "reader/launcher/MessageHandler.h"
#include "reader/mainframe/KWMainFrameApi.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/widgets/KWApplication.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

// The other instance has another current folder.
static QString message(const QString &argument)
{
    if (argument.startsWith(QLatin1Char('/'))) // its drive may answer no more
        return argument;
    const QFileInfo file(argument);
    return file.exists() ? QDir::cleanPath(file.absoluteFilePath()) : argument;
}

// True when the running instance has them all; else those that it has not are left.
static bool handOver(KWSingleInstance *instance, QStringList *messages)
{
    const int patienceMs = 5000;
    if (messages->isEmpty())
        return instance->sendMessage(QString(), patienceMs);
    while (!messages->isEmpty() && instance->sendMessage(messages->first(), patienceMs))
        messages->removeFirst();
    return messages->isEmpty();
}

static int fail(const QString &text)
{
    prepareWindows();
    KWMessageBox::showMessage(nullptr, QStringLiteral("错误"), text, KWMessageBox::Ok, KWMessageBox::Error);
    return 1;
}

// Qt takes the display from the arguments, too; the programs that the reader starts belong there as well.
static void takeDisplay(int argc, char **argv)
{
    for (int i = 1; i + 1 < argc; ++i) {
        if (strcmp(argv[i], "-display") == 0 || strcmp(argv[i], "--display") == 0)
            qputenv("DISPLAY", argv[i + 1]);
    }
}

// Qt would advise to install the program again, and crash.
static bool hasDisplay(int argc, char **argv)
{
    const auto choosesPlatform = [](const char *argument) { return strcmp(argument, "-platform") == 0; };
    return !displayName().isEmpty() || qEnvironmentVariableIsSet("QT_QPA_PLATFORM")
        || std::any_of(argv, argv + argc, choosesPlatform);
}

int main(int argc, char **argv)
{
    takeDisplay(argc, argv);
    if (!hasDisplay(argc, argv)) {
        fputs("这里没有图形桌面，阅读器的窗口无法显示。\n", stderr);
        return 1;
    }
    QCoreApplication::setAttribute(Qt::AA_UseHighDpiPixmaps);
    KWApplication app(argc, argv);
    QTextCodec::setCodecForLocale(QTextCodec::codecForName("UTF-8"));
    QStringList messages;
    for (const QString &argument : app.arguments().mid(1))
        messages.append(message(argument));

    const QString identity = QStringLiteral("quorelreader application ") + displayName();
    auto instance = std::make_unique<KWSingleInstance>(identity);
    if (instance->isRunning()) {
        if (handOver(instance.get(), &messages))
            return 0;
        instance = std::make_unique<KWSingleInstance>(identity); // the other one may just have ended
        if (instance->isRunning())
            return fail(QStringLiteral("已经打开的阅读器没有响应，请稍后再试。"));
    }

    if (KWMainFrame_Init("default") != 0)
        return fail(QStringLiteral("资源加载失败，请确认资源是否完整！"));
    prepareWindows();
    IKWMainWindow *window = nullptr;
    KWMainFrame_CreateMainWindow(nullptr, false, nullptr, &window);
    window->show();

    MessageHandler handler(window);
    QObject::connect(instance.get(), &KWSingleInstance::messageReceived, &handler, &MessageHandler::handle);
    for (const QString &text : qAsConst(messages)) // the same way as those of later starts
        QTimer::singleShot(0, &handler, [&handler, text] { handler.handle(text); });
    // The user has decided to wait no longer for what still works, on a drive that answers no more.
    QObject::connect(&app, &QGuiApplication::lastWindowClosed, [&instance] {
        if (!waitsForWork())
            return;
        // Such a process may stay for as long as its drive; nothing shall be seen of it.
        instance.reset();
        for (QWidget *each : QApplication::topLevelWidgets())
            each->hide();
        QGuiApplication::sync();
        std::_Exit(0);
    });
    const int result = app.exec();
    instance.reset(); // who starts now gets a window of his own, not one that is on its way out
    delete window;
    return result;
}
