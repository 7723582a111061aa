// yPlatformTools [page]: seals, certificates, PINs and settings of the seal platform. One instance a user.
#include <QApplication>

#include "base/KWPaths.h"
#include "base/KWSingleInstance.h"
#include "base/PlatformBridge.h"
#include "programs/common/ProgramStart.h"
#include "programs/yPlatformTools/MainWindow.h"
#include "programs/yPlatformTools/Pages.h"
#include "ui/widgets/KWMessageBox.h"

// The first word that begins with "/", without that, else the last one.
static QString pageOf(const QStringList &words)
{
    for (const QString &word : words) {
        if (word.trimmed().startsWith(QLatin1Char('/')))
            return word.trimmed().mid(1);
    }
    return words.isEmpty() ? QString() : words.last().trimmed();
}

int main(int argc, char **argv)
{
    QApplication app(argc, argv);
    prepareProgram();
    KWSingleInstance instance(QStringLiteral("yPlatformTools   master application"));
    if (instance.isRunning()) {
        instance.sendMessage(QStringLiteral("raise_window_noop"), 4000);
        return 0;
    }
    if (!LoadPlatformBridge(getInstallPath() + QStringLiteral("/bin/yPlatformBridge"))) {
        KWMessageBox::showMessage(nullptr, QStringLiteral("错误"),
            QStringLiteral("加载yPlatformBridge失败,请与管理员联系。"), KWMessageBox::Ok,
            KWMessageBox::Error);
        return 1;
    }
    setPageArgument(pageOf(app.arguments().mid(1)));
    int result = 0;
    {
        MainWindow window;
        QObject::connect(&instance, &KWSingleInstance::messageReceived, &window, [&window] {
            window.setWindowState(window.windowState() & ~Qt::WindowMinimized);
            window.show();
            window.raise();
            window.activateWindow();
        });
        window.show();
        result = QApplication::exec();
    }
    GetPlatformBridgeApi()->yUninit();
    FreePlatformBridgeLib();
    return result;
}
