#ifndef UI_ANNOT_KWLINKANNOTDIALOG_H
#define UI_ANNOT_KWLINKANNOTDIALOG_H

#include <QPointer>

#include "ui/widgets/KWDialog.h"

class IKWDocument;
class IKWMainWindow;
class QComboBox;
class QLabel;
class QLineEdit;

// What a link of the current document does.
class KW_EXPORT KWLinkAnnotDialog : public KWDialog {
    Q_OBJECT
public:
    explicit KWLinkAnnotDialog(IKWMainWindow *window);

    // For IKWDocAnnotManager::addLinkAnnot; false when nothing can be linked to.
    bool linkAction(int *kind, QString *target, QString *resource) const;
    void accept() override;

private slots:
    void slotComboTypeChanged(int kind);

private:
    QList<QPair<QString, QString>> files(int kind) const; // names, and what the link keeps of them

    QPointer<IKWDocument> m_document; // a host may close it under the dialog
    QComboBox *m_kind, *m_file;
    QLineEdit *m_target;
    QLabel *m_hint;
};

#endif
