// Asks for the name of a new template.
#ifndef PROGRAMS_YHANDWRITING_MYINPUTDIALOG_H
#define PROGRAMS_YHANDWRITING_MYINPUTDIALOG_H

#include "ui/widgets/KWDialog.h"

class QLabel;
class QLineEdit;

class MyInputDialog : public KWDialog {
    Q_OBJECT
public:
    MyInputDialog(const QStringList &taken, QWidget *parent);

    QString getText() const;

public slots:
    void accept() override; // says what speaks against a name

private:
    const QStringList m_taken;
    QLineEdit *m_name;
    QLabel *m_error;
};

#endif
