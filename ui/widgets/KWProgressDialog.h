// How far the verification of a document's seals has come.
#ifndef UI_WIDGETS_KWPROGRESSDIALOG_H
#define UI_WIDGETS_KWPROGRESSDIALOG_H

#include "ui/widgets/KWDialog.h"

class QLabel;
class QProgressBar;

class KW_EXPORT KWProgressDialog : public KWDialog {
    Q_OBJECT
public:
    explicit KWProgressDialog(QWidget *parent);

    void setTotal(int total);

public slots:
    void setProgress(int done);

private:
    QLabel *m_label;
    QProgressBar *m_bar;
};

#endif
