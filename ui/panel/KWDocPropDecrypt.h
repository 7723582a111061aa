// Asks for the password that lifts a document's restrictions.
#ifndef UI_PANEL_KWDOCPROPDECRYPT_H
#define UI_PANEL_KWDOCPROPDECRYPT_H

#include <QPointer>

#include "ui/widgets/KWDialog.h"

class IKWDocument;
class QLabel;
class QLineEdit;

class KW_EXPORT KWDocPropDecrypt : public KWDialog {
    Q_OBJECT
public:
    KWDocPropDecrypt(QWidget *parent, IKWDocument *document);

    void accept() override; // once the document has taken the password

private:
    void refuse(const QString &why);

    QPointer<IKWDocument> m_document; // a host may close it under the dialog
    QLineEdit *m_password;
    QLabel *m_error;
};

#endif
