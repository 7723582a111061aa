#ifndef UI_SIGNING_KWDECRYPTDLG_H
#define UI_SIGNING_KWDECRYPTDLG_H

#include "ui/widgets/KWDialog.h"

class IKWDocument;
class QLabel;
class QLineEdit;

// Asks for the password of a protected document. Accepted only when the password opened it.
class KW_EXPORT KWDecryptDlg : public KWDialog {
    Q_OBJECT
public:
    KWDecryptDlg(QWidget *parent, IKWDocument *document);

    void accept() override;

private:
    IKWDocument *m_document;
    QLineEdit *m_password;
    QLabel *m_errorTips;
};

#endif
