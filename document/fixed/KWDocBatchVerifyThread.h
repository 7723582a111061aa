#ifndef DOCUMENT_FIXED_KWDOCBATCHVERIFYTHREAD_H
#define DOCUMENT_FIXED_KWDOCBATCHVERIFYTHREAD_H

#include <QThread>

#include "document/SealRecords.h"

class KWDocSignatureManager;

// Checks all signatures of a document beside the user interface. Deleting it breaks it off after the
// signature that it is at.
class KWDocBatchVerifyThread : public QThread {
    Q_OBJECT
public:
    KWDocBatchVerifyThread(
        KWDocSignatureManager *manager, const stOESRefs &providers, const QString &otherwise);
    ~KWDocBatchVerifyThread() override;

    const QVector<stSignVerifyInfo> &reports() const { return m_reports; } // once it has finished

signals:
    void ThreadUpdateProgress(int done, kwpw_sign *signature, int status);

protected:
    void run() override;

private:
    KWDocSignatureManager *m_manager;
    stOESRefs m_providers;
    QString m_otherwise;
    QVector<stSignVerifyInfo> m_reports;
};

#endif
