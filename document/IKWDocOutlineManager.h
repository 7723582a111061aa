#ifndef DOCUMENT_IKWDOCOUTLINEMANAGER_H
#define DOCUMENT_IKWDOCOUTLINEMANAGER_H

#include "base/KWExport.h"
#include <QObject>

class IKWDocOutline;

// The outline of a document.
class KW_EXPORT IKWDocOutlineManager : public QObject {
    Q_OBJECT
public:
    explicit IKWDocOutlineManager(QObject *parent)
        : QObject(parent)
    {
    }

    virtual IKWDocOutline *root() = 0; // null without a document

signals:
    void entriesChanged(); // some came or went with their pages; those that went end soon after
};

#endif
