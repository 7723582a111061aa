// Saving, exporting and sending a document.
#include <atomic>
#include <functional>
#include <memory>
#include <utility>

#include <QFileInfo>
#include <QPointer>
#include <QTemporaryDir>
#include <QThread>

#include "base/KWFile.h"
#include "base/KWLog.h"
#include "base/KWProgress.h"
#include "base/KWText.h"
#include "base/KWWaiting.h"
#include "base/ProcessFolder.h"
#include "document/AnnotRecords.h"
#include "document/fixed/KWDocAnnotManager.h"
#include "document/fixed/KWDocWatermarkManager.h"
#include "document/fixed/KWFixedDocument.h"
#include "document/IKWDocEncryptManager.h"
#include "document/IKWDocManager.h"
#include "document/model/KWDocName.h"
#include "document/model/KWHttpFile.h"

static const QString saving = QStringLiteral("正在保存，请稍候");
static const QString hasNoFile = QStringLiteral("文档保存失败：它不是从文件打开的，请另存为");

static QString withReason(const QString &failure, const QString &reason)
{
    return reason.isEmpty() ? failure : failure + QStringLiteral("：") + reason;
}

static QString writeFailure(const KWDocumentHandle &document, const QString &cause)
{
    return withReason(QStringLiteral("文档保存失败"),
        document.asksSomebody() ? QStringLiteral("正在等待签章插件，请稍后再试")
                                : failureReason(KWPW_FAILED, cause));
}

// Whether the work that this thread does may still hold the document for long.
static thread_local std::atomic_bool *s_holds = nullptr;
static void letGo()
{
    if (s_holds)
        *s_holds = false;
}

// Long work for the document's own thread: the window's runner lets it go on painting. Closing waits for it.
void KWFixedDocument::work(const QString &text, const std::function<void()> &operation, KWProgress *progress)
{
    if (!m_runner || QThread::currentThread() != thread())
        return operation();
    if (d->asksSomebody()) { // it would only wait for the person who is being asked
        KW_INFO(KWLogFileOperator, QStringLiteral("refused while a seal provider is asked: ") + text);
        return;
    }
    const KWWorkRunner runner = m_runner; // the window may take it back meanwhile
    const bool asksSomebody = progress && progress->giveUp;
    std::atomic_bool holds{ true };
    const auto steps = [&] {
        KWDocumentHandle::workForWindow(true);
        KWDocumentUse use(d);
        use.unlock();
        s_holds = &holds;
        if (use) {
            watchProgress(progress);
            operation();
            watchProgress(nullptr);
        }
        letGo();
        s_holds = nullptr;
        KWDocumentHandle::workForWindow(false);
    };
    // What still arrives must come in, however long that takes.
    std::function<void()> end = asksSomebody || !isArriving() ? d->stayOut(asksSomebody) : nullptr;
    const auto comeBack = [&end] {
        if (end)
            std::exchange(end, nullptr)();
    };
    const QPointer<QObject> alive(this);
    const int changes = m_changes;
    {
        const KWHolding holding([&] { return holds && !asksSomebody; },
            [&] {
                if (!holds)
                    comeBack();
            });
        runner(text, steps, progress);
    }
    comeBack();
    if (alive && m_changes != changes) // a host's, while this thread stayed out
        learnAnew();
}

// Keeps the engine's reason, or drops the modified flag. False, too, when the document went meanwhile.
bool KWFixedDocument::saveBy(const std::function<kwpw_result()> &operation)
{
    const QPointer<QObject> alive(this);
    const int changes = m_changes;
    kwpw_result result = KWPW_FAILED;
    QString reason;
    bool saysWhy = false;
    m_saving = true;
    work(saving, [&] {
        result = operation();
        if (result == KWPW_OK)
            return;
        // Most codes say no more than that it failed; what the engine met beneath it says why, until pages
        // are drawn again.
        saysWhy = result != KWPW_FAILED && result != KWPW_IN_USE;
        reason = takeText(kwEngine()->error_message(d->handle(), saysWhy ? result : KWPW_FAILED));
    });
    if (!alive)
        return false;
    m_saving = false;
    if (result == KWPW_OK) {
        m_lastError.clear();
        learnDamage(); // the new file has less of it
        m_maskedChanges = -1; // seals are asked what they say of the new file
        if (m_changes == changes)
            changeDocStatus(false);
        return true;
    }
    m_lastError = result == KWPW_NOT_PROVIDED ? hasNoFile // a package that lies unpacked in a folder
        : saysWhy                             ? withReason(QStringLiteral("文档保存失败"), reason)
                                              : writeFailure(*d, reason);
    return false;
}

// What shows in another window is not written over: its next save would bring the old content back.
bool KWFixedDocument::isTaken(const QString &path, IKWDocument *except)
{
    auto *manager = qobject_cast<IKWDocManager *>(parent());
    if (!manager || isWebUrl(path) || !manager->documentIn(path, except))
        return false;
    m_lastError = QStringLiteral("文档保存失败：同名的文件正在另一个窗口中打开");
    return true;
}

bool KWFixedDocument::mayLeave(QString *reason)
{
    if (grants(KWRight::Exports))
        return true;
    const QString why = QStringLiteral("当前文档不允许导出");
    if (reason)
        *reason = why;
    if (QThread::currentThread() == thread())
        m_lastError = why;
    return false;
}

bool KWFixedDocument::save(bool anew)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("save():%1").arg(filePath()));
    if (isCloudFile()) { // its name may be that of a file all the same
        m_lastError = hasNoFile;
        return false;
    }
    emit documentSaveBefore();
    QByteArray written;
    QString refusal;
    const QPointer<QObject> alive(this);
    const bool saved = saveBy([&, name = localFilePath(), hadFile = hadFile()] {
        kwpw_result result = KWPW_FAILED;
        const QString path = plainDocName(name);
        const QByteArray known = fileStamp(path); // to the caller, who knows of no later one
        if (known.isEmpty() && hadFile && !anew) {
            refusal = QStringLiteral("原来的文件已被移动、改名或删除");
            return result;
        }
        refusal = QStringLiteral("文档保存失败：其他程序正在修改文件");
        written = replaceVersion(path, known, [&] {
            refusal.clear();
            result = kwEngine()->save_document(d->handle());
        });
        return result;
    });
    if (!saved) {
        if (alive && !refusal.isEmpty())
            m_lastError = refusal;
        return false;
    }
    const QString name = m_newVersion < 0 ? filePath() : docNameAs(filePath(), filePath(), m_newVersion);
    const bool renamed = name != filePath();
    if (renamed)
        m_filePath = m_localFilePath = name;
    rememberFile(written);
    if (renamed)
        emit rename();
    emit documentSave();
    return true;
}

bool KWFixedDocument::saveAs(const QString &path, bool embedFonts, bool switchToPath)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("saveAs(%1,%2):%3").arg(path).arg(embedFonts).arg(filePath()));
    const bool isCopy = !isTemporary() && (isCloudFile() || realDocName(path) != realFile());
    if (isTaken(path, this) || (isCopy && !mayLeave()))
        return false;
    if (isArriving()) {
        m_lastError = QStringLiteral("文档保存失败：文档尚未下载完，请稍后再试");
        return false;
    }
    embedFonts = embedFonts && can(KWDocAbility::EmbedFonts); // others have theirs anyway
    emit documentSaveAsBefore();
    switchToPath = switchToPath || path == plainDocName(localFilePath());
    const QPointer<QObject> alive(this);
    const int changes = m_changes;
    bool done;
    if (isWebUrl(path)) {
        const QByteArray data = savedState(embedFonts);
        m_lastError = QStringLiteral("文件上传失败");
        done = !data.isEmpty() && newUpload()->uploadFileToOfficeServerByData(data, uploadName(), path);
        if (!alive)
            return false;
        if (done && switchToPath && m_changes == changes)
            changeDocStatus(false);
    } else if (switchToPath) {
        const auto save = embedFonts ? kwEngine()->document_ofd_embedded_font_saveas
                                     : kwEngine()->save_document_as;
        done = saveBy([this, save, name = path.toUtf8()] { return save(d->handle(), name.constData()); });
    } else {
        done = writeCopy(path, embedFonts);
    }
    if (!done) {
        KW_INFO(KWLogFileOperator, QStringLiteral("saveAs(%1) fail").arg(path));
        return false;
    }
    KW_DEBUG(KWLogFileOperator, QStringLiteral("saveAs(%1) success").arg(path));
    emit documentSaveAs();
    if (alive && switchToPath) {
        m_filePath = m_localFilePath = docNameAs(path, filePath(), m_newVersion);
        m_temporary = m_onlyRead = false;
        m_cloudFile = isWebUrl(path);
        rememberFile();
        emit rename();
    }
    return true;
}

// The engine goes on with the file that it saved to, so a copy is written without it.
bool KWFixedDocument::writeCopy(const QString &path, bool embedFonts)
{
    const QPointer<QObject> alive(this);
    QString cause;
    bool written = false;
    work(saving, [&] {
        const QByteArray data = savedState(embedFonts);
        letGo();
        written = !data.isEmpty() && replaceFile(path, data, &cause);
    });
    if (written || !alive)
        return written;
    m_lastError = writeFailure(*d, cause);
    return false;
}

// A handle of its own over the document as it stands now; the caller closes it. Null on failure.
kwpw_document *KWFixedDocument::openCopy()
{
    const kwpw_ops *engine = kwEngine();
    const QByteArray data = urlContent();
    kwpw_document *copy = nullptr;
    engine->document_url_new(&copy);
    engine->document_url_append(copy, data.constData(), data.size());
    bool open = engine->document_url_download_finished(copy) == KWPW_OK;
    if (open && engine->document_encrypt_type(copy) > 0 && m_encryptManager) {
        const bool pdf = docType() == PdfDocument;
        const QByteArray password = (pdf && m_passwordAccepted // its owner's opens more
                ? m_password
                : m_encryptManager->storedPassword(QStringLiteral("admin")))
                                        .toUtf8();
        open = pdf ? engine->authenticate_password(copy, password.constData()) > 0
                   : engine->open_encrypt_document(copy, "admin", password.constData()) == KWPW_OK;
    }
    if (open)
        return copy;
    engine->close_document(copy);
    return nullptr;
}

// The bytes of the document file as saving would write it now.
QByteArray KWFixedDocument::savedState(bool embedFonts)
{
    if (!embedFonts)
        return urlContent();
    // The engine embeds fonts as it saves to a file, and stays with that file.
    QTemporaryDir folder(processPath());
    QFile file(folder.filePath(QStringLiteral("embedded.ofd")));
    kwpw_document *copy = openCopy();
    const kwpw_result result = kwEngine()->document_ofd_embedded_font_saveas(
        copy, file.fileName().toUtf8().constData());
    kwEngine()->close_document(copy);
    return result == KWPW_OK && file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

bool KWFixedDocument::saveAsGraySeal(const QString &path)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("saveAsGraySeal():%1").arg(path));
    return !isTaken(path, nullptr) && mayLeave()
        && kwEngine()->save_as_gray_seal(d->handle(), path.toUtf8().constData()) == KWPW_OK;
}

static QByteArray pageList(const QVector<int> &pages)
{
    QByteArray numbers;
    for (int page : pages)
        numbers += QByteArray::number(page) + ',';
    return numbers;
}

bool KWFixedDocument::exportPictures(const QString &folder, const QString &pages, QString *reason)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("exportPictures(%1,%2)").arg(folder, pages));
    if (!mayLeave(reason))
        return false;
    QVector<int> shown = parsePageDesc(pages);
    for (int page : hiddenPages())
        shown.removeAll(page);
    bool done = false;
    QString why;
    const auto write = [&](kwpw_document *source) {
        return kwEngine()->document_write_images(
            source, folder.toUtf8().constData(), pageList(shown).constData());
    };
    work(saving, [&] { done = !shown.isEmpty() && takeOut(write, &why); });
    *reason = done ? why : withReason(QStringLiteral("文档导出失败"), why);
    return done;
}

bool KWFixedDocument::exportToFile(
    const QString &path, const QString &pages, QString *reason, const QVector<stDispMask> &masks)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("exportToFile(%1,%2)").arg(path, pages));
    if (!mayLeave(reason))
        return false;
    QVector<int> shown = parsePageDesc(pages); // the same pages for every format
    for (int page : hiddenPages())
        shown.removeAll(page);
    const bool ownThread = QThread::currentThread() == thread();
    if (ownThread && isTaken(path, nullptr))
        return false;
    bool done = false;
    const QPointer<QObject> alive(this);
    QString why;
    work(saving, [&] { done = !shown.isEmpty() && exportPages(path, shown, masks, &why); });
    const QString text = done ? why : withReason(QStringLiteral("文档导出失败"), why);
    if (reason)
        *reason = text;
    if (!done && alive && ownThread)
        m_lastError = text;
    return done;
}

// With the traces that a host has laid over them.
bool KWFixedDocument::exportPages(
    const QString &path, const QVector<int> &pages, const QVector<stDispMask> &masks, QString *reason)
{
    const QByteArray numbers = pageList(pages);
    const int kind = docKindOfName(path);
    auto *marks = static_cast<KWDocWatermarkManager *>(m_watermarkManager.load());
    if (!marks || !marks->hasRuntimeWatermarks() || (kind != OfdDocument && kind != PdfDocument))
        return convertPages(path, numbers, masks, reason);
    const QTemporaryDir own(processPath()); // where nobody else finds them without
    const QString bare = own.filePath(QStringLiteral("pages.") + QFileInfo(path).suffix());
    return own.isValid() && convertPages(bare, numbers, masks, reason)
        && marks->writeTraces(bare, pages, path);
}

static bool addMasks(kwpw_document *copy, const QVector<stDispMask> &masks)
{
    return std::all_of(masks.begin(), masks.end(), [copy](const stDispMask &mask) {
        kwpw_page *page = kwEngine()->load_page(copy, mask.page);
        KWNewAnnot annot = kwDrawMask(page, AnnotDisplayMask, mask.rect, mask.color);
        const bool added = annot && kwEngine()->annot_notify(annot.get()) == KWPW_OK;
        if (added)
            annot.release(); // the copy's
        annot.reset();
        kwEngine()->drop_page(page);
        return added;
    });
}

bool KWFixedDocument::convertPages(
    const QString &path, const QByteArray &pages, const QVector<stDispMask> &masks, QString *reason)
{
    const auto convert = [&](kwpw_document *source) {
        if (!addMasks(source, masks))
            return kwpw_result(KWPW_FAILED);
        return kwEngine()->document_convert_range(source, path.toUtf8().constData(),
            QFileInfo(path).suffix().toUtf8().constData(), 1, pages.constData(), 0);
    };
    return takeOut(convert, reason, !masks.isEmpty());
}

// Without the reason when it is none that the user could know. Done, too, when the document is damaged: then
// it says what is missing.
bool KWFixedDocument::takeOut(
    const std::function<kwpw_result(kwpw_document *)> &operation, QString *reason, bool changes)
{
    KWDocumentUse use(d);
    if (!use)
        return false;
    // On a thread of its own it takes a copy, so that the user can read on. The engine converts nothing that
    // is protected: who has opened a document gets a copy without the protection. What changes it gets one,
    // too.
    judgeSeals(); // as the pages are without the masks that the copy may get
    const bool isProtected = kwEngine()->document_encrypt_type(d->handle()) > 0;
    const bool needsCopy = isProtected || changes;
    kwpw_document *copy = QThread::currentThread() == thread() && !needsCopy ? nullptr : openCopy();
    if (!copy && changes)
        return false;
    if (copy && isProtected && m_encryptManager && isOfdKind(docType()))
        kwEngine()->document_pwd_decrypt(
            copy, "admin", m_encryptManager->storedPassword(QStringLiteral("admin")).toUtf8().constData());
    kwpw_document *source = copy ? copy : d->handle();
    kwpw_result result = kwEngine()->document_show_same(d->handle(), source);
    if (copy) {
        use.unlock();
        letGo();
    }
    if (result == KWPW_OK)
        result = operation(source);
    if (result != KWPW_OK) {
        const QString cause = takeText(kwEngine()->error_message(source, KWPW_FAILED));
        *reason = failureReason(result, cause);
    }
    if (copy)
        kwEngine()->close_document(copy);
    return result == KWPW_OK || result == KWPW_INCOMPLETE;
}

QString KWFixedDocument::damageOn(const QVector<int> &pages)
{
    const KWDocumentUse use(d);
    return use
            && kwEngine()->document_check_pages(d->handle(), pageList(pages).constData()) == KWPW_INCOMPLETE
        ? takeText(kwEngine()->error_message(d->handle(), KWPW_INCOMPLETE))
        : QString();
}

QString KWFixedDocument::uploadName()
{
    return cloudFileName().isEmpty() ? QFileInfo(plainDocName(filePath())).fileName() : cloudFileName();
}

// Reports through the document. It belongs to the caller alone: while the user reads what went wrong, the
// document may close.
std::unique_ptr<KWHttpFile> KWFixedDocument::newUpload()
{
    auto transfer = std::make_unique<KWHttpFile>(nullptr);
    if (QThread::currentThread() == thread())
        transfer->setWorkRunner(m_runner);
    connect(transfer.get(), &IKWHttpFile::uploadURLError, this, [this, sender = transfer.get()] {
        m_lastError = withReason(QStringLiteral("文件上传失败"), sender->reason());
        emit uploadURLError();
    });
    connect(transfer.get(), &IKWHttpFile::uploadURLFinished, this, &IKWDocument::uploadURLFinished);
    return transfer;
}

bool KWFixedDocument::uploadFile(const QString &url, const QString &fileName)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("uploadFile(%1)").arg(url));
    const QByteArray data = urlContent();
    return !data.isEmpty()
        && newUpload()->uploadFileToOfficeServerByData(
            data, fileName.isEmpty() ? uploadName() : fileName, url);
}

QString KWFixedDocument::uploadFileWithResponse(const QString &url)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("uploadFileWithResponse(%1)").arg(url));
    const QByteArray data = urlContent();
    return data.isEmpty() ? QString() : newUpload()->uploadFileWithReponseByData(data, uploadName(), url);
}
