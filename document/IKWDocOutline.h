#ifndef DOCUMENT_IKWDOCOUTLINE_H
#define DOCUMENT_IKWDOCOUTLINE_H

#include "base/KWExport.h"
#include <QObject>
#include <QPointF>
#include <QString>

// One entry of the outline, or its root, which stands for the whole.
class KW_EXPORT IKWDocOutline : public QObject {
    Q_OBJECT
public:
    explicit IKWDocOutline(QObject *parent)
        : QObject(parent)
    {
    }

    virtual IKWDocOutline *addPrev(const QString &title) = 0; // null on the root, as addNext
    virtual IKWDocOutline *addNext(const QString &title) = 0;
    virtual IKWDocOutline *addDown(const QString &title) = 0; // the last child
    virtual bool rename(const QString &title) = 0;
    // With its subtree, to that place among the children of parent as they are without it.
    virtual bool moveTo(IKWDocOutline *parent, int index) = 0;
    virtual bool relocate(int page, QPointF point) = 0;
    virtual bool remove() = 0; // with its subtree; the objects go with deleteLater
    virtual IKWDocOutline *child(int index) = 0;
    virtual IKWDocOutline *parentOutline() = 0;
    virtual QPoint position() = 0;
    virtual int page() = 0;
    virtual QString title() = 0;
    virtual int indexInParent() = 0; // -1 on the root
    virtual int childCount() = 0;
    virtual bool isExpanded() = 0;
};

#endif
