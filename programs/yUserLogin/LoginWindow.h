// Lets the user log in and, when the caller wants one, choose a seal.
#ifndef PROGRAMS_YUSERLOGIN_LOGINWINDOW_H
#define PROGRAMS_YUSERLOGIN_LOGINWINDOW_H

#include "programs/yUserLogin/LoginPage.h"
#include "ui/widgets/KWDialog.h"

class SealPage;

class LoginWindow : public KWDialog {
    Q_OBJECT
public:
    LoginWindow(const QByteArray &request, const LoginPlatform *platform);

    QByteArray takeReply(); // for the caller, once the window has closed

private:
    void showLogin();
    void showSeals();
    void showPage(QWidget *page, int width, const char *title);
    void goOn(const Login &login);
    void answer(const SealEntry &seal);
    void finish(const QByteArray &reply);

    const LoginPlatform *const m_platform;
    bool m_removes = false; // a seal, after the login
    QString m_wanted;       // "0" a login, "1" a seal, too
    Login m_who;            // the only one who may, when the caller names him
    Login m_login;
    QByteArray m_reply;
    QStackedWidget *m_pages;
    LoginPage *m_loginPage;
    SealPage *m_sealPage;
};

#endif
