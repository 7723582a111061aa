// Asks for the address of a document.
#ifndef READER_MAINFRAME_KWOPENURLDLG_H
#define READER_MAINFRAME_KWOPENURLDLG_H

#include "ui/widgets/KWDialog.h"

class QLabel;
class QLineEdit;

class KWOpenUrlDlg : public KWDialog {
    Q_OBJECT
public:
    explicit KWOpenUrlDlg(QWidget *parent);

    QString address() const; // http or https

private:
    QLineEdit *m_address;
    QLabel *m_hint; // why the address cannot be opened
};

#endif
