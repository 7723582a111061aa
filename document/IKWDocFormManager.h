#ifndef DOCUMENT_IKWDOCFORMMANAGER_H
#define DOCUMENT_IKWDOCFORMMANAGER_H

#include "base/KWExport.h"
#include <QObject>
#include <QString>

// The form fields of a document, each as its XML.
class KW_EXPORT IKWDocFormManager : public QObject {
    Q_OBJECT
public:
    explicit IKWDocFormManager(QObject *parent)
        : QObject(parent)
    {
    }

    virtual bool create(int kind) = 0;       // kind is not used
    virtual bool loadTemplate(int page) = 0; // closes the one before
    virtual int fieldCount() = 0;
    virtual QString fieldContent(int index) = 0;
    virtual bool changeField(int index, const QString &content) = 0;
    virtual bool addField(const QString &content) = 0;
    virtual bool deleteField(int index) = 0;
    virtual void close() = 0;
};

#endif
