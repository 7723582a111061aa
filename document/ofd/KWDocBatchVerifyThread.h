#ifndef DOCUMENT_OFD_KWDOCBATCHVERIFYTHREAD_H
#define DOCUMENT_OFD_KWDOCBATCHVERIFYTHREAD_H

#include <QThread>

#include "document/SealRecords.h"

class KWDocSignatureManager_Ofd;

// Checks all signatures of a document beside the user interface. Deleting it breaks it off after the
// signature that it is at.
class KWDocBatchVerifyThread : public QThread {
    Q_OBJECT
public:
    KWDocBatchVerifyThread(
        KWDocSignatureManager_Ofd *manager, const stOESRefs &providers, const QString &otherwise);
    ~KWDocBatchVerifyThread() override;

    const QVector<stSignVerifyInfo> &reports() const { return m_reports; } // once it has finished

signals:
    void ThreadUpdateProgress(int done, void *signature, int status);

protected:
    void run() override;

private:
    KWDocSignatureManager_Ofd *m_manager;
    stOESRefs m_providers;
    QString m_otherwise;
    QVector<stSignVerifyInfo> m_reports;
};

#endif
