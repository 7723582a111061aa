/*
 * Lists, reads, exports, adds and deletes the files attached to a document, asking the engine anew
 * at every call. Both ways out, opening and exporting, ask the document's mayLeave() first and
 * then fetch the bytes through content(). Both changes, adding and deleting, hand the engine's
 * result to finish(), which marks the document as changed or keeps the engine's message for
 * lastError(). An attachment taken from the engine is released again before the method returns.
 */
#include "document/fixed/KWDocAttachedManager.h"

#include <QDateTime>
#include <QFileInfo>

#include "base/KWFile.h"
#include "base/KWLog.h"
#include "base/KWText.h"
#include "document/fixed/KWFixedDocument.h"
#include "document/model/KWExtractedFile.h"

KWDocAttachedManager::KWDocAttachedManager(KWFixedDocument *document)
    : IKWDocAttachedManager(document)
    , m_document(document)
{
}

int KWDocAttachedManager::attachedCount()
{
    // A negative count, say -1, becomes 0, so callers can loop up to the result without a check.
    return qMax(0, kwEngine()->document_count_attachments(m_document->d->handle()));
}

stAttachInfo KWDocAttachedManager::getAttachInfo(int index)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("getAttachInfo(%1) start").arg(index));
    const kwpw_ops *engine = kwEngine();
    kwpw_document *document = m_document->d->handle();
    stAttachInfo info;
    kwpw_attachment *attachment = engine->document_get_attachment(document, index);
    // With no attachment at this index the caller gets a default record, and there is nothing to
    // release.
    if (!attachment)
        return info;
    const QString kilobytes = takeText(engine->attachment_get_size(document, attachment));
    // An empty size text is shown as "<1KB", while "12" becomes "12 KB".
    info.sizeText = kilobytes.isEmpty() ? QStringLiteral("<1KB") : kilobytes + QStringLiteral(" KB");
    info.name = attachmentFileName(document, attachment);
    info.creationDate = takeText(engine->attachment_get_creation_date(document, attachment));
    info.modDate = takeText(engine->attachment_get_mod_date(document, attachment));
    info.usage = takeText(engine->attachment_get_usage(document, attachment));
    info.visible = engine->attachment_is_visible(document, attachment) != 0;
    // Release comes after the last getter, since each of them needs the attachment.
    engine->attachment_release(document, attachment);
    return info;
}

// Null when it cannot be read.
QByteArray KWDocAttachedManager::content(int index, QString *name)
{
    const kwpw_ops *engine = kwEngine();
    kwpw_document *document = m_document->d->handle();
    kwpw_attachment *attachment = engine->document_get_attachment(document, index);
    if (!attachment)
        return QByteArray();
    // The name is optional: exportAttached() passes null because its caller has chosen the path
    // already.
    if (name)
        *name = attachmentFileName(document, attachment);
    void *data = nullptr;
    int length = 0;
    const kwpw_result result = engine->attachment_get_data(document, attachment, &data, &length);
    engine->attachment_release(document, attachment);
    const QByteArray bytes = takeBytes(data, length);
    // Null and empty differ here: QByteArray("") is empty but not null, so exportAttached() goes
    // on to write an empty file, while null bytes make it return false.
    return result == KWPW_FAILED ? QByteArray("") : bytes; // the file is empty
}

QString KWDocAttachedManager::openAttached(int index)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("openAttached(%1) start").arg(index));
    QString name;
    // If mayLeave() refuses, nothing is read, and the name and the data stay null.
    const QByteArray data = m_document->mayLeave() ? content(index, &name) : QByteArray();
    return writeExtractedFile(name, data);
}

bool KWDocAttachedManager::exportAttached(int index, const QString &path)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("exportAttached(%1,%2) start").arg(index).arg(path));
    const QByteArray data = m_document->mayLeave() ? content(index, nullptr) : QByteArray();
    return !data.isNull() && replaceFile(path, data);
}

bool KWDocAttachedManager::addAttached(const QString &path)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("addAttached(%1)").arg(path));
    const QFileInfo file(path);
    // Not every file system records a time of birth. An invalid time is replaced by that of the
    // last modification, so both dates are then the same.
    const auto text = [&](const QDateTime &time) {
        return timeToText(time.isValid() ? time : file.lastModified()).toUtf8();
    };
    const int replaceTheOldOne = 1;
    // The temporary byte arrays live until the whole expression ends, so their constData() stays
    // valid during the engine's call. Pointers stored in variables beforehand would dangle.
    return finish(
        kwEngine()->document_add_attachment_dated(m_document->d->handle(), path.toUtf8().constData(),
            replaceTheOldOne, text(file.birthTime()).constData(), text(file.lastModified()).constData()));
}

bool KWDocAttachedManager::deleteAttached(int index)
{
    KW_DEBUG(KWLogFileOperator, QStringLiteral("deleteAttached(%1)").arg(index));
    return finish(kwEngine()->document_delete_attachment(m_document->d->handle(), index));
}

bool KWDocAttachedManager::finish(kwpw_result result)
{
    // Cleared first, so that a success does not leave the message of an earlier failure behind.
    m_lastError.clear();
    if (result == KWPW_OK)
        m_document->changeDocStatus(true);
    else
        m_lastError = takeText(kwEngine()->error_message(m_document->d->handle(), result));
    return result == KWPW_OK;
}
