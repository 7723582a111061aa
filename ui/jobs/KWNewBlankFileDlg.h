// Asks for the kind and the page size of a new blank document.
#ifndef UI_JOBS_KWNEWBLANKFILEDLG_H
#define UI_JOBS_KWNEWBLANKFILEDLG_H

#include "ui/widgets/KWDialog.h"

class QComboBox;
class QLineEdit;
class QRadioButton;

class KW_EXPORT KWNewBlankFileDlg : public KWDialog {
    Q_OBJECT
public:
    KWNewBlankFileDlg(QWidget *parent, int documentKind); // of the window that asks: offered first

    QSizeF pageSize() const; // mm
    int docKind() const;     // a KWDocKind
    void accept() override;

private:
    QComboBox *m_size, *m_kind;
    QLineEdit *m_width, *m_height;
    QRadioButton *m_landscape;
};

#endif
