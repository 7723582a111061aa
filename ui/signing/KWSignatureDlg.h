#ifndef UI_SIGNING_KWSIGNATUREDLG_H
#define UI_SIGNING_KWSIGNATUREDLG_H

#include "document/SealRecords.h"
#include "ui/widgets/KWDialog.h"

class SealPanel;

// Asks for a seal of the installed providers and unlocks its key.
class KW_EXPORT KWSignatureDlg : public KWDialog {
    Q_OBJECT
public:
    // chooseProvider: else the user's name stands there. The PIN is asked for where the chosen provider does
    // not know it, whatever needKeyPassword says.
    KWSignatureDlg(bool crossPage, bool needKeyPassword, bool chooseProvider, QWidget *parent);

    int isReady(); // number of seals; 0: there is nothing to choose
    void setSignDocument(int pageCount);
    void leaveOutPlaces();                 // where the seal goes is known
    void leaveOutSigning();                // only the seal is wanted
    bool crossSignParams(QWidget *parent); // the settings fit the document; true for an ordinary seal
    stSealData selectedSeal();

    void accept() override;

private:
    const OutlivesParent m_outlives{ this }; // it asks providers, and its owner tells of them, before exec()
    const bool m_crossPage;
    int m_pageCount = 0;
    SealPanel *m_panel;
};

#endif
