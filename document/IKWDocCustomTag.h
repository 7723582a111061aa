#ifndef DOCUMENT_IKWDOCCUSTOMTAG_H
#define DOCUMENT_IKWDOCCUSTOMTAG_H

#include "base/KWExport.h"
#include "document/DocumentRecords.h"
#include <QObject>
#include <QPoint>
#include <QRect>

// One tag of the custom-tag tree, or its root, which stands for the tag file.
class KW_EXPORT IKWDocCustomTag : public QObject {
    Q_OBJECT
public:
    explicit IKWDocCustomTag(QObject *parent)
        : QObject(parent)
    {
    }

    virtual void loadTag() = 0; // reads it and its subtree anew
    virtual IKWDocCustomTag *addPrev(const QString &name) = 0;
    virtual IKWDocCustomTag *addNext(const QString &name) = 0;
    virtual IKWDocCustomTag *addDown(const QString &name) = 0;
    virtual IKWDocCustomTag *child(int index) = 0;
    virtual IKWDocCustomTag *parentTag() = 0;
    virtual QPoint position() = 0;
    virtual int page() = 0;
    // append false replaces the objects it was tied to
    virtual bool relocate(int page, int objectId, bool append) = 0;
    virtual bool remove() = 0;
    virtual stTextChars objectReferences() = 0; // page, objectId and rect of each object; index -1
    virtual QString name() = 0;
    virtual QRect objectRect() = 0;
    virtual QString text() = 0;
    virtual int indexInParent() = 0;
    virtual int childCount() = 0;
    virtual void deleteChild(int index) = 0;
};

#endif
