// Asks for the name of a new entry of an outline or of a tree of custom tags.
#ifndef UI_PANEL_KWCUSTOMTAGINPUTDIALOG_H
#define UI_PANEL_KWCUSTOMTAGINPUTDIALOG_H

#include "ui/widgets/KWDialog.h"

class QLineEdit;

class KWCustomTagInputDialog : public KWDialog {
    Q_OBJECT
public:
    KWCustomTagInputDialog(bool validate, QWidget *parent); // validate: the name is to be an element's

    QString name() const;
    void accept() override;

private:
    bool m_validate;
    QLineEdit *m_name;
};

#endif
