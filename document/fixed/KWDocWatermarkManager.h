#ifndef DOCUMENT_FIXED_KWDOCWATERMARKMANAGER_H
#define DOCUMENT_FIXED_KWDOCWATERMARKMANAGER_H

#include <mutex>

#include "document/IKWDocWatermarkManager.h"

class KWFixedDocument;

// Writes watermarks into the document, and keeps those that are only shown or printed.
class KWDocWatermarkManager : public IKWDocWatermarkManager {
    Q_OBJECT
public:
    explicit KWDocWatermarkManager(KWFixedDocument *document);

    bool addWatermark(const KWWatermarkParam &param, int kind) override;
    bool clearWatermark() override;
    bool hasRuntimeWatermarks() override { return !runtimeWatermarks().isEmpty(); }
    bool hasPrintWatermarks() override { return !printWatermarks().isEmpty(); }
    void clearRuntimeWatermarks() override;
    void clearPrintWatermarks() override;
    QList<KWWatermarkParam> runtimeWatermarks() override;
    QList<KWWatermarkParam> printWatermarks() override;

    // A file that these pages (from 1) became gets what a host has laid over them on the screen, as `target`:
    // it tells who made the copy. On any thread.
    bool writeTraces(const QString &file, const QVector<int> &pages, const QString &target);

private:
    KWFixedDocument *m_document;
    std::mutex m_lock; // pages are drawn on any thread
    QList<KWWatermarkParam> m_runtime, m_print;
};

#endif
