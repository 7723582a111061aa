#ifndef UI_SIGNING_KWPLATFORMSIGNATUREDLG_H
#define UI_SIGNING_KWPLATFORMSIGNATUREDLG_H

#include "document/SealRecords.h"
#include "ui/widgets/KWDialog.h"

class KWPictureStrip;
class PageRangeEdit;
class QCheckBox;
class QLabel;
class QRadioButton;
struct stOESInfo;

// The seals of the user who signs in to the seal platform: by a key, or as a person.
class KW_EXPORT KWPlatformSignatureDlg : public KWDialog {
    Q_OBJECT
public:
    KWPlatformSignatureDlg(QWidget *parent, bool closedSealOption, int byKey);

    void setPageCount(int count);
    void prepare();  // asks the platform; InitDataFinish follows
    int sealCount(); // 0: do not show the dialog
    bool isCrossPage();
    bool crossSignParams(QWidget *parent); // the settings fit the document
    stSealData selectedSeal();

    void accept() override;

signals:
    void InitDataFinish();

private:
    void loadSeals();
    void showSeals();
    void switchUser();
    void restoreChoice();

    const bool m_byKey;
    int m_pageCount = 0;
    stOESInfo *m_provider = nullptr;
    QLabel *m_user, *m_identifier, *m_error;
    KWPictureStrip *m_seals;
    QRadioButton *m_modes[4]; // once, again and again, on pages, across pages
    PageRangeEdit *m_range;
    QCheckBox *m_closedSeal;
};

#endif
