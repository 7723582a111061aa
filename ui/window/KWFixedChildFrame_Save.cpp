// Saving to files and addresses.
#include "ui/window/KWFixedChildFrame.h"

#include <QFileInfo>
#include <QPointer>
#include <QScopeGuard>
#include <QUrlQuery>

#include "base/IKWGlobalManager.h"
#include "base/IKWRecentFileManager.h"
#include "base/KWLog.h"
#include "base/KWText.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "document/IKWHttpFile.h"
#include "ui/frame/EditGate.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/frame/KWFrameFeature.h"
#include "ui/frame/UnsealedCopy.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/KWLongWork.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/TypedAhead.h"
#include "ui/frame/DocumentAddress.h"
#include "ui/window/KWSaveAsDialog.h"

static const QString errorTitle = QStringLiteral("错误");

static bool isSameFile(const QString &a, const QString &b)
{
    const QString real = QFileInfo(a).canonicalFilePath(); // empty when there is no such file
    return a == b || (!real.isEmpty() && real == QFileInfo(b).canonicalFilePath());
}

bool KWFixedChildFrame::save()
{
    return m_document && saveTyped([this] {
        return m_document->isModified() && featuresLet(&KWFrameFeature::maySave)
            && saveFile(m_document->filePath(), false);
    });
}

// With what is being typed, which goes on afterwards and can still be taken back.
bool KWFixedChildFrame::saveTyped(const std::function<bool()> &save)
{
    const auto goOnTyping = m_view->finishAnnotDrawing();
    const QPointer<KWFixedChildFrame> alive(this);
    const QPointer<IKWDocument> document(m_document);
    const QPointer<TypedAhead> typed = goOnTyping ? TypedAhead::of(this) : nullptr;
    if (typed)
        typed->reopenBy([=] {
            if (alive && document && m_document == document)
                m_view->goOn(goOnTyping);
        });
    const bool saved = save();
    if (typed) { // else another tab's work held up this one, and he is typing again
        typed->workEnded();
        typed->reopen();
    }
    return saved;
}

// Users are asked here; what hosts save by name goes past it.
bool KWFixedChildFrame::featuresLet(bool (KWFrameFeature::*may)())
{
    const QPointer<KWFixedChildFrame> alive(this);
    const QVector<KWFrameFeature *> features = m_features;
    for (KWFrameFeature *feature : features)
        if (!(feature->*may)() || !alive || !m_document)
            return false;
    return true;
}

// Its own file. What another program has written there meanwhile nobody replaces without a question, be it a
// user, a host or a seal that is to be stored. Nor a damaged file: it shows that it was sealed, and damaged
// on its way.
bool KWFixedChildFrame::saveInPlace()
{
    if (!m_document->isModified())
        return true;
    const QPointer<KWFixedChildFrame> alive(this);
    bool isForeign = false;
    workInTab(QStringLiteral("正在保存，请稍候"),
        [&, document = m_document] { isForeign = !document->foreignFile().isEmpty(); });
    if (!alive || !m_document)
        return false;
    const QString damage = m_mends ? QString() : m_document->damage();
    if (isForeign || !damage.isEmpty()) {
        if (isForeign)
            takeForeignFile(m_document); // one question is enough
        const QString reason = isForeign
            ? QStringLiteral("文件已被其他程序或窗口修改，覆盖后那些修改将丢失。")
            : QStringLiteral("文件已损坏：%1。\n覆盖后，收到的原文件无法恢复。").arg(damage);
        KWMessageBox question(this, QStringLiteral("提示"), reason + QLatin1Char('\n') + GetFilePath(),
            KWMessageBox::Yes | KWMessageBox::No | KWMessageBox::Cancel, KWMessageBox::Warning);
        question.setButtonText(KWMessageBox::Yes, QStringLiteral("另存为"));
        question.setButtonText(KWMessageBox::No, QStringLiteral("覆盖"));
        const int answer = question.exec();
        if (!alive || !m_document || (answer != KWMessageBox::Yes && answer != KWMessageBox::No))
            return false;
        if (answer == KWMessageBox::Yes)
            return saveFileAs(QString());
        m_mends = m_mends || !damage.isEmpty();
    }
    // A host may have taken away the file that it had opened.
    const bool anew = isUnattended(this) || isHostCalling();
    return m_document->save(anew) || (alive && m_document && saveElsewhere(GetFilePath()));
}

// "report.v2" is the name of no document yet. The dialog has asked only about the name that was typed.
static QString withSuffix(const QString &path, const QString &suffix, QWidget *parent)
{
    const int kind = docKindOfName(path);
    if (path.isEmpty() || (kind != UnknownDocument && !isPictureKind(kind)))
        return path;
    const QString whole = path + QLatin1Char('.') + suffix;
    const bool free = !QFileInfo::exists(whole)
        || KWMessageBox::ask(parent, QStringLiteral("文件已存在，是否替换？\n%1").arg(whole));
    return free ? whole : QString();
}

// A document that was never saved may always go to its first file.
bool KWFixedChildFrame::mayCopy()
{
    if (m_document->isTemporary() || m_document->grants(KWRight::Exports))
        return true;
    tell(QStringLiteral("另存为"), QStringLiteral("当前文档不允许导出"));
    return false;
}

// Where saving makes no copy.
bool KWFixedChildFrame::isOwnFile(const QString &path) const
{
    return !path.isEmpty() && !m_document->isTemporary() && !m_document->isCloudFile()
        && isSameFile(path, m_document->localFilePath());
}

bool KWFixedChildFrame::saveFileAs(const QString &fileName)
{
    KW_INFO(KWLogFileOperator, QStringLiteral("saveFileAs: fileName(%1)").arg(fileName));
    if (!m_document || !(isOwnFile(fileName) || mayCopy()))
        return false;
    IKWGlobalManager *global = m_window->globalManager();
    const QString withFonts = QStringLiteral("带嵌入字体文档(*.ofd)");
    QString target = fileName, filter;
    if (target.isEmpty()) {
        if (!featuresLet(&KWFrameFeature::maySave))
            return false;
        QString filters = QString::fromUtf8(m_document->format().files);
        if (m_document->can(KWDocAbility::EmbedFonts))
            filters += QStringLiteral(";;") + withFonts;
        target = getSaveFileNameWithSuffix(this, QStringLiteral("另存为"),
            global->lastSaveFilePath() + QLatin1Char('/')
                + QFileInfo(infoText(BareFileName)).completeBaseName(),
            filters, &filter);
        target = withSuffix(target, suffix(), this);
        if (target.isEmpty() || !acceptsUnsealedCopy(this, m_document, target))
            return false;
    }
    const QPointer<KWFixedChildFrame> alive(this);
    const bool saved = saveTyped([&] { return saveCopy(target, filter == withFonts); });
    if (alive && saved && !isWebUrl(target) && !isUnattended(this)) // the user's dialogs begin where he saved
        global->setLastSaveFilePath(QFileInfo(target).path());
    return saved;
}

QString KWFixedChildFrame::suffix() const
{
    return QLatin1String((m_document ? m_document->format() : docFormat(OfdDocument)).suffix);
}

// The document lives at `fileName` afterwards. What stood there is replaced only when the new file is whole.
// A name with the ending of the other format gets a file of that format, and the document stays where it is.
bool KWFixedChildFrame::saveCopy(const QString &fileName, bool embedFonts)
{
    if (!isWebUrl(fileName) && QFileInfo(fileName).isRelative()) { // hosts have another current folder
        tell(errorTitle, QStringLiteral("保存失败：需要文件的完整路径\n%1").arg(fileName));
        return false;
    }
    const QPointer<KWFixedChildFrame> alive(this);
    const bool converts = changesFormat(m_document, fileName);
    const bool inPlace = !embedFonts && isOwnFile(fileName);
    QString lacking;
    const QString damage = m_document->damage(); // saving mends the file, but brings nothing back
    const bool saved = converts ? m_document->exportToFile(fileName, QStringLiteral("all"), &lacking)
        : inPlace               ? saveInPlace()
                                : m_document->saveAs(fileName, embedFonts, true);
    if (!alive || !m_document)
        return false;
    if (!saved)
        return !inPlace && saveElsewhere(fileName); // else that was offered
    if (converts && !lacking.isEmpty()) {
        tell(QStringLiteral("导出"), QStringLiteral("已导出，但") + lacking);
    } else if (converts) {
        showStatusTip(QStringLiteral("已导出为 %1").arg(QFileInfo(fileName).fileName()), this);
    } else {
        m_mends = true; // the new file is no evidence
        if (!damage.isEmpty()) // users have the bar above the pages
            tellHost(this, QStringLiteral("已保存，但原文件已损坏：") + damage);
        m_creationFlag = false;
        if (!inPlace)
            m_origin.clear();
        if (!isWebUrl(fileName) && !isUnattended(this))
            m_window->globalManager()->recentFileManager()->addRecentFile(
                infoText(BareFileName), GetFilePath(), QFileInfo(infoText(BareFileName)).suffix().toLower());
        emit OnModifyChange(); // the tab takes the new name
        updateRibbons(Controls::All);
    }
    return saved;
}

QString KWFixedChildFrame::saveError(const QString &fileName) const
{
    const QString reason = m_document->lastError();
    return (reason.isEmpty() ? QStringLiteral("保存失败!") : reason) + QLatin1Char('\n')
        + withoutLogin(fileName);
}

// What could not be written there, because it is somebody else's, full or gone, may go to another place.
bool KWFixedChildFrame::saveElsewhere(const QString &fileName)
{
    const QPointer<KWFixedChildFrame> alive(this);
    const bool mayLeave = m_document->isTemporary() || m_document->grants(KWRight::Exports);
    KWMessageBox question(this, errorTitle, saveError(fileName),
        mayLeave ? KWMessageBox::Yes | KWMessageBox::Cancel : KWMessageBox::Ok, KWMessageBox::Error);
    question.setButtonText(KWMessageBox::Yes, QStringLiteral("另存为"));
    return question.exec() == KWMessageBox::Yes && alive && m_document && saveFileAs(QString());
}

bool KWFixedChildFrame::saveFile(const QString &fileName, bool embedFonts)
{
    KW_INFO(KWLogFileOperator, QStringLiteral("saveFile: %1").arg(fileName));
    if (!m_document)
        return false;
    m_view->finishAnnotDrawing();
    const QString path = m_document->filePath();
    const bool own = fileName.isEmpty() || fileName == path || (!embedFonts && isOwnFile(fileName));
    if (isWebUrl(own ? path : fileName))
        return saveToAddress(own ? path : fileName);
    if (!own)
        return mayCopy() && saveCopy(fileName, embedFonts);
    if (m_document->isTemporary() || m_document->isCloudFile()) // it never had a file
        return saveFileAs(QString());
    return saveInPlace();
}

// The document's own address, or another one for a copy.
bool KWFixedChildFrame::saveToAddress(const QString &address)
{
    const QString path = m_document->filePath();
    if (address != path)
        return m_document->uploadFile(address, QString());
    bool saved, changed = false; // while the server was getting it
    const QPointer<KWFixedChildFrame> alive(this);
    const auto watch = connect(
        m_document, &IKWDocument::docModified, this, [&changed](bool on) { changed = changed || on; });
    const auto unwatch = qScopeGuard([&watch] { disconnect(watch); });
    if (!m_saveUrl.isEmpty()) {
        saved = m_document->uploadFile(m_saveUrl, QString());
    } else if (m_creationFlag) {
        const QString id = QUrlQuery(QUrl(path)).queryItemValue(QStringLiteral("fileID"), QUrl::FullyDecoded);
        saved = m_window
                    ->invoke(QStringLiteral("uploadMyCloudFile"),
                        { currentFileName(), id, m_document->urlContent(), !m_closing })
                    .toBool();
    } else {
        if (!saveFileAs(QString()))
            return false;
        offerUpload(withoutDocQuery(path));
        return true;
    }
    if (saved && !changed && alive && m_document)
        m_document->changeDocStatus(false);
    return saved;
}

// Of a document that came from an address and has just got a file, where it stays. Nobody may want it there
// where it came from, so that is asked, once.
void KWFixedChildFrame::offerUpload(const QString &address)
{
    const QPointer<KWFixedChildFrame> alive(this);
    KWMessageBox question(this, QStringLiteral("提示"),
        QStringLiteral("文件已保存。是否同时上传到原来的地址？以后每次保存也将同样处理。\n%1")
            .arg(withoutLogin(address)),
        KWMessageBox::Yes | KWMessageBox::No, KWMessageBox::Question);
    question.setButtonText(KWMessageBox::Yes, QStringLiteral("上传"));
    question.setButtonText(KWMessageBox::No, QStringLiteral("不上传"));
    const bool sends = question.exec() == KWMessageBox::Yes;
    if (!alive || !m_document)
        return;
    m_origin = address;
    m_sendsToOrigin = sends;
    if (sends)
        sendToOrigin();
}

// After each saving, as the user has decided with the first.
void KWFixedChildFrame::sendToOrigin()
{
    if (m_origin.isEmpty() || m_asksToRepeat)
        return;
    if (!m_sendsToOrigin)
        return showStatusTip(QStringLiteral("已保存在本机，服务器上仍是较早的文件"), this);
    const QPointer<KWFixedChildFrame> alive(this);
    for (bool again = true; again;) {
        m_asksToRepeat = true;
        const bool sent = m_document->uploadFile(m_origin, QString());
        if (!alive)
            return;
        m_asksToRepeat = false;
        if (sent || !m_document)
            return;
        KWMessageBox question(this, errorTitle,
            QStringLiteral("%1\n文件已保存在本机，服务器上仍是较早的文件。").arg(m_document->lastError()),
            KWMessageBox::Yes | KWMessageBox::No, KWMessageBox::Error);
        question.setButtonText(KWMessageBox::Yes, QStringLiteral("重试"));
        question.setButtonText(KWMessageBox::No, QStringLiteral("下次保存时再传"));
        again = question.exec() == KWMessageBox::Yes && alive && m_document;
    }
}

bool KWFixedChildFrame::upLoadFile(const QString &address, const QString &fileName)
{
    if (!isWebUrl(address))
        return saveFile(address, false);
    if (m_view)
        m_view->finishAnnotDrawing();
    // A failure is told by the document's signal.
    return m_document && m_document->uploadFile(address, fileName);
}

QString KWFixedChildFrame::saveFileWithResponse(const QString &fileName, const QString &address)
{
    if (!isWebUrl(address))
        return {};
    if (m_view)
        m_view->finishAnnotDrawing();
    const QFileInfo info(fileName);
    if (!info.isFile())
        return m_document ? m_document->uploadFileWithResponse(address) : QString();
    QFile file(fileName);
    IKWDocManager *documents = m_window->globalManager()->docManager();
    if (!documents || !file.open(QIODevice::ReadOnly))
        return {};
    const QPointer<IKWHttpFile> upload(documents->createHttpFile(this));
    upload->setWorkRunner([window = QPointer<QWidget>(m_window)](const auto &text, const auto &work,
                              KWProgress *progress) { doLongWork(window, text, work, progress); });
    connect(upload, &IKWHttpFile::uploadURLError, this, [this, upload] {
        const QString reason = upload->reason();
        tellUploadError(reason.isEmpty() ? QString() : QStringLiteral("文件上传失败：") + reason);
    });
    connect(upload, &IKWHttpFile::uploadURLFinished, this, &KWFixedChildFrame::onUploadURLFinished);
    const QString answer = upload->uploadFileWithReponseByData(file.readAll(), info.fileName(), address);
    if (upload) // the window may have closed
        upload->deleteLater();
    return answer;
}

void KWFixedChildFrame::tellUploadError(const QString &text)
{
    if (!m_asksToRepeat) // then the question says it
        tell(errorTitle, text.isEmpty() ? QStringLiteral("文件上传失败") : text);
    emit OnFileUploadFinished(false, QString());
}

void KWFixedChildFrame::onUploadURLFinished() { emit OnFileUploadFinished(true, QString()); }

bool KWFixedChildFrame::saveAsGraySeal(const QString &fileName)
{
    KW_INFO(KWLogFileOperator, QStringLiteral("saveAsGraySeal: %1").arg(fileName));
    if (!m_document)
        return false;
    if (!mayCopy())
        return false;
    if (changesFormat(m_document, fileName)) { // it is the document itself, but for the colour of its seals
        tell(errorTitle,
            QStringLiteral("这种副本只能保存为 %1 文件")
                .arg(QString::fromLatin1(m_document->format().suffix).toUpper()));
        return false;
    }
    if (!fileName.isEmpty())
        return m_document->saveAsGraySeal(fileName);
    auto *dialog = new KWSaveAsDialog(this);
    dialog->setModal(true);
    connect(dialog, &QDialog::accepted, this, [this, dialog] {
        if (!saveAsGraySeal(dialog->fileName()))
            tell(errorTitle, saveError(dialog->fileName()));
    });
    connect(dialog, &QDialog::finished, dialog, &QObject::deleteLater);
    dialog->show();
    return true;
}
