// Asks where a copy with grey seals goes.
#ifndef UI_WINDOW_KWSAVEASDIALOG_H
#define UI_WINDOW_KWSAVEASDIALOG_H

#include "ui/widgets/KWDialog.h"

class QLineEdit;

class KW_EXPORT KWSaveAsDialog : public KWDialog {
    Q_OBJECT
public:
    explicit KWSaveAsDialog(QWidget *parent);

    QString fileName() const;
    void accept() override;

private slots:
    void on_saveFile_clicked();

private:
    QLineEdit *m_path;
};

#endif
