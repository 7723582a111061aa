#ifndef DOCUMENT_IKWDOCACTIONMANAGER_H
#define DOCUMENT_IKWDOCACTIONMANAGER_H

#include "base/KWExport.h"
#include "document/DocumentRecords.h"
#include <QObject>

class IKWDocOutline;

// What happens when the user clicks, or opens the document or a page. Reading actions writes no file.
class KW_EXPORT IKWDocActionManager : public QObject {
    Q_OBJECT
public:
    explicit IKWDocActionManager(QObject *parent)
        : QObject(parent)
    {
    }

    virtual bool hasAction(double x, double y, int page) = 0;
    virtual QList<stActionInfo> getAction(double x, double y, int page) = 0;
    virtual QList<stActionInfo> getDocOpenAction() = 0;
    virtual QList<stActionInfo> getPageOpenAction(int page) = 0; // on any thread
    virtual QVector<stPageLink> pageLinks(int page) = 0;         // on any thread
    virtual QList<stActionInfo> getOulineAction(IKWDocOutline *outline) = 0;
    // Writes the attachment, sound or movie of an action into the user's home folder, once the user agreed to
    // open it. The file's path; empty when nothing was written.
    virtual QString extractFile(const stActionInfo &action) = 0;
};

#endif
