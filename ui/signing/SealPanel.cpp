/*
 * Lets the user choose a provider, a seal and the PIN of its key, and hands the choice on as an
 * stSealData. A derived panel adds its rows and then calls ready(), which lists the providers and
 * runs onProviderChosen: login, seal list, user name and PIN row, in that order. The rows of the
 * provider box stand in the order of the manager's list, and provider() relies on that. confirm()
 * checks, unlocks and only then writes the settings.
 */
#include "ui/signing/SealPanel.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QToolButton>

#include "base/IKWGlobalManager.h"
#include "base/KWPaths.h"
#include "base/KWXmlConfig.h"
#include "base/PinCache.h"
#include "ui/signing/PinRow.h"
#include "ui/signing/SealProviders.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWPictureStrip.h"
#include "ui/widgets/KWTools.h"

static const int userCancelled = 0x0D003021;

SealSettings::SealSettings(const char *file)
    : QSettings(
        kwGlobal() ? kwGlobal()->userConfigFile(QString::fromLatin1(file)) : QString(), QSettings::IniFormat)
{
}

static QString identifierKey(const QString &key) { return key + QStringLiteral("/id"); }

// The id outranks the place. If place 2 was kept with an id that now stands at 0, the result is 0;
// if the id is gone, it is -1, so that no other seal is slipped in unnoticed. Without an id the
// place alone counts, and 0 replaces one out of range.
int SealSettings::seal(const QString &key, const stOESInfo *provider) const
{
    const QVariant id = value(identifierKey(key));
    const int place = value(key).toInt(), count = provider ? provider->seals.size() : 0;
    if (!id.isValid()) // kept by an older version, or never
        return place >= 0 && place < count ? place : 0;
    for (int i = 0; i < count; ++i) {
        if (QString::fromUtf8(provider->seals[i].first) == id.toString())
            return i;
    }
    return -1;
}

// Both are written, as seal() looks for the id first. A place outside the list gives an empty id
// instead of a bad access.
void SealSettings::keepSeal(const QString &key, const stOESInfo *provider, int place)
{
    setValue(key, place);
    setValue(
        identifierKey(key), provider ? QString::fromUtf8(provider->seals.value(place).first) : QString());
}

static const QString keptSeal = QStringLiteral("DefSysCfg/sign/SelIndex");

namespace {

struct KeptLogin {
    QString account, pin, subName;
    int loginModel; // 1 key, 2 account
};

// Who signed in to the seal platform last.
KeptLogin keptLogin()
{
    KWXmlConfig login(userCfgFile(QStringLiteral("addons/Quorel.OFDSealKit/OFDSealKitConfig.dll")),
        QStringLiteral("Quorel"));
    KWXmlConfig main = platformSettings();
    // The two numberings cross: a stored "1" means signed in by account and becomes loginModel 2,
    // while any other value, or none, becomes 1.
    const bool byAccount = login.value("QuorelReaderXML", "Model") == "1";
    KeptLogin kept;
    kept.loginModel = byAccount ? 2 : 1;
    kept.subName = QString::fromStdString(login.value("QuorelReaderXML", "SubName"));
    kept.account = QString::fromStdString(main.value("Global", byAccount ? "UserAccount" : "CurAccount"));
    if (!kept.account.isEmpty())
        kept.pin = readPinCache(kept.account, byAccount);
    return kept;
}

// Whom the user has switched to, by provider. Holds while the program runs, or until somebody else signs in
// to the platform.
struct SwitchedUser {
    QString shownName, accountBefore;
};
// Shared by all panels, so one made later finds the switch again. An entry counts only while the
// platform's account still equals its accountBefore.
QHash<QString, SwitchedUser> switchedUsers;

} // namespace

SealPanel::SealPanel(bool chooseProvider, QWidget *parent)
    : QWidget(parent)
    , m_manager(sealProviders())
    , m_choosesProvider(chooseProvider)
    , m_providers(new QComboBox)
    , m_user(new QLabel)
    , m_error(newErrorLine())
    , m_seals(new KWPictureStrip({ 120, 124 }, 3, 2))
    , m_ownRows(new QFormLayout)
    , m_pin(new PinRow)
    , m_closedSeal(new QCheckBox(QStringLiteral("封闭章（盖章后不能再加盖其他印章）")))
{
    m_providers->setObjectName(QStringLiteral("companyComb"));
    m_error->setWordWrap(true);
    m_error->setMinimumHeight(dpiScaled(20)); // the dialog stays as it is when it speaks
    m_user->setTextFormat(Qt::PlainText);

    auto *again = new QToolButton;
    again->setText(QStringLiteral("切换用户"));
    again->setToolTip(QStringLiteral("换一位用户，或在插入钥匙后重新读取印章"));
    again->setStyleSheet(QStringLiteral("border:none;color:#3B86F5;"));
    // A click on it leaves the keyboard focus where it was.
    again->setFocusPolicy(Qt::NoFocus);
    connect(again, &QToolButton::clicked, this, &SealPanel::switchUser);

    auto *top = new QHBoxLayout;
    top->setSpacing(captionGap());
    top->addWidget(newCaption(chooseProvider ? QStringLiteral("签章厂商 :") : QStringLiteral("用户名称 :")));
    top->addWidget(chooseProvider ? static_cast<QWidget *>(m_providers) : m_user, 1);
    top->addWidget(again);
    m_providers->setVisible(chooseProvider);

    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(dpiScaled(20), dpiScaled(6), dpiScaled(20), 0);
    column->setSpacing(dpiScaled(10));
    column->addLayout(top);
    column->addWidget(m_seals);
    m_ownRows->setVerticalSpacing(dpiScaled(8));
    m_ownRows->setHorizontalSpacing(captionGap());
    column->addLayout(m_ownRows);
    column->addWidget(m_pin);
    column->addWidget(m_closedSeal);
    column->addWidget(m_error);
    m_closedSeal->setVisible(chooseProvider);
    connect(m_seals, &KWPictureStrip::confirmed, this, &SealPanel::confirmed);
    connect(m_seals, &KWPictureStrip::currentChanged, this, &SealPanel::onSealChosen);
    connect(m_pin, &PinRow::edited, m_error, &QLabel::clear);
}

void SealPanel::ready()
{
    if (!m_manager)
        return;
    SealSettings settings;
    const QList<stOESInfo *> providers = m_manager->providers();
    for (const stOESInfo *each : providers)
        m_providers->addItem(each->name);
    int chosen = providers.indexOf(m_manager->currentProvider());
    if (m_choosesProvider) {
        // The kept index counts only while the list reaches that far: with two providers, a kept 3
        // is passed over and the manager's current one stays.
        const int kept = settings.value(QStringLiteral("DefSysCfg/sign/OESIndex"), chosen).toInt();
        if (kept >= 0 && kept < providers.size())
            chosen = kept;
    }
    m_providers->setCurrentIndex(chosen);
    // Connected only after the box is filled and set. Earlier, the first addItem would already run
    // onProviderChosen, switch the manager's provider and load seals for it. The call that follows
    // does this once, for the right one.
    connect(m_providers, qOverload<int>(&QComboBox::currentIndexChanged), this, &SealPanel::onProviderChosen);
    onProviderChosen();
    // Needs the seals that onProviderChosen has just loaded. With -1 confirm() refuses until the
    // user picks one. The message comes after, because a change of seal writes to the same line.
    m_seals->setCurrent(settings.seal(keptSeal, provider()));
    if (sealCount() > 0 && m_seals->current() < 0)
        m_error->setText(QStringLiteral("上次使用的印章不在这里，请重新选择。"));
}

// Null without a manager, and also when the box has no current row, as value() answers an index of
// -1 with a null pointer. The box does this job even where the panel shows only the user's name.
stOESInfo *SealPanel::provider() const
{
    return m_manager ? m_manager->providers().value(m_providers->currentIndex()) : nullptr;
}

int SealPanel::sealCount() const { return m_seals->count(); }

void SealPanel::onProviderChosen()
{
    stOESInfo *chosen = provider();
    if (!chosen)
        return;
    m_manager->setCurrentProviderIndex(m_providers->currentIndex());

    KeptLogin kept = keptLogin();
    const bool complete = !kept.account.isEmpty() && !kept.pin.isEmpty() && !kept.subName.isEmpty();
    const auto switched = switchedUsers.constFind(chosen->name);
    const bool isSwitched = switched != switchedUsers.constEnd() && switched->accountBefore == kept.account;
    // The platform's login is taken over only if it has account, PIN and name, the user hasn't
    // switched away from it here, and the provider lists that account itself.
    const bool logsIn = !isSwitched && complete
        && m_manager->accountList(kept.loginModel, chosen).contains(kept.account);
    if (isSwitched)
        kept.subName = switched->shownName;
    if (logsIn)
        m_manager->setLoginInfo(
            kept.account, kept.pin, QString::number(kept.loginModel), kept.subName, chosen);
    else
        kept.pin.clear();                             // no key of this provider has it
    // The second attempt is made only if a login was set, since otherwise there is nothing to take
    // back. Clearing the PIN also keeps it out of the PIN row.
    if (!m_manager->loadSealList(chosen) && logsIn) { // the PIN is no longer right: the user is asked for it
        kept.pin.clear();
        m_manager->setLoginInfo(QString(), QString(), QString(), QString(), chosen);
        m_manager->loadSealList(chosen);
    }
    showUser(kept.subName);
    // Before showProvider: a seal chosen there reaches setKeyOf through onSealChosen, and
    // setProvider would wipe out the key and PIN it had set.
    m_pin->setProvider(chosen, kept.pin);
    showProvider();
}

// The user leaves the question who he is: everything stays as it was.
void SealPanel::switchUser()
{
    stOESInfo *chosen = provider();
    if (!chosen)
        return;
    const QString before = keptLogin().subName;
    QString account, pin, loginModel, subName;
    // Saved before the login is emptied, so that it can be put back if the user cancels.
    m_manager->loginInfo(&account, &pin, &loginModel, &subName, chosen);
    m_manager->setLoginInfo(QString(), QString(), QString(), QString(), chosen);
    // Only a cancelled question counts as staying. After any other failure the old login is not
    // restored, and the switch is recorded all the same.
    const bool stays = !m_manager->loadSealList(chosen) && m_manager->lastErrorCode() == userCancelled;
    if (stays) {
        m_manager->setLoginInfo(account, pin, loginModel, subName, chosen);
        m_manager->loadSealList(chosen);
    }
    // Asks again who is signed in now; after a cancel this gives the restored login.
    m_manager->loginInfo(&account, &pin, &loginModel, &subName, chosen);
    if (subName.isEmpty() && keptLogin().subName != before) // some providers only write it down
        subName = keptLogin().subName;
    // The account is read after the switch, because a provider may have written a new one
    // meanwhile. With the earlier one, onProviderChosen would no longer recognise the entry.
    if (!stays)
        switchedUsers[chosen->name] = { subName, keptLogin().account };
    showUser(subName);
    // No known PIN is passed: the one of the platform's login need not belong to the user who has
    // just signed in.
    m_pin->setProvider(chosen);
    showProvider();
}

// Nobody has signed in: the seals are everybody's.
void SealPanel::showUser(const QString &name)
{
    m_user->setText(name.isEmpty() ? QStringLiteral("所有用户") : name);
}

void SealPanel::showProvider()
{
    showSeals(provider(), m_seals);
    if (sealCount() == 0)
        m_error->setText(QStringLiteral("没有找到印章，请插入钥匙后重试。"));
}

// The PIN is that of the key that holds it.
void SealPanel::onSealChosen()
{
    if (const stOESInfo *chosen = provider())
        m_pin->setKeyOf(chosen->seals.value(m_seals->current()).first);
    // Calls the base version by name, so what a derived panel adds to the record plays no part. An
    // empty answer clears the line.
    m_error->setText(whyNotToday(SealPanel::sealRecord()));
}

// No focus proxy: with one, Tab would pass over all that stands before the PIN.
void SealPanel::focusInEvent(QFocusEvent *) { m_pin->setFocus(); }

// Whoever has just clicked a seal types the PIN.
void SealPanel::keyPressEvent(QKeyEvent *event)
{
    if (isTyped(event))
        m_pin->type(event);
    else
        QWidget::keyPressEvent(event);
}

bool SealPanel::refuse(const QString &why)
{
    m_error->setText(why);
    return false;
}

bool SealPanel::confirm()
{
    if (!provider() || m_seals->current() < 0)
        return refuse(QStringLiteral("请选择印章"));
    // Both reasons are worked out before the loop begins, and the first that isn't empty is shown:
    // the date of the seal goes before the derived panel's objection.
    for (const QString &wrong : { whyNotToday(SealPanel::sealRecord()), objection() }) {
        if (!wrong.isEmpty())
            return refuse(wrong);
    }
    // Last of the checks, so that a wrong page range, say, doesn't cost an attempt at the PIN.
    const QString locked = m_pin->unlock();
    if (!locked.isEmpty())
        return refuse(locked);
    // Reached only with the key unlocked, so a seal that could not be used is not kept as the last
    // choice.
    SealSettings settings;
    settings.keepSeal(keptSeal, provider(), m_seals->current());
    settings.setValue(QStringLiteral("DefSysCfg/sign/OESIndex"), m_providers->currentIndex());
    keepChoice(&settings);
    return true;
}

// sealRecord() goes on reading the hidden box, which is unticked unless the user ticked it before.
void SealPanel::leaveOutClosing() { m_closedSeal->hide(); }

stSealData SealPanel::sealRecord() const
{
    stSealData record;
    takeSeal(m_seals->current(), &record, provider());
    record.closedSeal = m_closedSeal->isChecked();
    return record;
}
