// Commands by name: those of the window itself, and how all of them are found.
#include "ui/window/KWFixedChildFrame.h"

#include <QFileInfo>

#include "base/IKWGlobalManager.h"
#include "document/IKWDocEncryptManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/EditGate.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/ribbon/KWRibbonBar.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/KWTools.h"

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

static bool closeFrame(Frame *frame)
{
    const bool closed = frame->close();
    if (closed)
        frame->mainWindow()->onChildFrameClosed(frame, true); // nobody else would take the tab away
    return closed;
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

// Hosts say yes or no to printing; the document keeps it together with the number of copies.
static QVariant withCopies(IKWDocument *document, const QString &key, const QVariant &value)
{
    static const QStringList flags = { "0", "1", "true", "false" };
    if (rightNamed(key) != KWRight::Prints || !flags.contains(value.toString()))
        return value;
    return QStringLiteral("%1,%2").arg(int(value.toBool())).arg(document->grantedCopies());
}

KWCommandTable KWFixedChildFrame::ownCommands()
{
    return {
        // The parts, for callers in this process.
        { "getDoc", commandWithAny(KWRight::None, [this] { return getDoc(); }) },
        { "getView", commandWithAny(KWRight::None, [this]() -> IKWDocViewScene * { return getView(); }) },
        { "ribbonBar", commandWithAny(KWRight::None, [this] { return ribbonBar(); }) },

        // The file.
        { "isOpen", command(KWRight::None, [this] { return isComplete(); }) },
        { "close", command(KWRight::None, this, &closeFrame) },
        { "save", command(KWRight::None, this, &Frame::save) },
        { "saveAs", command(KWRight::None, this, &Frame::saveFileAs) },
        { "saveFile", command(KWRight::None, this, &Frame::save) },
        { "saveFile", command(KWRight::None, [this](const QString &path) { return saveFile(path, false); }) },
        { "saveFile", command(KWRight::None, this, &Frame::saveFile) },
        { "saveDialog", command(KWRight::None, [this] { return askForPath(this, QString()); }) },
        { "saveDialog", command(KWRight::None, this, &askForPath) },
        { "saveAsGraySeal", command(KWRight::None, this, &Frame::saveAsGraySeal) },
        { "setSaveUrl", command(KWRight::None, [this](const QString &address) { m_saveUrl = address; }) },
        { "upLoadFile", command(KWRight::None, this, &Frame::upLoadFile) },
        { "saveFileWithResponse", command(KWRight::None, this, &Frame::saveFileWithResponse) },
        { "getFileStream",
            command(KWRight::None,
                [this](bool base64) { // as text, else it would be encoded once more on its way
                    const QByteArray content = getFileStream(base64);
                    return base64 ? QVariant(QString::fromLatin1(content)) : QVariant(content);
                }) },
        { "currentFileName", command(KWRight::None, this, &Frame::currentFileName) },
        { "currentFile", command(KWRight::None, this, &Frame::currentFile) },
        { "GetFilePath", command(KWRight::None, this, &Frame::GetFilePath) },
        { "FileSize", command(KWRight::None, [this] { return uint(QFileInfo(GetFilePath()).size()); }) },

        // Properties, rights.
        { "DocumentModified",
            command(
                KWRight::None, [this] { return getDoc() ? QVariant(getDoc()->isModified()) : QVariant(); }) },
        { "setDocumentReadOnly", command(KWRight::None, this, &Frame::setDocumentReadOnly) },
        { "setDocProperty",
            command(KWRight::None,
                [this](const QString &key, const QVariant &value) {
                    // The document itself knows who may change its rights.
                    const bool isRight = key.startsWith(QLatin1String("Perms"))
                        || key == QLatin1String("PrintScreen");
                    if (getDoc() && (isRight || isPermitted(getDoc(), KWRight::Edits)))
                        getDoc()->setDocProperty(key, withCopies(getDoc(), key, value));
                }) },
        { "getDocProperty", command(KWRight::None, this, &docFlag) },
        { "setMetaData", command(KWRight::Edits, this, &Frame::setMetaData) },
        { "getMetaData", command(KWRight::None, this, &Frame::getMetaData) },
        { "SaveRight", command(KWRight::None, this, &Frame::SaveRight) },
        { "setSaveRight", command(KWRight::None, this, &Frame::setSaveRight) },
        { "PrintRight", command(KWRight::None, this, &Frame::PrintRight) },
        { "setPrintRight", command(KWRight::None, [this](int right) { m_printRight = right != 0; }) },

        // The ribbon and the panel.
        { "loadRibbonBar", command(KWRight::None, [this] { loadRibbonBar(); }) },
        { "updateRibbons", command(KWRight::None, [this] { updateRibbons(Controls::All); }) },
        { "updateRibbons",
            command(KWRight::None,
                [this](const QVariant &mask) {
                    updateRibbons(mask.isValid() ? mask.toInt() : Controls::All);
                }) },
        { "updateControlProp", command(KWRight::None, this, &Frame::updateControlProp) },
        { "updateToolEnabled", command(KWRight::None, this, &Frame::updateToolEnabled) },
        { "EnableTools",
            command(KWRight::None,
                [this](const QString &ids, int state) {
                    for (const QString &id : ids.split(QLatin1Char(';'), Qt::SkipEmptyParts))
                        updateControlProp(
                            id, QStringLiteral("enabled_enableTool"), state == 1, QStringLiteral("enabled"));
                    return true;
                }) },
        { "ribbonControlAction", command(KWRight::None, this, &Frame::ribbonControlAction) },
        { "selectRibbinPage", command(KWRight::None, this, &Frame::selectRibbinPage) },
        { "setMenuBarVisible", command(KWRight::None, this, &Frame::setMenuBarVisible) },
        { "showNaviPanel", command(KWRight::None, this, &Frame::showNaviPanel) },
        { "setExportEnabled", command(KWRight::None, this, &Frame::setExportEnabled) },
        { "setImportEnabled", command(KWRight::None, this, &Frame::setImportEnabled) },

        // Parameters of the view.
        { "getOpeParam",
            command(KWRight::None, [this] { return m_view ? m_view->getOpeParam() : QString(); }) },
        { "setOpeParam",
            command(
                KWRight::None, [this](const QString &json) { return m_view && m_view->setOpeParam(json); }) },
    };
}

// The window first: what a feature brings of the same name takes its place.
void KWFixedChildFrame::collectRows()
{
    if (!m_commands.isEmpty())
        return;
    m_commands = ownCommands();
    m_controls = ownControls();
    for (KWFrameFeature *feature : qAsConst(m_features)) {
        replaceRows(m_commands, feature->commands());
        replaceRows(m_controls, feature->controls());
    }
    for (KWFrameFeature *feature : qAsConst(m_features))
        feature->changeControls(&m_controls);
}

static KWCommand rowFor(const KWCommandTable &commands, const QString &name, int arguments)
{
    for (const KWCommand &command : commands.values(name)) {
        if (command.count < 0 || command.count == arguments)
            return command;
    }
    return {};
}

// A change ends what the user is typing; who only reads must not.
static bool mayRun(const KWCommand &command, IKWDocument *document)
{
    if (command.right == KWRight::None)
        return true;
    if (!document || command.right != KWRight::Exports)
        return document && isPermitted(document, command.right);
    const bool granted = document->grants(command.right);
    if (!granted)
        goesUnheard(windowInFront(), QStringLiteral("当前文档不允许导出"));
    return granted;
}

QVariant KWFixedChildFrame::invoke(const QString &name, const QVariantList &args)
{
    collectRows();
    const KWCommand command = rowFor(m_commands, name, args.size());
    if (!command.run)
        return QVariant();
    return mayRun(command, getDoc()) ? command.run(args) : command.refused;
}

bool KWFixedChildFrame::takesArguments(const QString &command, int count)
{
    collectRows();
    return bool(rowFor(m_commands, command, count).run);
}

QStringList KWFixedChildFrame::commandNames()
{
    collectRows();
    return m_commands.uniqueKeys();
}

bool KWFixedChildFrame::hasCommand(const QString &name)
{
    collectRows();
    return m_commands.contains(name);
}
