#ifndef DOCUMENT_IKWDOCSIGNATUREMANAGER_H
#define DOCUMENT_IKWDOCSIGNATUREMANAGER_H

#include "base/KWExport.h"
#include "document/SealRecords.h"
#include <QObject>

// The signatures of a document. A record that only names a provider needs oesEntries and providerName.
class KW_EXPORT IKWDocSignatureManager : public QObject {
    Q_OBJECT
public:
    explicit IKWDocSignatureManager(QObject *parent)
        : QObject(parent)
    {
    }

    virtual kwpw_sign *signatureAt(int page, int x, int y, bool *isLast) = 0; // isLast null allowed
    virtual bool isLastSignature(kwpw_sign *signature) = 0;
    // false: no report
    virtual bool verifySignatureEx(
        kwpw_sign *signature, const stSealData &provider, bool online, stSignVerifyInfo *report)
        = 0;
    virtual bool verifySignature(
        int page, int x, int y, const stSealData &provider, bool online, stSignVerifyInfo *report)
        = 0;
    // the signature stays
    virtual bool cancelSeal(kwpw_sign *signature, const QString &unused, const stSealData &provider) = 0;
    virtual QString signingRefusal() = 0; // why the document takes no further signature; empty: it does
    // What a check would say of a seal at once; empty: nothing, or the user has stopped the search.
    virtual QString sealingDoubt(bool *stopped) = 0;
    // "true", the reason of a refusal, or empty when there was nothing to delete
    virtual QString deleteLastSignature(const stSealData &provider, bool useProvider) = 0;
    virtual QString deleteSignatureEx(kwpw_sign *signature, const stSealData &provider, bool useProvider) = 0;
    virtual QString deleteSignature(int page, int x, int y, const stSealData &provider, bool useProvider) = 0;
    virtual void deleteAllSignature(const stOESRefs &providers) = 0;
    // 0 by placementMode, 1 across pages, 2 keyword
    virtual bool addSignature(int page, double x, double y, const stSealData &record, int mode) = 0;
    virtual QString signatureProviderAt(int page, int x, int y) = 0;
    virtual void autoVerifySign(const stOESRefs &providers) = 0;
    // on a worker; reports is filled right before batchVerifyEnded
    virtual void batchVerifySign(
        const QString &providerName, const stOESRefs &providers, QVector<stSignVerifyInfo> *reports)
        = 0;
    virtual void stopBatchVerify() = 0; // batchVerifyEnded follows, with the reports made so far
    virtual void batchVerifySignNoThread(
        const QString &providerName, const stOESRefs &providers, QVector<stSignVerifyInfo> *reports)
        = 0;
    virtual void loadAllSign(const stOESRefs &providers) = 0; // lists and verifies
    virtual int recordCount() = 0;
    virtual stSignInfo recordAt(int index) = 0;
    virtual void setBoundSealId(const QString &id) = 0; // then only this seal may sign; empty: any
    virtual int getSignCount() = 0;                     // in the document, listed or not
    virtual int unlistedSignCount() = 0;                // whose files lie there without an entry in the list
    // What none of the signatures covers that were checked: pages with such annotations; attachments.
    virtual QVector<int> openAnnotPages() = 0;
    virtual bool hasOpenAttachments() = 0;
    virtual bool wasFilledIn() = 0;                  // the form, after it was signed
    virtual bool setSignPrintStatus(int status) = 0; // 0 not printed, 1 printed, 2 printed grey
    virtual bool addSignatureWithAnnot(
        int page, double x, double y, const stSealData &record, kwpw_annot *annot, int widthMM, int heightMM)
        = 0;
    virtual bool digitalSign(ofd_sign_interface *oesEntries, const QString &certificateId) = 0; // no picture
    virtual void loadAllSignV2(const stOESRefs &providers) = 0; // lists without verifying
    virtual void removeLastRecord() = 0;
    virtual void loadLastSign(const stOESRefs &providers) = 0; // appends the newest

signals:
    void addSignatureSuccess(const QString &sealName);
    void addSignatureFail(const QString &reason); // "使用者主动取消": the user cancelled, show nothing
    void deleteSignatureSuccess(const QString &sealName);
    void signatureVerified(const QString &sealName, bool valid);
    // One for itself; its place among all, as in the reports of a batch.
    void signatureChecked(int index, const stSignVerifyInfo &report);
    void deleteSignatureFail(const QString &reason);
    void recordStatusChanged(int index); // that record has a new status
    void updateProgress(int done);
    void batchVerifyEnded();
};

#endif
