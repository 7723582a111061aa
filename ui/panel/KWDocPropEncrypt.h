// Sets the password of a document's permissions, and what it protects; without one, takes both away.
#ifndef UI_PANEL_KWDOCPROPENCRYPT_H
#define UI_PANEL_KWDOCPROPENCRYPT_H

#include <QPointer>

#include "ui/widgets/KWDialog.h"

class IKWDocument;
class QCheckBox;
class QDateEdit;
class QLabel;
class QLineEdit;

class KW_EXPORT KWDocPropEncrypt : public KWDialog {
    Q_OBJECT
public:
    KWDocPropEncrypt(QWidget *parent, IKWDocument *document);

    void accept() override; // writes all of it into the document, or says why not

    // Asks first. False: it stays, and the user knows why.
    static bool removeProtection(QWidget *asker, IKWDocument *document);

private:
    void load();
    bool protect();
    QString fault() const; // in what was typed; empty without one
    void write();

    QPointer<IKWDocument> m_document; // a host may close it under the dialog
    QCheckBox *m_protect, *m_all, *m_print, *m_export, *m_period;
    QLineEdit *m_password, *m_again;
    QLabel *m_way; // round a forbidden print
    QDateEdit *m_start, *m_end;
};

#endif
