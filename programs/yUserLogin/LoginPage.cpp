/*
 * Collects who logs in and the PIN, has the platform check them and hands the result on as a
 * Login. start() sets who may log in and calls readKeys(), which fills the key list and ends in
 * showType(); that picks the page and ends in fillPin(). The button runs checkLogin(), which shows
 * an error and stays, or calls keep() and emits loggedIn. The tab's index serves as Login::Type
 * all through, and m_wanted, when set, narrows the keys and fixes the account.
 */
#include "programs/yUserLogin/LoginPage.h"

#include <algorithm>

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QStackedWidget>
#include <QTabBar>
#include <QToolButton>
#include <QVBoxLayout>

#include "base/PinCache.h"
#include "programs/yUserLogin/LoginSettings.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"

static QLabel *newMessage()
{
    QLabel *label = newErrorLine();
    label->setAlignment(Qt::AlignCenter);
    label->setWordWrap(true);
    label->setMinimumHeight(dpiScaled(36));
    return label;
}

LoginPage::LoginPage(const LoginPlatform *platform)
    : m_platform(platform)
    , m_types(new QTabBar)
    , m_pages(new QStackedWidget)
    , m_key(new QComboBox)
    , m_refresh(new QToolButton)
    , m_account(new QLineEdit)
    , m_pin(new QLineEdit)
    , m_remember(new QCheckBox(QStringLiteral("记住密码")))
    , m_error(newMessage())
    , m_keyError(newMessage())
    , m_ok(new QPushButton(QStringLiteral("确定")))
{
    // The order of the tabs has to match Login::Type: index 0 is Key and 1 is Account. The index
    // is compared with the enum and also kept in the settings as "Model".
    m_types->addTab(QStringLiteral("UKey用户"));
    m_types->addTab(QStringLiteral("账号用户"));
    m_types->setExpanding(true);
    m_types->setDrawBase(false);
    m_types->setCursor(Qt::PointingHandCursor);
    // The form has to be page 0 and the request for a key page 1, since showType() turns a bool
    // into this index.
    m_pages->addWidget(newForm());
    m_pages->addWidget(newKeyWanted());

    setFont(themeFont(14));
    setStyleSheet(
        QStringLiteral("QLineEdit, QComboBox, QPushButton { min-height: %1px; }").arg(dpiScaled(36)));
    auto *rows = new QVBoxLayout(this);
    rows->setContentsMargins(dpiScaled(60), dpiScaled(16), dpiScaled(60), dpiScaled(30));
    rows->setSpacing(dpiScaled(30));
    rows->addWidget(m_types);
    rows->addWidget(m_pages, 1);
    // Connected after the tabs are there: the first addTab() already changes the current tab and
    // would run showType() before the form is built.
    connect(m_types, &QTabBar::currentChanged, this, &LoginPage::showType);
    connect(m_key, QOverload<int>::of(&QComboBox::currentIndexChanged), this, &LoginPage::fillPin);
}

QWidget *LoginPage::newForm()
{
    m_account->setPlaceholderText(QStringLiteral("账户"));
    m_pin->setPlaceholderText(QStringLiteral("PIN码"));
    m_pin->setEchoMode(QLineEdit::Password);
    replaceWhole(m_pin);
    m_refresh->setIcon(QIcon(themeFile(QStringLiteral("SignDialog/refresh2.svg"))));
    m_refresh->setToolTip(QStringLiteral("读取UKey"));
    m_refresh->setAutoRaise(true);
    m_refresh->setFocusPolicy(Qt::NoFocus);
    // Set before toggled is connected, so that restoring the setting does not write it back.
    m_remember->setChecked(loginSetting("RememberPin") == QLatin1String("1"));
    m_ok->setObjectName(QStringLiteral("dlgOK"));
    m_ok->setDefault(true);
    connect(m_refresh, &QToolButton::clicked, this, &LoginPage::readKeys);
    connect(m_remember, &QCheckBox::toggled, this,
        [](bool remember) { keepLoginSetting("RememberPin", remember ? "1" : "0"); });
    connect(m_ok, &QPushButton::clicked, this, &LoginPage::checkLogin);
    // textEdited comes from typing and not from setText() or clear(), so a message stays while the
    // program itself fills or empties the field.
    connect(m_pin, &QLineEdit::textEdited, m_error, &QLabel::clear);

    auto *form = new QWidget;
    auto *rows = new QVBoxLayout(form);
    auto *key = new QHBoxLayout;
    key->addWidget(m_key, 1);
    key->addWidget(m_refresh);
    rows->setContentsMargins(0, 0, 0, 0);
    rows->setSpacing(dpiScaled(22));
    rows->addLayout(key);
    rows->addWidget(m_account);
    rows->addWidget(m_pin);
    rows->addWidget(m_remember);
    rows->addWidget(m_error);
    rows->addWidget(m_ok);
    rows->addStretch(1);
    return form;
}

QWidget *LoginPage::newKeyWanted()
{
    auto *picture = new QLabel;
    picture->setPixmap(
        svgPixmap(themeFile(QStringLiteral("programs/ukey.svg")), dpiScaled(168), dpiScaled(70)));
    picture->setAlignment(Qt::AlignCenter);
    auto *read = new QPushButton(QStringLiteral("读取UKey"));
    read->setObjectName(QStringLiteral("PBReadUkey"));
    connect(read, &QPushButton::clicked, this, &LoginPage::readKeys);
    auto *page = new QWidget;
    auto *rows = new QVBoxLayout(page);
    rows->setContentsMargins(0, dpiScaled(20), 0, 0);
    rows->setSpacing(dpiScaled(24));
    rows->addWidget(picture);
    rows->addWidget(m_keyError);
    rows->addWidget(read);
    rows->addStretch(1);
    return page;
}

// With an id, the caller's type picks the tab, which is then hidden. Without one the kept "Model"
// decides: "1" opens the accounts, anything else, even nothing, the keys. A change of tab runs
// showType() at once with the keys read earlier; readKeys() runs it again with the new ones, and
// also when the tab stays and sends no signal.
void LoginPage::start(const Login &wanted)
{
    const bool anybody = wanted.id.isEmpty(), byAccount = loginSetting("Model") == QLatin1String("1");
    m_wanted = wanted.id;
    m_types->setCurrentIndex(!anybody ? wanted.type : byAccount ? Login::Account : Login::Key);
    m_types->setVisible(anybody);
    m_account->setEnabled(anybody);
    readKeys();
}

void LoginPage::readKeys()
{
    QString error;
    m_keys = m_platform->keys(&error);
    // Other people's keys are dropped, so the request for a key stays on screen until the wanted
    // one is plugged in.
    if (!m_wanted.isEmpty())
        m_keys.erase(std::remove_if(m_keys.begin(), m_keys.end(),
                         [this](const SubjectEntry &key) { return key.id != m_wanted; }),
            m_keys.end());
    m_keyError->setText(error.isEmpty() ? QStringLiteral("请插入UKey") : error);
    // Otherwise clear() and the first addItem() would change the current index and fill the PIN
    // from a half-built list. showType() fills it once at the end.
    const QSignalBlocker quiet(m_key);
    m_key->clear();
    for (const SubjectEntry &key : qAsConst(m_keys))
        m_key->addItem(key.name);
    showType();
}

void LoginPage::showType()
{
    const bool byKey = m_types->currentIndex() == Login::Key;
    // True counts as page 1: the key tab without keys asks for one, while the account tab gives 0
    // with or without keys.
    m_pages->setCurrentIndex(byKey && m_keys.isEmpty());
    m_key->setVisible(byKey);
    m_refresh->setVisible(byKey);
    m_account->setVisible(!byKey);
    // Has to come before fillPin(), which looks up the remembered PIN by this text. What was typed
    // here is replaced each time the tab changes.
    m_account->setText(m_wanted.isEmpty() ? platformSetting("UserAccount") : m_wanted);
    m_error->clear();
    fillPin();
    (byKey || !m_account->text().isEmpty() ? m_pin : m_account)->setFocus();
}

void LoginPage::fillPin()
{
    const int type = m_types->currentIndex();
    // With no key the current index is -1, for which value() returns an empty entry, and so an
    // empty id.
    const QString id = type == Login::Key ? m_keys.value(m_key->currentIndex()).id : m_account->text();
    m_pin->setText(m_remember->isChecked() ? readPinCache(id, type) : QString());
}

void LoginPage::setAction(const QString &text) { m_ok->setText(text); }

void LoginPage::showError(const QString &text) { m_error->setText(text); }

// The first error wins: empty id, empty PIN, failed lookup, the subject's own problem, and last
// the PIN. Each step runs only while error is empty, so wrongPin() is not asked about a subject
// that may not log in.
void LoginPage::checkLogin()
{
    Login login;
    QString error;
    SubjectEntry subject = m_keys.value(m_key->currentIndex());
    login.type = m_types->currentIndex();
    login.pin = m_pin->text();
    login.id = login.type == Login::Key ? subject.id : m_account->text();
    if (login.id.isEmpty())
        return showError(QStringLiteral("账号不能为空!"));
    if (login.pin.isEmpty())
        return showError(QStringLiteral("用户PIN码不能为空!"));
    // A key's entry was read with the list, an account is looked up only now. If nobody is found
    // and no error given, the entry is empty and wrongPin() decides.
    if (login.type == Login::Account)
        subject = m_platform->account(login.id, &error);
    if (error.isEmpty())
        error = subject.problem;
    if (error.isEmpty())
        error = m_platform->wrongPin(login.id, login.pin);
    if (!error.isEmpty()) {
        forgetRefusedPin(login.id, login.pin, login.type);
        m_pin->clear(); // typed behind it, the right one would be wrong as well, until the key locks
        m_pin->setFocus();
        return showError(error);
    }
    login.name = subject.name;
    // Shown before the signal, because a receiver may put its own error here, as LoginWindow does
    // when the seals cannot be read.
    showError(QStringLiteral("密码正确"));
    keep(login);
    emit loggedIn(login);
}

void LoginPage::keep(const Login &login)
{
    // A user named by the caller leaves the last free choice alone, which start() and keys() use
    // as their default.
    if (m_wanted.isEmpty()) { // else he did not choose
        keepPlatformSetting(login.type == Login::Key ? "CurAccount" : "UserAccount", login.id);
        keepLoginSetting("Model", QString::number(login.type));
    }
    if (m_remember->isChecked())
        savePinCache(login.id, login.pin, login.type);
    else
        clearPinCache();
}
