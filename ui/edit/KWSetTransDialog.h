// Asks how transparent a picture is to be.
#ifndef UI_EDIT_KWSETTRANSDIALOG_H
#define UI_EDIT_KWSETTRANSDIALOG_H

#include "ui/widgets/KWDialog.h"

class QComboBox;
class QSlider;

class KW_EXPORT KWSetTransDialog : public KWDialog {
    Q_OBJECT
public:
    KWSetTransDialog(QWidget *parent, int transparency); // percent

    float opacity() const { return float(100 - m_transparency) / 100; } // 0 to 1

private slots:
    void setTransIndex(int percent); // the slider was moved
    void setTransValue(int index);   // a value was chosen from the list

private:
    QSlider *m_slider;
    QComboBox *m_choice;
    int m_transparency; // as it was, until the user chooses one of the tens
};

#endif
