/*
 * Drives the login window as a user would and reads its JSON reply. With Model 0 a right PIN
 * closes the window and the reply names the user; with Model 1 the window first offers his seals,
 * and the reply waits for the chosen one. The kind of the last login is remembered for the next
 * window, while the PIN cache is cleared after each test so that none begins with a PIN known from
 * before.
 */
#include <gtest/gtest.h>

#include <QComboBox>
#include <QJsonDocument>
#include <QJsonObject>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTabBar>
#include <QtTest>

#include "base/PinCache.h"
#include "programs/yUserLogin/LoginWindow.h"
#include "tests/programs/store.h"
#include "ui/widgets/KWPictureStrip.h"

class LoginProgram : public testing::Test {
protected:
    const LoginPlatform platform;

    void TearDown() override { clearPinCache(); }

    static void logIn(const LoginWindow &window, int type, const QString &account, const QString &pin)
    {
        window.findChild<QTabBar *>()->setCurrentIndex(type);
        for (auto *edit : window.findChildren<QLineEdit *>()) {
            if (edit->echoMode() == QLineEdit::Password)
                edit->insert(pin); // as users type: behind what is still there
            else if (edit->placeholderText() == "账户")
                edit->setText(account);
        }
        window.findChild<LoginPage *>()->findChild<QPushButton *>("dlgOK")->click();
    }
    static bool shows(const LoginWindow &window, const char *text)
    {
        for (const auto *label : window.findChildren<QLabel *>()) {
            // A label may hold the text while it is hidden, so only a visible one counts; the
            // window must have been shown.
            if (label->text() == text && label->isVisible())
                return true;
        }
        return false;
    }
};

TEST_F(LoginProgram, answersWhoLoggedIn)
{
    // The PIN contains a quote and a backslash, so the replies also prove that both are escaped
    // for JSON.
    const struct {
        int type;
        QByteArray reply;
    } cases[] = {
        { Login::Key,
            R"({"code":0,"ID":"UK00000001","Name":"测试用户","Password":"24\"68\\10","Type":"1","Operation":"Determine"})" },
        { Login::Account,
            R"({"code":0,"ID":"ceshi","Name":"测试账号","Password":"24\"68\\10","Type":"2","Operation":"Determine"})" },
    };
    // Account has to come last, as the window made after the loop must open on that tab.
    for (const auto &row : cases) {
        LoginWindow window(R"({"ymUnit":"yUserLogin","Model":"0"})", &platform);
        window.show();
        logIn(window, row.type, "ceshi", "");
        EXPECT_TRUE(shows(window, "用户PIN码不能为空!"));
        logIn(window, row.type, "ceshi", "wrong");
        EXPECT_TRUE(shows(window, "密码错误"));
        EXPECT_TRUE(window.isVisible());
        // As the PIN is inserted behind what the field holds, this succeeds only if the window
        // emptied it after the wrong one.
        logIn(window, row.type, "ceshi", storePin);
        EXPECT_FALSE(window.isVisible());
        EXPECT_EQ(window.takeReply(), row.reply);
    }
    LoginWindow window("", &platform);
    EXPECT_EQ(window.findChild<QTabBar *>()->currentIndex(), Login::Account) << "as the last login was";
    window.close();
    EXPECT_EQ(
        window.takeReply(), R"( {"code":0,"ID":"","Password":"","Name":"","Type":"","Operation":"Exit"})");
}

// Whose seal it is, he alone can log in.
TEST_F(LoginProgram, asksForThePinOfTheOneWhoIsNamed)
{
    const auto names = [](const LoginWindow &window) {
        QStringList all;
        const auto *keys = window.findChild<QComboBox *>();
        for (int i = 0; i < keys->count(); ++i)
            all.append(keys->itemText(i));
        return all;
    };
    LoginWindow key(R"({"Model":"0","ID":"UK00000001","Type":"1"})", &platform),
        account(R"({"Model":"0","ID":"ceshi","Type":"2"})", &platform),
        gone(R"({"Model":"0","ID":"UK2","Type":"1"})", &platform);
    // A request with an ID leaves just this user's key to choose, and no key at all when his is
    // absent.
    EXPECT_EQ(names(key), QStringList("测试用户"));
    EXPECT_EQ(names(gone), QStringList()) << "his key is not there";
    for (LoginWindow *window : { &key, &account }) {
        window->show();
        // With the tabs hidden the user cannot turn to the other kind of login; logIn() merely
        // sets the hidden bar to the kind asked for.
        EXPECT_FALSE(window->findChild<QTabBar *>()->isVisible());
        logIn(*window, window == &key ? Login::Key : Login::Account, "ceshi", storePin);
        EXPECT_TRUE(window->takeReply().contains(window == &key ? "UK00000001" : "ceshi"));
    }
}

TEST_F(LoginProgram, answersAChosenSealAndForgetsItWithItsUser)
{
    LoginWindow window(R"({"Model":1})", &platform);
    window.show();
    logIn(window, Login::Key, "", storePin);
    auto *strip = window.findChild<KWPictureStrip *>();
    ASSERT_TRUE(strip->isVisible());
    ASSERT_EQ(strip->count(), 2);
    window.findChild<QAbstractButton *>("LBRUser")->click();
    EXPECT_EQ(strip->count(), 0);
    // The signal is sent by hand because the emptied strip has nothing left to choose; the window
    // must stay open.
    emit strip->confirmed();
    EXPECT_TRUE(window.isVisible()) << "no seal of the former user";

    logIn(window, Login::Key, "", storePin);
    strip->setCurrent(1);
    emit strip->confirmed();
    ASSERT_FALSE(window.isVisible());
    const QByteArray reply = window.takeReply();
    const QJsonObject seal = QJsonDocument::fromJson(reply).object();
    // Compared as bytes, since the parsed object would not show which member comes first.
    EXPECT_TRUE(reply.startsWith(R"({"code":0,"imageData":")"));
    EXPECT_FALSE(QImage::fromData(QByteArray::fromBase64(seal["imageData"].toString().toLatin1())).isNull());
    EXPECT_EQ(seal["width"].toString() + seal["SubjectID"].toString() + seal["PIN"].toString()
            + seal["UKeyOrAccount"].toString(),
        QString("40UK00000001") + storePin + "UkeyUser");
}
