// What the document permits, and the password that lifts its restrictions.
#ifndef UI_PANEL_DOCSECURITYPAGE_H
#define UI_PANEL_DOCSECURITYPAGE_H

#include "ui/panel/DocPropPage.h"

class KWPushButton;
class QComboBox;
class QLabel;

class DocSecurityPage : public DocPropPage {
    Q_OBJECT
public:
    explicit DocSecurityPage(IKWFixedChildFrame *frame);

protected:
    void load() override;

private slots:
    void slotEncryClicked();
    void slotEncryptTypeChanged(int index);

private:
    bool hasPassword() const;
    bool openRights();      // asks for the password
    bool mayChangeRights(); // the same when it is needed
    void showLock();        // on the window's tab

    QVector<QPair<KWRight, QLabel *>> m_rights;
    KWPushButton *m_change = nullptr; // only where a password opens something
    QComboBox *m_kind = nullptr;      // these only where the document can get one here
    QLabel *m_period = nullptr;
};

#endif
