// Changes the PIN of a key or the password of an account.
#ifndef PROGRAMS_YPLATFORMTOOLS_YMARKUPDATEPINCHILDFRAME_H
#define PROGRAMS_YPLATFORMTOOLS_YMARKUPDATEPINCHILDFRAME_H

#include "programs/yPlatformTools/ChildFrame.h"

class QButtonGroup;
class QLabel;
class QLineEdit;
class QToolButton;

class yMarkUpdatePINChildFrame : public ChildFrame {
    Q_OBJECT
public:
    yMarkUpdatePINChildFrame(const QString &label, const QString &name, QWidget *parent);

    bool Active(bool on) override;

private:
    enum Model { Key = 1, Account = 2 }; // as the platform counts

    QWidget *newModels();
    QWidget *newForm();
    bool isFor(Model model) const;
    void showModel();
    void readKey(); // into the account's field
    void refresh();
    bool check(); // else the user sees what is wrong
    void change();

    QButtonGroup *m_models;
    QLabel *m_accountLabel, *m_tips;
    QLineEdit *m_account, *m_current, *m_new, *m_confirmation;
    QToolButton *m_refresh;
};

#endif
