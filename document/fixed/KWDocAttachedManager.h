/*
 * Declares the attachment manager of a fixed document, which holds no list and no cache, so
 * attachments are addressed by index and looked up again for each request.
 */
#ifndef DOCUMENT_FIXED_KWDOCATTACHEDMANAGER_H
#define DOCUMENT_FIXED_KWDOCATTACHEDMANAGER_H

#include "document/IKWDocAttachedManager.h"
#include "engine/table/kwpw_ops.h"

class KWFixedDocument;

// Asks the engine at every call; keeps only the last error.
class KWDocAttachedManager : public IKWDocAttachedManager {
    Q_OBJECT
public:
    explicit KWDocAttachedManager(KWFixedDocument *document);

    int attachedCount() override;
    stAttachInfo getAttachInfo(int index) override;
    QString openAttached(int index) override;
    bool addAttached(const QString &path) override;
    bool deleteAttached(int index) override;
    bool exportAttached(int index, const QString &path) override;
    QString lastError() override { return m_lastError; }

private:
    bool finish(kwpw_result result); // of a change
    // The name may be null if the caller does not need it.
    QByteArray content(int index, QString *name);

    KWFixedDocument *m_document;
    // Written by finish() alone, so a failed read or export leaves it as it was.
    QString m_lastError;
};

#endif
