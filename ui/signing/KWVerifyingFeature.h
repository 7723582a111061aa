// Checking the signatures of a document: when it opens, when the user asks, and for hosts.
#ifndef UI_SIGNING_KWVERIFYINGFEATURE_H
#define UI_SIGNING_KWVERIFYINGFEATURE_H

#include "document/SealRecords.h"
#include "ui/frame/KWFrameFeature.h"

class IKWDocSignatureManager;
class VerdictBar;

class KW_EXPORT KWVerifyingFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWCommandTable commands() override;
    KWControlTable controls() override;
    void partsMade() override;
    void documentShown() override;
    void documentEnds() override;

    void triggeredBatchVerify();
    void autoVerifySign() { checkAll(); }

private:
    IKWDocSignatureManager *signatures() const;
    void checkAll();
    void tellNone(); // no signature is left
    QString unlistedText() const;
    QString uncoveredText() const;
    bool isGood(int status) const;
    void documentComplete();
    void onBatchVerifyEnded();
    void onSignatureChecked(int index, const stSignVerifyInfo &report);
    void redrawSeals();
    void tellVerdicts();
    void forgetVerdicts();
    void onRightSignMenu(QPoint global, const QString &provider, bool isLast);
    QString signatureItems(int index);

    VerdictBar *m_bar = nullptr;
    QVector<stSignVerifyInfo> m_reports; // of the last check, or of the one that runs
    bool m_checking = false, m_asked = false, m_again = false;
    bool m_changed = false; // the document, since the check began
};

#endif
