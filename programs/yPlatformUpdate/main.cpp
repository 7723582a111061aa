// yPlatformUpdate: looks for a newer release of the platform and installs it when the user wants so, or,
// started with "/silent", on its own.

#include "base/KWPaths.h"
#include "base/KWSingleInstance.h"
#include "programs/common/ProgramStart.h"
#include "programs/yPlatformUpdate/MainWindow.h"
#include "programs/yPlatformUpdate/UpdateManager.h"
#include "programs/yPlatformUpdate/yLog.h"
#include "ui/widgets/KWApplication.h"

int main(int argc, char **argv)
{
    KWApplication app(argc, argv);
    prepareProgram();
    if (UpdateManager::readConfig("Global", "Log") == QLatin1String("True"))
        yLog::instance().init(getUserDataPath() + QStringLiteral("/logs/yplatform_update.log"));
    Y_SPAN;
    QString message;
    for (const QString &word : app.arguments().mid(1))
        message += word + QLatin1Char(' ');
    message += QStringLiteral("/update ");
    Y_DEBUG(message);

    // One updater in the background is enough; windows may be opened as often as users like.
    KWSingleInstance instance(QStringLiteral("yplatform update application"));
    const bool silent = message.contains(QLatin1String("/silent"), Qt::CaseInsensitive);
    if (silent && instance.isRunning()) {
        Y_DEBUG(instance.sendMessage(message, 5000) ? QStringLiteral("instance.sendMessage return")
                                                    : QStringLiteral("instance.isRunning return"));
        return 0;
    }
    Updater::MainWindow window(installedUpdateSettings());
    QObject::connect(
        &instance, &KWSingleInstance::messageReceived, &window, &Updater::MainWindow::handleMessage);
    if (!silent)
        window.show();
    window.handleMessage(message);
    return app.exec();
}
