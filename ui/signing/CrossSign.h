#ifndef UI_SIGNING_CROSSSIGN_H
#define UI_SIGNING_CROSSSIGN_H

#include "ui/signing/SealPanel.h"

class QRadioButton;

// A cross-page seal: parts of it stand on the edges of several pages.
class CrossSign : public SealPanel {
    Q_OBJECT
public:
    CrossSign(bool chooseProvider, QWidget *parent);

    void setPageCount(int count) override;
    stSealData sealRecord() const override;

protected:
    QString objection() override;

private:
    void showSettings();

    QRadioButton *m_oneSeal, *m_pairs;
    QLabel *m_settings;
};

#endif
