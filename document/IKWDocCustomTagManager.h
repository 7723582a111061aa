#ifndef DOCUMENT_IKWDOCCUSTOMTAGMANAGER_H
#define DOCUMENT_IKWDOCCUSTOMTAGMANAGER_H

#include "base/KWExport.h"
#include <QObject>
#include <QString>

class IKWDocCustomTag;

// The custom tags of a document.
class KW_EXPORT IKWDocCustomTagManager : public QObject {
    Q_OBJECT
public:
    explicit IKWDocCustomTagManager(QObject *parent)
        : QObject(parent)
    {
    }

    virtual IKWDocCustomTag *root() = 0;
    virtual bool exportCustomTagToXml(const QString &path) = 0; // false, and no file, when there are no tags
    // replaces the tree: every tag pointer held before is dead
    virtual bool importCustomTagFromXml(const QString &path) = 0;
};

#endif
