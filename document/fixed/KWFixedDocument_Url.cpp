// A document whose bytes come in pieces: from a server, or all at once from a stream.
#include "base/KWLog.h"
#include "document/fixed/KWFixedDocument.h"

QByteArray KWFixedDocument::urlContent()
{
    void *data = nullptr;
    const int length = kwEngine()->document_url_get_content(d->handle(), &data);
    return takeBytes(data, length);
}

bool KWFixedDocument::urlAppendData(const QByteArray &data)
{
    const kwpw_ops *engine = kwEngine();
    if (!d->handle()) {
        if (d->isOpen()) // no longer for this thread: it closes while its rest is on the way
            return false;
        kwpw_document *handle = nullptr;
        if (engine->document_url_new(&handle) != KWPW_OK)
            return false;
        d->setHandle(handle);
        // Opens nothing yet, but tells which document and version of a package the name chooses.
        engine->document_url_open(handle, filePath().toUtf8().constData());
    }
    if (engine->document_url_append(d->handle(), data.constData(), data.size()) != KWPW_OK)
        return false;
    if (m_showsWhileLoading) {
        emit moreArrived();
        return true;
    }
    // Only a package written in reading order shows anything before its end.
    if (engine->document_url_is_linear(d->handle()) != KWPW_OK
        || engine->document_url_open(d->handle(), filePath().toUtf8().constData()) != KWPW_OK
        || engine->document_url_load(d->handle()) != KWPW_OK || d->readPageCount() == 0)
        return true;
    KW_DEBUG(KWLogFileOperator, QStringLiteral("urlOpen() linear file"));
    m_showsWhileLoading = m_downloadFinished = true;
    forget();
    m_openedWithin = validPeriod(); // all else may still come
    emit openCloudFileFinished();
    return true;
}

bool KWFixedDocument::urlDownloadFinished()
{
    emit pagesEnd();
    emit contentEnds();
    bool complete = false;
    {
        KWDocumentUse use(d);
        if (use) {
            d->releasePages();
            complete = kwEngine()->document_url_download_finished(d->handle()) == KWPW_OK;
            d->readPageCount();
        }
    }
    m_downloadFinished = true;
    if (!complete) {
        KW_DEBUG(KWLogFileOperator, QStringLiteral("urlDownloadFinished() fail"));
        emit openURLError();
        return false;
    }
    forget();
    learn();
    KW_DEBUG(KWLogFileOperator, QStringLiteral("urlDownloadFinished() success"));
    if (!m_showsWhileLoading)
        emit openCloudFileFinished();
    m_showsWhileLoading = false;
    emit downloadCloudFileFinished();
    return true;
}
