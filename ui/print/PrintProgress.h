#ifndef UI_PRINT_PRINTPROGRESS_H
#define UI_PRINT_PRINTPROGRESS_H

#include "ui/widgets/KWDialog.h"

class QLabel;
class QProgressBar;

// How many sheets are done, over the window that prints. Closing it stops the run, as its button does.
class PrintProgress : public KWDialog {
    Q_OBJECT
public:
    PrintProgress(int sheets, QWidget *parent);

    void setProgress(int sheets);

private:
    QLabel *m_label;
    QProgressBar *m_bar;
};

#endif
