#ifndef DOCUMENT_IKWDOCBOOKMARK_H
#define DOCUMENT_IKWDOCBOOKMARK_H

#include "base/KWExport.h"
#include <QObject>
#include <QPoint>
#include <QString>

// One bookmark; its manager owns it.
class KW_EXPORT IKWDocBookmark : public QObject {
    Q_OBJECT
public:
    explicit IKWDocBookmark(QObject *parent)
        : QObject(parent)
    {
    }

    virtual bool rename(const QString &name) = 0; // false for an empty name or one in use
    virtual bool relocate(int page, int x, int y) = 0;
    virtual QString name() = 0;
    virtual int page() = 0;
    virtual QPoint position() = 0; // left, top
    virtual QString destType() = 0;
    virtual QPoint destCorner() = 0; // right, bottom
    virtual float zoom() = 0;        // 0 for none
    virtual bool removeFromDocument() = 0;
};

#endif
