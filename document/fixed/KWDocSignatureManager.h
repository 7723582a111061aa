/*
 * Declares one class whose methods are spread over several .cpp files but share their state.
 * Callers name a signature either by the engine's pointer or by a page and a point. Signing with a
 * seal turns a stSealData into a Seal, tests it with mayUse() and goes through signBy(). m_records
 * is read by index, m_unlisted is a cached count, and m_batch with m_reports belongs to a batch
 * check under way; the end of the content resets these four.
 */
#ifndef DOCUMENT_FIXED_KWDOCSIGNATUREMANAGER_H
#define DOCUMENT_FIXED_KWDOCSIGNATUREMANAGER_H

#include <memory>

#include "document/IKWDocSignatureManager.h"
#include "engine/table/kwpw_ops.h"

class KWDocBatchVerifyThread;
class KWFixedDocument;

// The engine signs, checks and describes; this keeps the list that windows show. _Add, _List, _Verify and
// _Delete hold what their names say.
class KWDocSignatureManager : public IKWDocSignatureManager {
    Q_OBJECT
public:
    explicit KWDocSignatureManager(KWFixedDocument *document);
    // Defined in the .cpp, where the thread's type is complete: unique_ptr cannot delete a type
    // that is only declared, as it is here.
    ~KWDocSignatureManager() override;

    kwpw_sign *signatureAt(int page, int x, int y, bool *isLast) override;
    bool isLastSignature(kwpw_sign *signature) override;
    QString signatureProviderAt(int page, int x, int y) override;
    int getSignCount() override;
    int unlistedSignCount() override;
    QVector<int> openAnnotPages() override;
    bool hasOpenAttachments() override;
    bool wasFilledIn() override;
    // An empty id lifts the binding; otherwise mayUse() refuses a seal with another id.
    void setBoundSealId(const QString &id) override { m_boundSealId = id; }
    bool setSignPrintStatus(int status) override;

    // _Add
    QString signingRefusal() override;
    // Read *stopped before the text, as a stopped search also gives an empty one. The pointer must
    // not be null.
    QString sealingDoubt(bool *stopped) override;
    bool addSignature(int page, double x, double y, const stSealData &record, int mode) override;
    bool addSignatureWithAnnot(int page, double x, double y, const stSealData &record, kwpw_annot *annot,
        int widthMM, int heightMM) override;
    bool digitalSign(ofd_sign_interface *oesEntries, const QString &certificateId) override;

    // _List
    int recordCount() override { return m_records.size(); }
    // An index out of range gives a default-constructed record.
    stSignInfo recordAt(int index) override { return m_records.value(index); }
    void loadAllSign(const stOESRefs &providers) override;
    void loadAllSignV2(const stOESRefs &providers) override;
    void loadLastSign(const stOESRefs &providers) override;
    void removeLastRecord() override;

    // _Verify
    bool verifySignatureEx(
        kwpw_sign *signature, const stSealData &provider, bool online, stSignVerifyInfo *report) override;
    bool verifySignature(
        int page, int x, int y, const stSealData &provider, bool online, stSignVerifyInfo *report) override;
    void autoVerifySign(const stOESRefs &providers) override;
    void batchVerifySign(
        const QString &providerName, const stOESRefs &providers, QVector<stSignVerifyInfo> *reports) override;
    void batchVerifySignNoThread(
        const QString &providerName, const stOESRefs &providers, QVector<stSignVerifyInfo> *reports) override;
    void stopBatchVerify() override;

    // _Delete
    bool cancelSeal(kwpw_sign *signature, const QString &unused, const stSealData &provider) override;
    QString deleteLastSignature(const stSealData &provider, bool useProvider) override;
    QString deleteSignatureEx(kwpw_sign *signature, const stSealData &provider, bool useProvider) override;
    QString deleteSignature(int page, int x, int y, const stSealData &provider, bool useProvider) override;
    void deleteAllSignature(const stOESRefs &providers) override;

    // For the batch thread, too.
    QVector<kwpw_sign *> signatures();
    // Before check(), on a thread: while a large file is digested, the document serves others.
    void digestAhead(kwpw_sign *signature);
    stSignVerifyInfo check(kwpw_sign *signature, const stOESRefs &providers, const QString &otherwise);

protected:
    struct Seal { // as it is handed to the engine
        // Byte arrays, so that the seal itself keeps the memory alive whose raw pointers go to the
        // engine while it signs.
        QByteArray data, id;
        float widthMM, heightMM;
    };
    // Called once per signing, before mayUse(), so a subclass that overrides it also decides which
    // id is held against the bound one.
    virtual Seal sealOf(const stSealData &record);

    kwpw_document *handle() const;
    KWFixedDocument *const m_document;

private:
    bool mayUse(const Seal &seal); // tells why not
    // Without mayBeDoubtful, signing starts with soundOnly false; with it, the first pass has
    // soundOnly true.
    bool signBy(const ofd_sign_interface *provider,
        const std::function<kwpw_result(bool soundOnly)> &operation,
        const std::function<bool()> &mayBeDoubtful = {});
    QString errorText(kwpw_result result) const;
    QString sealNameOf(kwpw_sign *signature, const ofd_sign_interface *provider);
    QString company(kwpw_sign *signature) const;
    QStringList deleteEach(const stOESRefs &providers); // their seals' names
    kwpw_annot *stampOf(kwpw_sign *signature);
    QByteArray signedValueOf(kwpw_sign *signature) const;
    stSignInfo describe(kwpw_sign *signature, const stOESRefs &providers);
    void locate(stSignInfo *record);
    void follow();
    stSignVerifyInfo check(kwpw_sign *signature, const stOESRef &provider, bool online);
    stSignVerifyInfo checkNow(kwpw_sign *signature, const stOESRef &provider, bool online);
    QVector<stSignVerifyInfo> checkAll(const stOESRefs &providers, const QString &otherwise);
    void setRecordStatus(kwpw_sign *signature, int status);
    void endBatch();

    QString m_boundSealId;
    QVector<stSignInfo> m_records;
    // -1 stands for not counted; docModified and the end of the content set it back.
    int m_unlisted = -1; // as last counted
    // m_brokenOff keeps a batch whose document ended while m_batch still held it. Moving another
    // one there destroys the former.
    std::unique_ptr<KWDocBatchVerifyThread> m_batch, m_brokenOff;
    // Not owned, and forgotten when the content ends.
    QVector<stSignVerifyInfo> *m_reports = nullptr; // the caller's, filled when the batch ends
};

#endif
