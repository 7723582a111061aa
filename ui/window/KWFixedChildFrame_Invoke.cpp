// The commands by name that every window of a fixed-layout document answers.
#include "ui/window/KWFixedChildFrame.h"

#include <QFileInfo>

#include "base/IKWGlobalManager.h"
#include "document/IKWDocEncryptManager.h"
#include "document/IKWDocument.h"
#include "ui/ribbon/KWRibbonBar.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/KWTools.h"
#include "ui/window/IKWMainWindow.h"
#include "ui/window/KWReadingCommands.h"

using Frame = KWFixedChildFrame;

static QString askForPath(Frame *frame, const QString &name)
{
    IKWGlobalManager *global = frame->mainWindow()->globalManager();
    const QString path = getSaveFileNameWithSuffix(frame, QStringLiteral("保存文件"),
        global->lastSaveFilePath() + QLatin1Char('/') + name,
        QStringLiteral("OFD版式文档(*.ofd);;PDF版式文档(*.pdf)"));
    if (!path.isEmpty())
        global->setLastSaveFilePath(QFileInfo(path).path());
    return path;
}

static QVariant docFlag(Frame *frame, const QString &key)
{
    IKWDocument *document = frame->getDoc();
    if (!document)
        return QVariant();
    if (key != QLatin1String("Encrypt"))
        return document->getDocProperty(key).toBool();
    IKWDocEncryptManager *protection = document->encryptManager();
    return protection && protection->docEncryptArea() != 0;
}

const KWCommandTable &KWFixedChildFrame::commandTable()
{
    static const KWCommandTable table = {
        // The parts, for callers in this process.
        { "getDoc", commandWithAny([](Frame *frame) { return frame->getDoc(); }) },
        { "getView", commandWithAny([](Frame *frame) { return frame->getView(); }) },
        { "ribbonBar", commandWithAny([](Frame *frame) { return frame->ribbonBar(); }) },

        // The file.
        { "isOpen", command([](Frame *frame) { return frame->isComplete(); }) },
        { "close", command([](Frame *frame) {
             const bool closed = frame->close();
             if (closed)
                 frame->m_window->onChildFrameClosed(frame, true); // nobody else would take the tab away
             return closed;
         }) },
        { "save", command(&Frame::save) },
        { "saveAs", command(&Frame::saveFileAs) },
        { "saveFile", command(&Frame::save) },
        { "saveFile",
            command([](Frame *frame, const QString &path) { return frame->saveFile(path, false); }) },
        { "saveFile", command(&Frame::saveFile) },
        { "saveDialog", command([](Frame *frame) { return askForPath(frame, QString()); }) },
        { "saveDialog", command(&askForPath) },
        { "saveAsGraySeal", command(&Frame::saveAsGraySeal) },
        { "setSaveUrl", command(&Frame::setSaveUrl) },
        { "upLoadFile", command(&Frame::upLoadFile) },
        { "saveFileWithResponse", command(&Frame::saveFileWithResponse) },
        { "getFileStream", command(&Frame::getFileStream) },
        { "currentFileName", command(&Frame::currentFileName) },
        { "currentFile", command(&Frame::currentFile) },
        { "GetFilePath", command(&Frame::GetFilePath) },
        { "exportFile", command(&Frame::exportFile) },
        { "exportImgResource", command(&Frame::exportImgResource) },
        { "getExportStatus", command(&Frame::getExportStatus) },

        // Properties, rights.
        { "DocumentModified", command([](Frame *frame) {
             return frame->getDoc() ? QVariant(frame->getDoc()->isModified()) : QVariant();
         }) },
        { "setDocumentReadOnly", command(&Frame::setDocumentReadOnly) },
        { "setDocProperty", command([](Frame *frame, const QString &key, const QVariant &value) {
             if (frame->getDoc())
                 frame->getDoc()->setDocProperty(key, value);
         }) },
        { "getDocProperty", command(&docFlag) },
        { "setMetaData", command(&Frame::setMetaData) },
        { "getMetaData", command(&Frame::getMetaData) },
        { "SaveRight", command(&Frame::SaveRight) },
        { "setSaveRight", command(&Frame::setSaveRight) },
        { "PrintRight", command(&Frame::PrintRight) },
        { "setPrintRight", command([](Frame *frame, int right) { frame->setPrintRight(right); }) },

        // The ribbon and the panel.
        { "loadRibbonBar", command([](Frame *frame) { frame->loadRibbonBar(); }) },
        { "updateRibbons", command([](Frame *frame) { frame->updateRibbons(0xffff); }) },
        { "updateRibbons", command([](Frame *frame, const QVariant &mask) {
             frame->updateRibbons(mask.isValid() ? mask.toInt() : 0xffff);
         }) },
        { "updateControlProp", command(&Frame::updateControlProp) },
        { "updateToolEnabled", command(&Frame::updateToolEnabled) },
        { "EnableTools", command([](Frame *frame, const QString &ids, int state) {
             for (const QString &id : ids.split(QLatin1Char(';'), Qt::SkipEmptyParts))
                 frame->updateControlProp(
                     id, QStringLiteral("enabled_enableTool"), state == 1, QStringLiteral("enabled"));
             return true;
         }) },
        { "ribbonControlAction", command(&Frame::ribbonControlAction) },
        { "selectRibbinPage", command(&Frame::selectRibbinPage) },
        { "setMenuBarVisible", command(&Frame::setMenuBarVisible) },
        { "showNaviPanel", command(&Frame::showNaviPanel) },
        { "setExportEnabled", command(&Frame::setExportEnabled) },
        { "setImportEnabled", command(&Frame::setImportEnabled) },

        // Pages and zoom.
        { "getPageCount", command(&Frame::getPageCount) },
        { "getCurPageNo", command(&Frame::getCurPageNo) },
        { "jumpToPage", command(&Frame::jumpToPage) },
        { "setZoomRadio", command(&Frame::setZoomRadio) },
        { "getZoomRadio", command(&Frame::getZoomRadio) },
        { "switchFullScreenRead", command([](Frame *frame) { frame->switchFullScreenRead(0); }) },
        { "switchFullScreenRead", command(&Frame::switchFullScreenRead) },
        { "LockScreen", command(&Frame::LockScreen) },
        { "UnLockScreen", command(&Frame::UnLockScreen) },
        { "isLockScreen", command(&Frame::isLockScreen) },

        // Text and tags.
        { "search", command(&Frame::search) },
        { "GoToText", command(&Frame::GoToText) },
        { "FindNext", command(&Frame::FindNext) },
        { "getTaggedText", command(&Frame::getTaggedText) },
        { "getTaggedRect", command(&Frame::getTaggedRect) },

        // Marks. Commands for annotations and signatures come with the managers that carry them out.
        { "addBarCode",
            command([](Frame *frame, const QString &text, int page, int x, int y, int unused1, int unused2,
                        int opacity, bool barCode, int rotation) {
                if (barCode) // nothing makes bar codes yet: the host must not take it for done
                    return QVariant(false);
                frame->addBarCode(text, page, x, y, unused1, unused2, opacity, barCode, rotation);
                return QVariant();
            }) },
        { "addTrackInfo", command([](Frame *frame, const QString &xml) { frame->addTrackInfo(xml); }) },
        { "clearTrackInfo", command(&Frame::clearTrackInfo) },
        { "getOpeParam", command(&Frame::getOpeParam) },
        { "setOpeParam", command(&Frame::setOpeParam) },
    };
    return table;
}

QVariant KWFixedChildFrame::invoke(const QString &name, const QVariantList &args)
{
    for (const KWCommandTable *table : { ownCommands(), &commandTable(), &readingCommands() }) {
        if (!table || !table->contains(name))
            continue;
        for (const KWCommand &command : table->values(name)) {
            if (command.count < 0 || command.count == args.size())
                return command.run(this, args);
        }
        return QVariant(); // a window's own command never falls through to the shared one
    }
    return QVariant();
}

bool KWFixedChildFrame::hasCommand(const QString &name)
{
    return (ownCommands() && ownCommands()->contains(name)) || commandTable().contains(name)
        || readingCommands().contains(name);
}
