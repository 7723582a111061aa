// yPlatformTools [page]: seals, certificates, PINs and settings of the seal platform. One instance a display.
#include <memory>

#include "base/KWPaths.h"
#include "base/KWSingleInstance.h"
#include "base/PlatformBridge.h"
#include "programs/common/ProgramStart.h"
#include "programs/yPlatformTools/MainWindow.h"
#include "programs/yPlatformTools/Pages.h"
#include "ui/widgets/KWApplication.h"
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

static int fail(const QString &text)
{
    KWMessageBox::showMessage(nullptr, QStringLiteral("错误"), text, KWMessageBox::Ok, KWMessageBox::Error);
    return 1;
}

int main(int argc, char **argv)
{
    KWApplication app(argc, argv);
    prepareProgram();
    const QString identity = QStringLiteral("yPlatformTools   master application ") + displayName();
    auto instance = std::make_unique<KWSingleInstance>(identity);
    if (instance->isRunning()) {
        if (instance->sendMessage(QStringLiteral("raise_window_noop"), 4000))
            return 0;
        instance = std::make_unique<KWSingleInstance>(identity); // the other one may just have ended
        if (instance->isRunning())
            return fail(QStringLiteral("已经打开的签章管理中心没有响应，请稍后再试。"));
    }
    if (!LoadPlatformBridge(getInstallPath() + QStringLiteral("/bin/yPlatformBridge")))
        return fail(QStringLiteral("加载yPlatformBridge失败,请与管理员联系。"));
    setPageArgument(pageOf(app.arguments().mid(1)));
    int result = 0;
    {
        MainWindow window;
        QObject::connect(instance.get(), &KWSingleInstance::messageReceived, &window,
            [&window] { bringToFront(&window); });
        window.show();
        result = QApplication::exec();
        instance.reset(); // who starts now gets a window of his own, not one that is on its way out
    }
    GetPlatformBridgeApi()->yUninit();
    FreePlatformBridgeLib();
    return result;
}
