// Asks for one of the semantic templates that come with the reader.
#ifndef UI_PANEL_KWCUSTOMTAGIMPORTDIALOG_H
#define UI_PANEL_KWCUSTOMTAGIMPORTDIALOG_H

#include "ui/widgets/KWDialog.h"

class QListWidget;

class KWCustomTagImportDialog : public KWDialog {
    Q_OBJECT
public:
    explicit KWCustomTagImportDialog(QWidget *parent);

    QString fileName() const; // in the folder of the templates

private:
    QListWidget *m_list;
};

#endif
