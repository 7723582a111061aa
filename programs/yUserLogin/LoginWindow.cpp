/*
 * Leads the user through the login and perhaps the choice of a seal, and leaves a JSON reply for
 * the caller. The constructor reads from the request what is wanted and who may log in; goOn()
 * then finishes or shows the seals, and answer() finishes with the chosen one. m_login carries the
 * user from the first page to the last reply. m_reply starts as the reply for leaving, so closing
 * the window early still answers the caller.
 */
#include "programs/yUserLogin/LoginWindow.h"

#include <QJsonDocument>
#include <QJsonObject>
#include <QScreen>
#include <QStackedWidget>
#include <QVariant>

#include "base/CJsonObject.h"
#include "programs/yUserLogin/LoginSettings.h"
#include "programs/yUserLogin/SealPage.h"
#include "ui/widgets/KWTools.h"

// The blanks stand there for callers who cut them off.
static const char leftReply[] = R"( {"code":0,"ID":"","Password":"","Name":"","Type":"","Operation":"Exit"})";
// Has no "Name", unlike the reply above. It is sent for the cancel button of the seal page, the
// other for a window that is just closed.
static const char cancelledReply[] = R"( {"code":0,"ID":"","Password":"","Type":"","Operation":"Exit"})";

// Puts the values, in the given order, between "code" and "Operation". All of them become JSON
// strings, the code alone is a number.
static QByteArray replyOf(std::initializer_list<std::pair<const char *, QString>> values)
{
    neb::CJsonObject reply; // its members keep their order
    reply.Add("code", 0);
    for (const auto &value : values)
        reply.Add(value.first, value.second.toStdString());
    reply.Add("Operation", "Determine");
    return QByteArray::fromStdString(reply.ToString());
}

LoginWindow::LoginWindow(const QByteArray &request, const LoginPlatform *platform)
    : KWDialog(nullptr, Qt::Tool) // it belongs to the caller's window: no place of its own in the task bar
    , m_platform(platform)
    , m_reply(leftReply)
    , m_pages(new QStackedWidget)
    , m_loginPage(new LoginPage(platform))
    , m_sealPage(new SealPage)
{
    // A request that cannot be parsed gives an empty object, which means a plain login for
    // anybody, starting from the defaults below.
    const QJsonObject asked = QJsonDocument::fromJson(request).object();
    m_wanted = asked.value(QLatin1String("Model")).toVariant().toString();
    if (m_wanted.isEmpty())
        m_wanted = QStringLiteral("0");
    m_who.id = asked.value(QLatin1String("ID")).toString();
    m_who.type = asked.value(QLatin1String("Type")) == QLatin1String("2") ? Login::Account : Login::Key;
    m_removes = asked.value(QLatin1String("Purpose")) == QLatin1String("CancelSeal");
    if (m_removes)
        m_loginPage->setAction(QStringLiteral("撤销签章"));
    setTitleFontSize(15);
    m_pages->addWidget(m_loginPage);
    m_pages->addWidget(m_sealPage);
    setContentWidget(m_pages);
    connect(m_loginPage, &LoginPage::loggedIn, this, &LoginWindow::goOn);
    connect(m_sealPage, &SealPage::chosen, this, &LoginWindow::answer);
    connect(m_sealPage, &SealPage::cancelled, this, [this] { finish(cancelledReply); });
    connect(m_sealPage, &SealPage::otherUserWanted, this, &LoginWindow::showLogin);
    showLogin();
    // Has to follow showLogin(), which sets a title of its own; that one appears when the user
    // comes back from the seals.
    if (!m_removes)
        setWindowTitle(QStringLiteral("电子签章"));
}

void LoginWindow::showPage(QWidget *page, int width, const char *title)
{
    // Taken before the size changes, so that a visible window grows around its centre: from 552 to
    // 700 wide, unscaled, the left edge moves 74 to the left. keptWithin() then fits it to the
    // screen.
    const QPoint centre = geometry().center();
    setWindowTitle(QString::fromUtf8(title));
    m_pages->setCurrentWidget(page);
    setFixedSize(dpiScaled(width), dpiScaled(516));
    if (isVisible()) {
        QRect place = rect();
        place.moveCenter(centre);
        move(keptWithin(place, screen()->availableGeometry()).topLeft());
    }
}

// Whoever was logged in before is forgotten with his seals.
void LoginWindow::showLogin()
{
    m_login = Login();
    m_sealPage->showSeals(QString(), {});
    showPage(m_loginPage, 552, m_removes ? "验证后将撤销签章" : "选择用户");
    m_loginPage->start(m_who);
}

void LoginWindow::goOn(const Login &login)
{
    m_login = login;
    if (m_wanted == QLatin1String("1"))
        return showSeals();
    if (m_wanted != QLatin1String("0"))
        return;
    if (m_who.id.isEmpty())
        keepLoginSetting("SubName", login.name);
    // "Type" is one more than the enum's value, "1" for a key and "2" for an account, as in the
    // request.
    finish(replyOf({ { "ID", login.id }, { "Name", login.name }, { "Password", login.pin },
        { "Type", login.type == Login::Key ? "1" : "2" } }));
}

void LoginWindow::showSeals()
{
    QString error;
    const QVector<SealEntry> seals = m_platform->seals(m_login.id, &error);
    // The login page is still the current one here, so the error replaces its message about the
    // right PIN and the user can try again.
    if (!error.isEmpty())
        return m_loginPage->showError(error);
    m_sealPage->showSeals(m_login.name, seals);
    showPage(m_sealPage, 700, "选择印章");
}

void LoginWindow::answer(const SealEntry &seal)
{
    keepLoginSetting("SubName", m_login.name);
    finish(replyOf({ { "imageData", QString::fromLatin1(seal.imageData) }, { "width", seal.width },
        { "height", seal.height }, { "sealName", seal.name }, { "SubjectID", m_login.id },
        { "PIN", m_login.pin },
        { "UKeyOrAccount", m_login.type == Login::Key ? "UkeyUser" : "AccountUser" } }));
}

// The reply has to be set before accept(), which ends exec() and lets the caller take it.
void LoginWindow::finish(const QByteArray &reply)
{
    m_reply = reply;
    accept();
}

// Moves the reply out, as it may hold the PIN; a second call gets an empty array.
QByteArray LoginWindow::takeReply() { return std::exchange(m_reply, QByteArray()); }
