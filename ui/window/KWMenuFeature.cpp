/*
 * Builds the table that ties menu entries, quick access and tab keys to actions on the main window
 * or the current frame. One part is a free function that needs only a frame and a window, so that
 * other kinds of window can use it; the feature class takes that table and adds settings and file
 * association. Many entries merely pass a request by name to the window.
 */
#include "ui/window/KWMenuFeature.h"

#include <QDesktopServices>
#include <QUrl>

#include "base/IKWConfigManager.h"
#include "base/IKWGlobalManager.h"
#include "base/IKWOESManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/widgets/KWTools.h"

static void openWebSite(IKWMainWindow *window)
{
    const QString address = window->globalManager()->configManager()->value(
        QStringLiteral("Product"), QStringLiteral("WebSite"));
    // Without a configured address the entry does nothing.
    if (!address.isEmpty())
        QDesktopServices::openUrl(QUrl(address));
}

KWControlTable menuControls(IKWChildFrame *frame, IKWMainWindow *window)
{
    // The lambda keeps the bare pointer to the request name, so pass string literals, which live
    // as long as the program. Frame and window are also held as plain pointers and must outlive
    // the table.
    const auto asks = [window](const char *request) {
        return control([window, request] { window->invoke(QLatin1String(request)); });
    };
    // Shared by three entries, which are thus switched by the same setting; only ribb_menu_open
    // gets Ctrl+O on top.
    const KWControl opens = asks("openFile").switchedBy("OpenEnable");
    return {
        { "quick_access_open", opens },
        { "ribb_menu_open", opens.byMenuKeys("Ctrl+O") },
        { "ribb_menu_popup_open_local", opens },
        { "ribb_menu_popup_open_network", asks("openCloud") },
        { "ribb_menu_recentFile", control([window](const QString &path) { window->openFiles({ path }); }) },
        { "ribb_menu_close",
            control([frame] { frame->closeTab(); }).switchedBy("CloseEnable").byMenuKeys("Ctrl+W") },
        { "ribb_menu_exit", control([window] { window->close(); }).switchedBy("ExitEnable") },
        { "next_tab", control([window] { window->nextTab(); }).byMenuKeys("Ctrl+Tab") },
        { "previous_tab", control([window] { window->nextTab(true); }).byMenuKeys("Ctrl+Shift+Tab") },
        { "ribb_menu_help_about", asks("ShowAboutDlg") },
        { "ribb_menu_popup_help_manual", asks("Help") },
        { "ribb_menu_popup_help_thanks", asks("ShowThanksDlg") },
        { "ribb_menu_popup_help_website", control([window] { openWebSite(window); }) },
    };
}

KWControlTable KWMenuFeature::controls()
{
    KWControlTable table = menuControls(frame(), window());
    table.insert("ribb_menu_setting", control(this, &KWMenuFeature::on_appmenu_setting_clicked));
    table.insert(
        "ribb_menu_popup_help_fileAssico", control(this, &KWMenuFeature::on_appmenu_fileAssoc_clicked));
    return table;
}

void KWMenuFeature::on_appmenu_setting_clicked()
{
    IKWOESManager *manager = window()->globalManager()->oesManager();
    // The providers are loaded before their names are collected, so the settings window gets the
    // list as it is now.
    manager->loadProviders();
    QStringList names;
    for (const stOESInfo *provider : manager->providers())
        names.append(provider->name);
    window()->invoke(QStringLiteral("showAppSet"), { names });
}

void KWMenuFeature::on_appmenu_fileAssoc_clicked()
{
    const QString programs = window()->globalManager()->programPath();
    // With no document open the association is made for OFD.
    const KWDocFormat &format = document() ? document()->format() : docFormat(OfdDocument);
    const QString suffix = QLatin1String(format.suffix);
    // For a suffix of ofd this registers .ofd with the icon ofdfile.ico from the program folder.
    const bool done = registerFileAssociation(QLatin1Char('.') + suffix,
        QStringLiteral("QuorelReader.%1Doc").arg(QLatin1String(format.name)),
        QStringLiteral("%1/%2file.ico").arg(programs, suffix), programs + QStringLiteral("/QuorelReader"));
    showStatusTip(done ? QStringLiteral("文件关联成功") : QStringLiteral("文件关联失败"), frame());
}
