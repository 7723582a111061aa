// Asks for a key and its PIN, or for an account and its password.
#ifndef PROGRAMS_YUSERLOGIN_LOGINPAGE_H
#define PROGRAMS_YUSERLOGIN_LOGINPAGE_H

#include <QWidget>

#include "programs/yUserLogin/LoginPlatform.h"

class QCheckBox;
class QComboBox;
class QLabel;
class QLineEdit;
class QPushButton;
class QStackedWidget;
class QTabBar;
class QToolButton;

struct Login {
    enum Type { Key, Account }; // as the settings and the remembered PINs count
    int type = Key;
    QString id, name, pin;
};

class LoginPage : public QWidget {
    Q_OBJECT
public:
    explicit LoginPage(const LoginPlatform *platform);

    void start(const Login &wanted); // anew; without an id for anybody, with the kind of the last login
    void showError(const QString &text);
    void setAction(const QString &text); // what follows the login

signals:
    void loggedIn(const Login &login); // the PIN is right

private:
    QWidget *newForm();
    QWidget *newKeyWanted();
    void readKeys();
    void showType();
    void fillPin();
    void checkLogin();
    void keep(const Login &login);

    const LoginPlatform *const m_platform;
    QVector<SubjectEntry> m_keys;
    QString m_wanted; // nobody else can log in
    QTabBar *m_types;
    QStackedWidget *m_pages; // the form, a request to plug in a key
    QComboBox *m_key;
    QToolButton *m_refresh;
    QLineEdit *m_account, *m_pin;
    QCheckBox *m_remember;
    QLabel *m_error, *m_keyError;
    QPushButton *m_ok;
};

#endif
