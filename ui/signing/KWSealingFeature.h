// Sealing by hand: a seal is chosen, its key unlocked, and a click on the page signs.
#ifndef UI_SIGNING_KWSEALINGFEATURE_H
#define UI_SIGNING_KWSEALINGFEATURE_H

#include <functional>

#include "document/SealRecords.h"
#include "ui/frame/KWFrameFeature.h"

class KWPlatformSignatureDlg;

class KW_EXPORT KWSealingFeature : public KWFrameFeature {
    Q_OBJECT
public:
    using KWFrameFeature::KWFrameFeature;

    KWCommandTable commands() override;
    KWControlTable controls() override;
    void updateControls(int parts) override;
    void partsMade() override;
    void documentEnds() override;

    void triggeredSignStamp() { sealByDialog(false); }
    void triggeredCrossSignStamp() { sealByDialog(true); }
    void triggeredHandWritingSign();
    void triggeredTlKeySign() { sealByPlatform(true); }
    void triggeredTlScanSign() { sealByPlatform(false); }
    void triggeredDigitalSign();
    void triggeredSetCfg();

    bool mayBegin(bool byHand = false); // asks what speaks against a seal
    bool maySealAsShown();

    // Does a step of signing for a host, which saves at the end. Signatures that are announced in the middle
    // of it are not saved one by one.
    bool signForHost(const std::function<bool()> &step);

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    bool isSaved(); // or the user has it saved now
    bool mayShowMasked();
    bool mayFollowOthers();
    void sealByDialog(bool crossPage);
    void sealByPlatform(bool byKey);
    void placeByPlatform(KWPlatformSignatureDlg *dialog);
    void place(const stSealData &seal, int mouseMode, int tool);
    void tellNoSeal(const QString &missing = QStringLiteral("印章"));
    void lockKey();

    void onRightAnnotMenu(QPoint global, int type);
    void usePreSeal(int page, QPointF point);
    void onStartUseSign(int page, QPoint place, kwpw_annot *annotation, const stMakeSealData &picture);
    bool signStamp(int page, QPoint place, kwpw_annot *annotation);
    void storeSigned();
    void tellSealed();
    void onAddSignatureSuccess(const QString &sealName);
    void onFailure(const QString &reason);

    KWPlatformSignatureDlg *m_byKey = nullptr, *m_byPerson = nullptr;
    bool m_signsForHost = false;
    bool m_isWriting = false; // on the provider's pad
    int m_stored = 0;         // seals that were saved, or could not be, before their manager told of them
    int m_storing = 0;
    QStringList m_sealed; // with these, which hosts have not heard of
};

// The place of a seal in the current provider's list; -1 when it is not there.
int placeOfSeal(const QString &name);

#endif
