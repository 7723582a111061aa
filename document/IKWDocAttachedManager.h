#ifndef DOCUMENT_IKWDOCATTACHEDMANAGER_H
#define DOCUMENT_IKWDOCATTACHEDMANAGER_H

#include "base/KWExport.h"
#include "document/DocumentRecords.h"
#include <QObject>

// The files attached to a document.
class KW_EXPORT IKWDocAttachedManager : public QObject {
    Q_OBJECT
public:
    explicit IKWDocAttachedManager(QObject *parent)
        : QObject(parent)
    {
    }

    virtual int attachedCount() = 0;
    virtual stAttachInfo getAttachInfo(int index) = 0;
    virtual QString openAttached(int index) = 0;       // path of the file written; empty when nothing was
    virtual bool addAttached(const QString &path) = 0; // replaces one of the same name and format
    virtual bool deleteAttached(int index) = 0;
    virtual bool exportAttached(int index, const QString &path) = 0;
    virtual QString lastError() = 0; // of the last add or delete
};

#endif
