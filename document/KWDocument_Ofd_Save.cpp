// Saving, exporting and sending a document.
#include <QFileInfo>
#include <QSaveFile>
#include <QTemporaryDir>

#include "base/KWLog.h"
#include "base/KWText.h"
#include "document/IKWDocEncryptManager.h"
#include "document/KWDocName.h"
#include "document/KWDocument_Ofd.h"
#include "document/KWHttpFile.h"

// Keeps the engine's reason, or drops the modified flag.
bool KWDocument_Ofd::finishSave(kwpw_result result)
{
    // Only a success clears the old error and the modified flag; after a failure the document
    // still counts as changed and m_lastError holds the reason.
    if (result == KWPW_OK) {
        m_lastError.clear();
        changeDocStatus(false);
        return true;
    }
    m_lastError = failureText(result);
    return false;
}

// The code's text, and what the engine met beneath it ("no space left on device").
QString KWDocument_Ofd::failureText(kwpw_result result)
{
    // The general text for KWPW_FAILED is asked for second, as the cause. If result is KWPW_FAILED
    // itself, both texts are the same and it is shown once; otherwise the cause follows in
    // brackets. An empty first text gives the fixed message, whatever the cause.
    const QString text = takeText(kwEngine()->error_message(d->handle(), result));
    const QString cause = takeText(kwEngine()->error_message(d->handle(), KWPW_FAILED));
    if (text.isEmpty())
        return QStringLiteral("文档保存失败");
    return cause.isEmpty() || cause == text ? text : QStringLiteral("%1（%2）").arg(text, cause);
}

// documentSaveBefore goes out even if saving then fails; documentSave follows a success only, when
// finishSave() has already dropped the modified flag.
bool KWDocument_Ofd::save()
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("save():%1").arg(loggedDocName(filePath())));
    emit documentSaveBefore();
    if (!finishSave(kwEngine()->save_document(d->handle())))
        return false;
    emit documentSave();
    return true;
}

// Takes one of three ways: a web address gets the bytes as an upload, a path that the document
// moves to is written by the engine, and any other path gets a copy from writeCopy(). A copy does
// not pass through finishSave(), so the modified flag stays as it was.
bool KWDocument_Ofd::saveAs(const QString &path, bool embedFonts, bool switchToPath)
{
    KW_DEBUG(KWLogFileOperator,
        QStringLiteral("saveAs(%1,%2):%3").arg(path).arg(embedFonts).arg(loggedDocName(filePath())));
    emit documentSaveAsBefore();
    // Saving onto the document's own file counts as switching, so that the engine writes it and
    // not writeCopy(), which would replace the file under the engine.
    switchToPath = switchToPath || path == localFilePath();
    bool done;
    if (isWebUrl(path)) {
        // Empty bytes mean that savedState() failed; then no transfer is started.
        const QByteArray data = savedState(embedFonts);
        done = !data.isEmpty() && newUpload()->uploadFileToOfficeServerByData(data, uploadName(), path);
        if (!done)
            m_lastError = QStringLiteral("文件上传失败");
    } else if (switchToPath) {
        const QByteArray name = path.toUtf8();
        done = finishSave(embedFonts
                ? kwEngine()->document_ofd_embedded_font_saveas(d->handle(), name.constData())
                : kwEngine()->save_document_as(d->handle(), name.constData()));
    } else {
        done = writeCopy(path, embedFonts);
    }
    if (!done) {
        KW_INFO(KWLogFileOperator, QStringLiteral("saveAs(%1) fail").arg(path));
        return false;
    }
    KW_DEBUG(KWLogFileOperator, QStringLiteral("saveAs(%1) success").arg(path));
    emit documentSaveAs();
    // The paths change only after a success, so a failed call leaves the document with its old
    // file. They are set before rename() is emitted, so its receivers see the new ones.
    if (switchToPath) {
        m_filePath = m_localFilePath = path;
        m_temporary = false;
        m_cloudFile = isWebUrl(path);
        emit rename();
    }
    return true;
}

// The engine goes on with the file that it saved to, so a copy is written without it.
bool KWDocument_Ofd::writeCopy(const QString &path, bool embedFonts)
{
    // QSaveFile writes beside the target and replaces it in commit(), so a write that fails
    // halfway leaves an older file at this path as it was.
    const QByteArray data = savedState(embedFonts);
    QSaveFile file(path);
    if (!data.isEmpty() && file.open(QIODevice::WriteOnly) && file.write(data) == data.size()
        && file.commit())
        return true;
    m_lastError = data.isEmpty() ? failureText(KWPW_FAILED) : file.errorString();
    return false;
}

// The bytes of the document file as saving would write it now.
QByteArray KWDocument_Ofd::savedState(bool embedFonts)
{
    const QByteArray data = urlContent();
    // Without embedding, or for docType() 4, the plain bytes are the result. An empty array is
    // passed on as the sign of failure.
    if (!embedFonts || docType() == 4 || data.isEmpty())
        return data;
    // Embedding saves to a file and stays with it: a handle of its own does that.
    QTemporaryDir folder;
    const QString plain = folder.filePath(QStringLiteral("plain.ofd"));
    const QString embedded = folder.filePath(QStringLiteral("embedded.ofd"));
    QFile file(plain);
    // The engine opens this file by its name while it is still open here, so the buffered bytes
    // have to be flushed first.
    if (!file.open(QIODevice::WriteOnly) || file.write(data) != data.size() || !file.flush())
        return QByteArray();
    const kwpw_ops *engine = kwEngine();
    kwpw_document *copy = nullptr;
    engine->open_document(plain.toUtf8().constData(), &copy, 0);
    // The copy is a new handle that knows nothing of the password given for the original, so an
    // encrypted one is unlocked with the stored one.
    if (engine->document_encrypt_type(copy) > 0) {
        const QByteArray password = encryptManager()->storedPassword(QStringLiteral("admin")).toUtf8();
        engine->open_encrypt_document(copy, "admin", password.constData());
    }
    const kwpw_result result = engine->document_ofd_embedded_font_saveas(copy, embedded.toUtf8().constData());
    // The handle is closed before the result is read and before the temporary folder removes
    // itself at the end of the method.
    engine->close_document(copy);
    QFile done(embedded);
    return result == KWPW_OK && done.open(QIODevice::ReadOnly) ? done.readAll() : QByteArray();
}

bool KWDocument_Ofd::saveAsGraySeal(const QString &path)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("saveAsGraySeal():%1").arg(path));
    return kwEngine()->save_as_gray_seal(d->handle(), path.toUtf8().constData()) == KWPW_OK;
}

// The suffix of path names the target format for the engine: "out.png" asks for "png". If the
// KWDocumentUse does not hold, nothing is converted and the result is false.
bool KWDocument_Ofd::exportToFile(const QString &path, const QString &pages)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("exportToFile(%1,%2)").arg(path, pages));
    KWDocumentUse use(d);
    return use
        && kwEngine()->document_convert_range(d->handle(), path.toUtf8().constData(),
               QFileInfo(path).suffix().toUtf8().constData(), 1, pages.toUtf8().constData(), 0)
        == KWPW_OK;
}

QString KWDocument_Ofd::uploadName()
{
    return cloudFileName().isEmpty() ? QFileInfo(plainDocName(filePath())).fileName() : cloudFileName();
}

// Reports through the document and goes away by itself.
KWHttpFile *KWDocument_Ofd::newUpload()
{
    // The parent is only a fallback owner: deleteLater() queues the deletion for the event loop,
    // so a caller may use the transfer at once but must not keep the pointer.
    KWHttpFile *transfer = new KWHttpFile(this);
    connect(transfer, &IKWHttpFile::uploadURLError, this, &IKWDocument::uploadURLError);
    connect(transfer, &IKWHttpFile::uploadURLFinished, this, &IKWDocument::uploadURLFinished);
    transfer->deleteLater();
    return transfer;
}

// Sends the document's present content, not the file on disk. An empty fileName falls back to
// uploadName(); empty content returns false without a transfer.
bool KWDocument_Ofd::uploadFile(const QString &url, const QString &fileName)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("uploadFile(%1)").arg(url));
    const QByteArray data = urlContent();
    return !data.isEmpty()
        && newUpload()->uploadFileToOfficeServerByData(
            data, fileName.isEmpty() ? uploadName() : fileName, url);
}

QString KWDocument_Ofd::uploadFileWithResponse(const QString &url)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("uploadFileWithResponse(%1)").arg(url));
    const QByteArray data = urlContent();
    return data.isEmpty() ? QString() : newUpload()->uploadFileWithReponseByData(data, uploadName(), url);
}
