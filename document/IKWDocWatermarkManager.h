/*
 * An abstract interface: one call adds a watermark of whichever kind, clearing goes kind by kind,
 * and those for viewing and print can also be listed.
 */
#ifndef DOCUMENT_IKWDOCWATERMARKMANAGER_H
#define DOCUMENT_IKWDOCWATERMARKMANAGER_H

#include "base/KWExport.h"
#include "document/DocumentRecords.h"
#include <QObject>

// Watermarks: in the document (kind 0), while viewing (1) and in print (2).
class KW_EXPORT IKWDocWatermarkManager : public QObject {
    Q_OBJECT
public:
    explicit IKWDocWatermarkManager(QObject *parent)
        : QObject(parent)
    {
    }

    // kind decides which call removes it again: with 2, for example, clearPrintWatermarks().
    virtual bool addWatermark(const KWWatermarkParam &param, int kind) = 0;
    virtual bool clearWatermark() = 0; // kind 0, on all pages
    virtual bool hasRuntimeWatermarks() = 0;
    virtual bool hasPrintWatermarks() = 0;
    virtual void clearRuntimeWatermarks() = 0;
    virtual void clearPrintWatermarks() = 0;
    // A list by value: adding to it or removing from it leaves the manager's watermarks as they
    // are.
    virtual QList<KWWatermarkParam> runtimeWatermarks() = 0;
    virtual QList<KWWatermarkParam> printWatermarks() = 0;
};

#endif
