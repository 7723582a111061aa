/*
 * Creates one manager per process and hands out main windows that share it. Initialisation makes
 * the manager and loads the theme, window creation runs it first if nobody has, and one-time
 * preparation follows before the first window is constructed. That preparation uses the manager,
 * so it cannot come earlier.
 */
#include "reader/mainframe/KWMainFrameApi.h"

#include <QCoreApplication>
#include <QImageReader>

#include "base/IKWThemeManager.h"
#include "base/KWLog.h"
#include "base/KWPaths.h"
#include "base/PlatformBridge.h"
#include "document/IKWDocManager.h"
#include "document/KWShownFont.h"
#include "reader/mainframe/KWGlobalManager.h"
#include "reader/mainframe/KWMainFrame.h"
#include "ui/widgets/QtTexts.h"

static KWGlobalManager *s_manager = nullptr; // lives until the process ends

int KWMainFrame_Init(const char *)
{
    // The manager is stored and registered before makeServices runs, so code called from there can
    // already reach it.
    if (!s_manager) {
        lendChineseFont();
        s_manager = new KWGlobalManager;
        setKwGlobal(s_manager);
        s_manager->makeServices();
    }
    return s_manager->themeManager()->loadTheme(QStringLiteral("default"));
}

// What the first window of a process needs.
static void prepareProcess()
{
    static bool done = false;
    if (done)
        return;
    done = true;
    installQtTexts(s_manager->programPath());
    QImageReader::supportedImageFormats(); // loads them, else the window of the first document waits for that
    if (!LoadPlatformBridge(getInstallPath() + QStringLiteral("/bin/yPlatformBridge")))
        KW_INFO(KWLogCommon, QStringLiteral("no platform bridge"));
    // Documents close first, while the application object still exists, and only then is the
    // document instance destroyed.
    QObject::connect(qApp, &QCoreApplication::aboutToQuit, [] {
        s_manager->closeDocuments();
        KW_DestroyDocInstane(nullptr);
    });
}

int KWMainFrame_CreateMainWindow(
    QWidget *parent, bool embedded, IKWGlobalManager **manager, IKWMainWindow **window)
{
    if (!window)
        return 0;
    if (!s_manager)
        KWMainFrame_Init("default");
    prepareProcess();
    *window = new KWMainFrame(s_manager, parent, embedded);
    if (manager)
        *manager = s_manager;
    return 0;
}
