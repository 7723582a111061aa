/*
 * Answers questions about a document's signatures through the engine and ties the kept state to
 * the document's life. signatures() walks the engine's list inside a KWDocumentUse, and the checks
 * over all signatures build on it. The unlisted count is kept until docModified; contentEnds drops
 * the records, the count and the caller's report vector, and breaks off a running batch.
 */
#include "document/fixed/KWDocSignatureManager.h"

#include <algorithm>

#include "base/KWLog.h"
#include "document/fixed/KWDocBatchVerifyThread.h"
#include "document/fixed/KWFixedDocument.h"

KWDocSignatureManager::KWDocSignatureManager(KWFixedDocument *document)
    : IKWDocSignatureManager(document)
    , m_document(document)
{
    connect(document, &KWFixedDocument::contentEnds, this, [this] {
        if (m_batch) { // the document ends beside the window, after it
            // Disconnected first, so that no signal of the batch reaches this object any more; the
            // thread object itself lives on in m_brokenOff, as it may still be running.
            m_batch->disconnect(this);
            m_batch->requestInterruption();
            m_brokenOff = std::move(m_batch);
        }
        m_reports = nullptr;
        m_records.clear();
        m_unlisted = -1;
    });
    connect(document, &IKWDocument::docModified, this, [this] { m_unlisted = -1; });
    if (document->d->isOpen())
        KWDocSignatureManager::unlistedSignCount(); // before anything is drawn: the window asks when it
                                                    // shows the document
    for (auto changed : { &IKWDocument::insertPageFinished, &IKWDocument::removePageFinished })
        connect(document, changed, this, &KWDocSignatureManager::follow);
    connect(document, &IKWDocument::movePageFinished, this, &KWDocSignatureManager::follow);
}

KWDocSignatureManager::~KWDocSignatureManager() = default;

kwpw_document *KWDocSignatureManager::handle() const { return m_document->d->handle(); }

QString KWDocSignatureManager::errorText(kwpw_result result) const
{
    if (result == KWPW_NOT_PROVIDED)
        return QStringLiteral("当前文档不支持该操作！");
    const QString text = takeText(kwEngine()->error_message(handle(), result));
    return text.isEmpty() ? QStringLiteral("操作没有完成，请稍后再试。") : text; // another one was under way
}

QVector<kwpw_sign *> KWDocSignatureManager::signatures()
{
    QVector<kwpw_sign *> all;
    KWDocumentUse use(m_document->d);
    // If the use is not granted, the list is empty, which callers cannot tell from a document
    // without signatures.
    kwpw_sign *signature = use ? kwEngine()->get_sign_list(handle()) : nullptr;
    for (; signature; signature = kwEngine()->sign_get_next(handle(), signature))
        all.append(signature);
    return all;
}

int KWDocSignatureManager::getSignCount() { return m_document->signatureCount(); }

int KWDocSignatureManager::unlistedSignCount()
{
    const bool isKnown = m_unlisted >= 0;
    // A negative answer of the engine counts as 0 and is kept like any other. While staysOut()
    // holds, a fresh count is not stored, so the next call asks again.
    const int count = isKnown ? m_unlisted : qMax(0, kwEngine()->count_unlisted_signatures(handle()));
    if (!m_document->d->staysOut())
        m_unlisted = count;
    return count;
}

QVector<int> KWDocSignatureManager::openAnnotPages()
{
    int *pages = nullptr;
    const int count = kwEngine()->list_open_annot_pages(handle(), &pages);
    return takeNumbers(pages, count);
}

bool KWDocSignatureManager::hasOpenAttachments()
{
    const QVector<kwpw_sign *> all = signatures();
    // The empty list is ruled out first, since all_of() would be true for it. A single signature
    // without the flag makes this false, whereas wasFilledIn() needs just one with its flag.
    return !all.isEmpty() && std::all_of(all.begin(), all.end(), [this](kwpw_sign *signature) {
        return kwEngine()->sign_get_open_parts(handle(), signature) & KWPW_OPEN_ATTACHMENTS;
    });
}

bool KWDocSignatureManager::wasFilledIn()
{
    const QVector<kwpw_sign *> all = signatures();
    return std::any_of(all.begin(), all.end(), [this](kwpw_sign *signature) {
        return kwEngine()->sign_get_open_parts(handle(), signature) & KWPW_OPEN_FORM;
    });
}

kwpw_sign *KWDocSignatureManager::signatureAt(int page, int x, int y, bool *isLast)
{
    kwpw_sign *signature = kwEngine()->find_signature_at(handle(), page, x, y);
    if (isLast)
        *isLast = isLastSignature(signature);
    return signature;
}

bool KWDocSignatureManager::isLastSignature(kwpw_sign *signature)
{
    // Null, where signatureAt() found nothing, is not the last signature; nor is one for which the
    // engine answers anything but 1.
    return signature && kwEngine()->is_last_signature(handle(), signature) == 1;
}

QString KWDocSignatureManager::company(kwpw_sign *signature) const
{
    return QString::fromUtf8(kwEngine()->sign_get_company(handle(), signature));
}

QString KWDocSignatureManager::signatureProviderAt(int page, int x, int y)
{
    KWDocumentUse use(m_document->d);
    return use ? company(kwEngine()->find_signature_at(handle(), page, x, y)) : QString();
}

bool KWDocSignatureManager::setSignPrintStatus(int status)
{
    KW_DEBUG(KWLogSign, QStringLiteral("setSignPrintStatus(%1)").arg(status));
    if (!handle())
        return false;
    const QVector<kwpw_sign *> all = signatures();
    // Ends at the first refusal: with three signatures and the second refused, the first has the
    // new status and the third was not tried. Without signatures the result is true.
    return std::all_of(all.begin(), all.end(), [&](kwpw_sign *signature) {
        return kwEngine()->sign_set_print_status(handle(), signature, status) == KWPW_OK;
    });
}
