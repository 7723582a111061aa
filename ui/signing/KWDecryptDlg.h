#ifndef UI_SIGNING_KWDECRYPTDLG_H
#define UI_SIGNING_KWDECRYPTDLG_H

#include <QPointer>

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
    QPointer<IKWDocument> m_document; // a host may close it under the dialog
    QLineEdit *m_password;
    QLabel *m_errorTips;
};

#endif
