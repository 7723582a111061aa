#ifndef UI_SIGNING_ORDINARYSIGN_H
#define UI_SIGNING_ORDINARYSIGN_H

#include "ui/signing/SealPanel.h"

class PageRangeEdit;
class QRadioButton;

// An ordinary seal: placed once, again and again, or on several pages at once.
class OrdinarySign : public SealPanel {
    Q_OBJECT
public:
    OrdinarySign(bool chooseProvider, QWidget *parent);

    void setPageCount(int count) override;
    void leaveOutPlaces() override;
    stSealData sealRecord() const override;

protected:
    QString objection() override;
    void keepChoice(QSettings *settings) override;

private:
    QRadioButton *m_once, *m_pages, *m_again;
    PageRangeEdit *m_range;
    bool m_asksForPlaces = true;
};

#endif
