/*
 * Asks for the PIN of a key and logs in with it. setProvider comes first and empties the row,
 * setKeyOf then names the seal or certificate and fills in a PIN already known, and unlock does
 * the login. A provider with an OES_GetUserPIN of its own gets no visible row.
 */
#include "ui/signing/PinRow.h"

#include <QCheckBox>
#include <QCoreApplication>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>

#include "engine/table/oes_entries.h"
#include "ui/signing/SealProviders.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"

PinRow::PinRow(QWidget *parent)
    : QWidget(parent)
    , m_pin(new QLineEdit)
    , m_remember(new QCheckBox(QStringLiteral("记住密码")))
{
    m_pin->setObjectName(QStringLiteral("keyPinEdit"));
    m_pin->setEchoMode(QLineEdit::Password);
    replaceWhole(m_pin);
    m_remember->setToolTip(QStringLiteral("只在本次登录期间记住，不会写入磁盘"));
    auto *row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(captionGap());
    row->addWidget(newCaption(QStringLiteral("钥匙密码:")));
    row->addWidget(m_pin, 1);
    row->addWidget(m_remember);
    setFocusProxy(m_pin);
    connect(m_pin, &QLineEdit::textEdited, this, &PinRow::edited);
}

void PinRow::setProvider(stOESInfo *provider, const QString &known)
{
    m_provider = provider;
    m_known = known;
    // With m_key empty, the next setKeyOf takes even the same key for a new one and fills in its
    // PIN again.
    m_id.clear();
    m_key.clear();
    m_pin->clear();
    m_remember->setChecked(false);
    setVisible(provider && !provider->oesEntries->OES_GetUserPIN);
}

void PinRow::setKeyOf(const QByteArray &id)
{
    IKWOESManager *manager = sealProviders();
    const QString key = manager && m_provider ? manager->keyOf(id, m_provider) : QString();
    // Set before the early return: two seals on one key share the PIN, but the login needs the id
    // of the chosen one.
    m_id = id;
    if (key == m_key) // what was typed is its PIN
        return;
    m_key = key;
    const QString remembered = key.isEmpty() ? QString() : manager->rememberedKeyPassword(key);
    // The tick follows what was remembered for the key, not the PIN handed in as known.
    m_remember->setChecked(!remembered.isEmpty());
    m_pin->setText(m_known.isEmpty() ? remembered : m_known); // the former has just opened the key
}

void PinRow::type(QKeyEvent *event)
{
    // A key press that the field itself ignores travels up to its parents and could come back
    // here; the focus test keeps it from being sent round again.
    if (!isVisible() || m_pin->hasFocus())
        return;
    m_pin->setFocus();
    // With everything selected, the first character typed replaces the old PIN.
    m_pin->selectAll();
    QCoreApplication::sendEvent(m_pin, event);
}

QString PinRow::unlock()
{
    IKWOESManager *manager = sealProviders();
    if (!m_provider || !manager)
        return QStringLiteral("签章插件没有安装或安装失败！");
    if (m_provider->oesEntries->OES_GetUserPIN) {
        const char *pin = m_provider->oesEntries->OES_GetUserPIN();
        manager->loginProvider(
            QString::fromUtf8(pin), m_id, m_provider); // where it fails, the provider asks when it signs
        return QString();
    }
    m_pin->setFocus();
    if (m_pin->text().isEmpty())
        return QStringLiteral("请输入钥匙密码!");
    // Only a right PIN with the box ticked is handed over to be remembered; otherwise an empty one
    // goes in its place.
    const bool right = manager->loginProvider(m_pin->text(), m_id, m_provider);
    // A wrong one, tried again and again, would lock the key.
    manager->setRememberedKeyPassword(m_key, right && m_remember->isChecked() ? m_pin->text() : QString());
    if (right)
        return QString();
    m_pin->clear();
    const QString why = manager->errorMessage(manager->lastErrorCode(), m_provider->oesEntries);
    return why.isEmpty() ? QStringLiteral("钥匙密码不正确") : why;
}
