// What hosts ask of the main window.
#include "reader/mainframe/KWMainFrame.h"

#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>
#include <QLibrary>
#include <QPointer>

#include "base/IKWCurlManager.h"
#include "base/IKWOESManager.h"
#include "base/ILog.h"
#include "base/KWLog.h"
#include "base/KWText.h"
#include "base/Version.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "reader/mainframe/KWGlobalManager.h"
#include "reader/mainframe/KWSetting.h"
#include "ui/frame/IKWChildFrame.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/print/KWAbstractPrintDialog.h"
#include "ui/print/KWPrintFeature.h"
#include "ui/print/KWPrintSet.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/KWNavigationBar.h"
#include "ui/widgets/KWTitleBar.h"

// Translates a host's component name into the key under which m_setting keeps its state. An
// unlisted name gives an empty string, which both callers treat as a refusal. Names with the
// prefix "w_" lead to visibility keys, the others to enable keys; "w_menu" and "w_menubar" share
// one key.
static QString compositeSetting(const QString &name)
{
    static const QHash<QString, QString> settings = {
        { "f_open", "OpenEnable" },
        { "f_import", "ImportEnable" },
        { "f_export", "ExportEnable" },
        { "f_save", "SaveEnable" },
        { "f_saveas", "SaveAsEnble" },
        { "f_print", "PrintEnable" },
        { "f_close", "CloseEnable" },
        { "f_exit", "ExitEnable" },
        { "d_sealsign", "SealSignEnable" },
        { "d_crosssign", "CrossSignEnable" },
        { "d_handwritesign", "HandWriteSignEnable" },
        { "d_tlscansign", "TlScanSignEnable" },
        { "d_tlkeysign", "TlKeySignEnable" },
        { "d_verifysign", "VerifySignEnable" },
        { "d_deletesign", "DeleteSignEnable" },
        { "w_menu", "MenuBarVisible" },
        { "w_menubar", "MenuBarVisible" },
        { "w_tool", "ToolbarVisible" },
        { "w_navigator", "NavigatorVisible" },
    };
    return settings.value(name);
}

void KWMainFrame::setCompositeEnable(const QString &name, bool enable)
{
    KW_INFO(KWLogCommand, QStringLiteral("setCompositeEnable: compName %1").arg(name));
    const QString setting = compositeSetting(name);
    // The "w_" names are in the same table but hold visibility. Without this check, disabling
    // "w_tool" would overwrite ToolbarVisible.
    if (setting.isEmpty() || name.startsWith(QLatin1String("w_")))
        return;
    m_setting->setValue(setting, enable);
    // Import and export are also passed straight to the current tab, and only to that one. The
    // stored value is written before, so updateCurrentFrame already works with the new state.
    IKWChildFrame *frame = currentChildFrame();
    if (frame && name == QLatin1String("f_export"))
        frame->invoke(QStringLiteral("setExportEnabled"), { enable });
    if (frame && name == QLatin1String("f_import"))
        frame->invoke(QStringLiteral("setImportEnabled"), { enable });
    updateCurrentFrame();
}

void KWMainFrame::setCompositeVisible(const QString &name, bool visible)
{
    KW_INFO(KWLogCommand, QStringLiteral("setCompositeVisible: compName(%1)").arg(name));
    // "w_title" has no entry in the table: it acts on the title bar here, then the next check
    // returns, so nothing is stored for it.
    if (name == QLatin1String("w_title"))
        m_titleBar->setVisible(visible);
    if (!name.startsWith(QLatin1String("w_")) || compositeSetting(name).isEmpty())
        return;
    m_setting->setValue(compositeSetting(name), visible);
    updateCurrentFrame();
}

void KWMainFrame::showTitle(bool show)
{
    KW_INFO(KWLogCommand, QStringLiteral("showTitle"));
    m_titleBar->setVisible(show);
}

void KWMainFrame::setViewPreference(const QString &key, const QString &value)
{
    KW_INFO(KWLogCommand, QStringLiteral("setViewPreference: key(%1) val(%2)").arg(key, value));
    static const QStringList views = { "none", "outline", "thumbnail", "bookmark", "semanteme" };
    // The stored index is one less than the place in the list: "none" gives -1, "outline" 0 and
    // "semanteme" 3. Other keys and unknown values leave the setting as it was.
    if (key == QLatin1String("navigator") && views.contains(value))
        m_setting->setValue(QStringLiteral("DefaultNaviIndex"), views.indexOf(value) - 1);
}

bool KWMainFrame::setUserName(const QString &name)
{
    KW_INFO(KWLogCommand, QStringLiteral("setUserName: %1").arg(name));
    m_userName = name;
    return true;
}

QString KWMainFrame::getUserName()
{
    // Without a name set by the host, the last part of the home directory stands in: /home/user1
    // gives "user1". It is worked out on each call and not kept in m_userName.
    const QString name = m_userName.isEmpty() ? QDir(QDir::homePath()).dirName() : m_userName;
    KW_INFO(KWLogCommand, QStringLiteral("getUserName: %1").arg(name));
    return name;
}

void KWMainFrame::setLogSrvURL(const QString &url)
{
    KW_INFO(KWLogCommand, QStringLiteral("setLogSrvURL: %1").arg(url));
    m_manager->setUserValue(QStringLiteral("LogSrvURL"), url);
}

QString KWMainFrame::getLogFilePath()
{
    const QString path = m_manager->log()->filePath();
    KW_INFO(KWLogCommand, QStringLiteral("getLogFilePath: m_strLogPath %1").arg(path));
    return path;
}

void KWMainFrame::setRibbonXml(const QString &fileType, const QByteArray &xml)
{
    // The map is read, changed and written back whole, so ribbons of other file types stay. A
    // second call for the same type replaces its XML.
    QVariantMap ribbons = m_setting->value(QStringLiteral("RibbonXml")).toMap();
    ribbons.insert(fileType, xml);
    m_setting->setValue(QStringLiteral("RibbonXml"), ribbons);
}

bool KWMainFrame::isOpen()
{
    KW_INFO(KWLogCommand, QStringLiteral("isOpen"));
    return tabs()->count() > 1; // beside the home page
}

QString KWMainFrame::getVersion()
{
    // The suffix goes to the log only; the host gets the bare version.
    KW_INFO(KWLogCommand, QStringLiteral("Version: %1").arg(productVersion() + QStringLiteral("_20240614")));
    return productVersion();
}

bool KWMainFrame::EnableTools(const QString &toolNames, int enabled)
{
    KW_INFO(
        KWLogCommand, QStringLiteral("EnableTools: toolNames(%1) Enabled(%2)").arg(toolNames).arg(enabled));
    QVariantMap tools = m_setting->value(QStringLiteral("ToolEnabled")).toMap();
    // Empty parts are skipped, so "a;;b;" changes just a and b. Tools named in earlier calls keep
    // their entries, because the stored map is extended rather than replaced. The current tab
    // receives the unsplit string and has to take it apart itself.
    for (const QString &name : toolNames.split(QLatin1Char(';'), Qt::SkipEmptyParts))
        tools.insert(name, enabled);
    m_setting->setValue(QStringLiteral("ToolEnabled"), tools);
    if (IKWChildFrame *frame = currentChildFrame())
        frame->invoke(QStringLiteral("EnableTools"), { toolNames, enabled });
    return true;
}

void KWMainFrame::setSettingColor(const QString &colour)
{
    m_setting->setValue(QStringLiteral("PageBG"), colour);
    updateCurrentFrame();
}

// A new tab shows its document by an event of its own. A host asks about it with its next call, so that event
// comes now. False: the document may not be read today.
static bool showsNow(const QPointer<IKWChildFrame> &frame)
{
    // Delivers just the queued calls of this frame, not its other events. Handling them may delete
    // the frame, which is why it is held by a QPointer and tested again in the return.
    QCoreApplication::sendPostedEvents(frame, QEvent::MetaCall);
    auto *pages = qobject_cast<IKWFixedChildFrame *>(frame);
    // A page frame that does not report itself open yet counts as success, since its document may
    // still arrive. Only one that says it is open and yet has no document gives false. Frames of
    // another type pass as soon as they exist.
    const bool isComing = pages && !pages->invoke(QStringLiteral("isOpen"), {}).toBool();
    return frame && (!pages || isComing || pages->getView()->document());
}

bool KWMainFrame::WebOpenUrlFile(const QString &url)
{
    KW_INFO(KWLogFileOperator, QStringLiteral("WebOpenUrlFile: %1").arg(url));
    // An empty address is refused here because WebOpenLocal uses the empty path for its own
    // request. The current frame is looked up after openFile has returned true, so the check
    // concerns the tab which that call brought up.
    return !url.isEmpty() && openFile(url) && showsNow(currentChildFrame());
}

bool KWMainFrame::WebOpenLocal()
{
    KW_INFO(KWLogFileOperator, QStringLiteral("WebOpenLocal"));
    return openFile(QString()) && showsNow(currentChildFrame());
}

QString KWMainFrame::WebOpenLocalDialog()
{
    // An empty answer from the dialog gives an empty string. The path is only returned; no tab is
    // opened for it.
    const QString path = askForFiles(false).value(0);
    KW_INFO(KWLogFileOperator, QStringLiteral("WebOpenLocalDialog: %1").arg(path));
    return path;
}

bool KWMainFrame::WebOpenLocalFile(const QString &path)
{
    KW_INFO(KWLogFileOperator, QStringLiteral("WebOpenLocalFile: %1").arg(path));
    return openFile(path) && showsNow(currentChildFrame());
}

bool KWMainFrame::WebDownLoadFile(const QString &url, const QString &fileName)
{
    KW_INFO(KWLogFileOperator, QStringLiteral("WebDownLoadFile: url(%1) fileName(%2)").arg(url, fileName));
    // The target must be an absolute path, as a relative one would depend on the working directory
    // of the process.
    if (!isWebUrl(url) || QFileInfo(fileName).isRelative())
        return false;
    IKWCurlManager *transfer = m_manager->newCurlManager(this);
    // Runs inside a signal of the transfer itself, so the object is released with deleteLater:
    // deleting it at once would destroy the sender while it is still emitting.
    const auto finish = [this, transfer](bool done) {
        transfer->deleteLater();
        emit OnFileDownloadFinished(done);
    };
    connect(transfer, &IKWCurlManager::RequestSuccess, this, [finish] { finish(true); });
    connect(transfer, &IKWCurlManager::RequestError, this, [finish] { finish(false); });
    // takeHeaders gets a pointer to this copy and may change it, so it has to run before the
    // download starts, and the download takes the copy instead of url.
    QString address = url;
    for (const auto &header : takeHeaders(&address))
        transfer->addHeader(header.first.toStdString(), header.second.toStdString());
    // The return value only tells whether downloadToFile gave 0. The outcome of the transfer
    // reaches the host through OnFileDownloadFinished.
    return transfer->downloadToFile(address.toStdString(), fileName.toStdString(), true) == 0;
}

bool KWMainFrame::opencloudFileBySaveUrl(const QString &openUrl, const QString &saveUrl)
{
    KW_INFO(KWLogFileOperator,
        QStringLiteral("opencloudFileBySaveUrl: strOpenURL(%1) strSaveURL(%2)").arg(openUrl, saveUrl));
    // The tab is found by the address it was opened with, not by being current. If opening fails
    // or no tab has that name, frame stays null, and the return turns this into false.
    IKWChildFrame *frame = !openUrl.isEmpty() && openFile(openUrl) ? findChildFrame(openUrl) : nullptr;
    if (frame)
        frame->invoke(QStringLiteral("setSaveUrl"), { saveUrl });
    return frame;
}

QString KWMainFrame::getPrinterNames() { return printerNames().join(QLatin1Char(';')); }

bool KWMainFrame::printFile(const QString &docName, bool gray)
{
    KW_INFO(KWLogPrint, QStringLiteral("printFile: docName(%1)").arg(docName));
    const QString printer = systemPrinter();
    IKWDocManager *documents = m_manager->docManager();
    if (printer.isEmpty()) {
        KW_INFO(KWLogPrint, QStringLiteral("printFile: there is no printer"));
        tellHost(this, QStringLiteral("没有可用的打印机"));
    }
    if (!documents || printer.isEmpty())
        return false;
    IKWChildFrame *frame = findChildFrame(docName);
    // An open tab prints through its own window printer, but only while it still shows the file as
    // it is now. Otherwise the document is opened separately below, without a tab, and closed
    // again after printing.
    if (frame && showsItsFile(frame)) {
        auto *window = frame->findChild<KWWindowPrinter *>();
        return window && window->printAll(printer, gray);
    }
    int status = IKWDocManager::Opened;
    IKWDocument *document = documents->open(docName, &status);
    bool printed = false;
    // A document can come back with a status other than Opened. It is then not printed, but still
    // handed to close.
    if (document && status == IKWDocManager::Opened) {
        // The print set works on the document and lives only in this block, so it is gone before
        // the document is closed. Its start and end signals are passed on as the window's own.
        KWPrintSet print(newPrintDialog(document, this), document, this, nullptr);
        connect(&print, &KWPrintSet::startPrint, this, &KWMainFrame::OnPrintStart);
        connect(&print, &KWPrintSet::endPrint, this, &KWMainFrame::OnPrintEnd);
        print.setPrinterName(printer);
        print.setGrayPrint(gray);
        printed = print.printDocument();
    }
    documents->close(document);
    return printed;
}

QStringList KWMainFrame::keys()
{
    // Without this provider the list is empty, so GetUKeyCount gives 0 and GetUKeySN an empty
    // string.
    stOESInfo *provider = m_manager->oesManager()->providerByName(QStringLiteral("ymarkcloud"));
    return provider ? m_manager->oesManager()->accountList(1, provider) : QStringList();
}

int KWMainFrame::GetUKeyCount()
{
    const int count = keys().size();
    KW_INFO(KWLogCommand, QStringLiteral("GetUKeyCount: %1").arg(count));
    return count;
}

QString KWMainFrame::GetUKeySN(const QString &index)
{
    const QStringList all = keys();
    // An index that is out of range or not a number falls back to the first key. With keys A and
    // B, "1" gives B, while "5", "-1" and "x" give A.
    return all.value(index.toInt(), all.value(0));
}

QString KWMainFrame::GetSealNames(const QString &keySerial)
{
    IKWOESManager *manager = m_manager->oesManager();
    stOESInfo *provider = manager->providerByName(QStringLiteral("ymarkcloud"));
    if (!provider)
        return {};
    // The seal list is loaded for the selected key, so the selection must come first. It is reset
    // to an empty serial afterwards even when loading fails, so that this query leaves no key
    // selected.
    manager->setCurrentUKey(keySerial, provider);
    QStringList names;
    if (manager->loadSealList(provider)) {
        for (const KWOESItem &seal : provider->seals)
            names.append(QString::fromUtf8(seal.second));
    }
    manager->setCurrentUKey(QString(), provider);
    return names.join(QLatin1Char(';'));
}

bool KWMainFrame::SetSignCompany(const QString &text)
{
    KW_INFO(KWLogSign, QStringLiteral("SetSignCompany: %1").arg(text));
    m_manager->oesManager()->setSignCompany(text);
    return true;
}

// A file that a damaged one gave stays, but its host has to know.
bool KWMainFrame::isPlainSuccess(bool done)
{
    // Must directly follow the file operation, because it asks for the last recorded reason.
    // Success with a damage text tells the host and returns false although the output exists;
    // failure without a text returns false silently.
    const QString reason = done ? lastFileDamage() : lastFileFailure();
    if (!reason.isEmpty())
        tellHost(this, reason);
    return done && reason.isEmpty();
}

bool KWMainFrame::OFD2PDF(
    const QString &src, const QString &dst, int embedFonts, const QString &pages, double dpi)
{
    KW_INFO(KWLogFileOperator,
        QStringLiteral("OFD2PDF: srcFile(%1) dstFile(%2) pageInfo(%3)").arg(src, dst, pages));
    IKWDocManager *documents = m_manager->docManager();
    return documents && isPlainSuccess(documents->OFD2PDF(src, dst, embedFonts, pages, float(dpi)));
}

bool KWMainFrame::documentConvert(const QString &src, const QString &dst, const QString &sourceSuffix,
    const QString &targetSuffix, int embedFonts, const QString &pages, double dpi)
{
    KW_INFO(KWLogFileOperator,
        QStringLiteral("documentConvert: srcFile(%1) dstFile(%2) pageInfo(%3)").arg(src, dst, pages));
    IKWDocManager *documents = m_manager->docManager();
    // documentConvert reports success as 0, unlike the neighbouring calls that return a truth
    // value, hence the comparison before isPlainSuccess.
    return documents
        && isPlainSuccess(
            documents->documentConvert(src, dst, sourceSuffix, targetSuffix, embedFonts, pages, float(dpi))
            == 0);
}

bool KWMainFrame::combineOfd(const QString &src, const QString &dst, const QString &pages, int position)
{
    IKWDocManager *documents = m_manager->docManager();
    return documents && isPlainSuccess(documents->combineOfd(src, dst, pages, position));
}

bool KWMainFrame::converToGraySeal(const QString &src, const QString &dst)
{
    IKWDocManager *documents = m_manager->docManager();
    return documents && isPlainSuccess(documents->converToGraySeal(src, dst));
}

bool KWMainFrame::generateOfd(const QString &data, const QString &templ, const QString &dst)
{
    // The library is looked up at the moment of the call. If it or the function cannot be found,
    // resolve gives null and the result is false. QLibrary does not unload on destruction, so
    // repeated calls are fine.
    QLibrary library(m_manager->programPath() + QStringLiteral("/libkgl.so"));
    const auto generate = reinterpret_cast<int (*)(const char *, const char *, const char *)>(
        library.resolve("kgl_generate_ofd"));
    // The temporary byte arrays live until the whole expression ends, so the three pointers stay
    // valid during the call.
    return generate
        && generate(data.toUtf8().constData(), templ.toUtf8().constData(), dst.toUtf8().constData()) == 0;
}

bool KWMainFrame::removeFile(const QString &path)
{
    const QFileInfo file(path);
    // isFile follows symbolic links, so a link to a file needs its own test to be refused.
    // Directories and missing paths fail at the first condition.
    return file.isFile() && !file.isSymLink() && QFile::remove(path);
}
