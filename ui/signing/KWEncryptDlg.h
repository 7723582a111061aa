#ifndef UI_SIGNING_KWENCRYPTDLG_H
#define UI_SIGNING_KWENCRYPTDLG_H

#include <QPointer>

#include "ui/widgets/KWDialog.h"

class IKWDocument;
class QLabel;
class QLineEdit;
class QRadioButton;

// Asks what of a document is to be protected, and how. It changes nothing itself.
class KW_EXPORT KWEncryptDlg : public KWDialog {
    Q_OBJECT
public:
    enum Mode { Password = 0, ThisMachine = 1, Remove = 3 };

    KWEncryptDlg(QWidget *parent, IKWDocument *document);

    int encryptMode();
    QString pageRange(); // empty: the whole document
    QString passwordOrMachineCode();

    void accept() override;

private:
    void showPresent();
    QString objection();

    QPointer<IKWDocument> m_document; // a host may close it under the dialog
    bool m_removes = false;
    QRadioButton *m_whole, *m_pages, *m_byPassword, *m_byMachine;
    QLineEdit *m_range, *m_password, *m_again;
    QLabel *m_errorTips;
};

#endif
