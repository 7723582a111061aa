#include "automation/seal/CyMarkSealAPICtrl.h"

#include <algorithm>
#include <dlfcn.h>

#include <QApplication>
#include <QFile>
#include <QFileInfo>
#include <QMessageBox>
#include <QPushButton>

#include "automation/seal/SealApiClient.h"
#include "base/KWSecret.h"

CyMarkSealAPICtrl::CyMarkSealAPICtrl(QObject *parent)
    : QObject(parent)
{
}

CyMarkSealAPICtrl::~CyMarkSealAPICtrl() = default;

// The platform's bridge lies beside this library, wherever the program is that uses it.
static QString bridgePath()
{
    Dl_info self;
    dladdr(reinterpret_cast<void *>(&bridgePath), &self);
    return QFileInfo(QFile::decodeName(self.dli_fname)).canonicalPath() + QStringLiteral("/yPlatformBridge");
}

SealApiClient *CyMarkSealAPICtrl::client()
{
    if (!m_client)
        m_client.reset(new SealApiClient(bridgePath()));
    return m_client.get();
}

// Only what a user can see of the program that he uses.
static bool hasWindows()
{
    if (!qobject_cast<QApplication *>(QCoreApplication::instance()))
        return false;
    const QWidgetList windows = QApplication::topLevelWidgets();
    return windows.isEmpty() || std::any_of(windows.begin(), windows.end(), [](const QWidget *window) {
        return !window->testAttribute(Qt::WA_DontShowOnScreen);
    });
}

void CyMarkSealAPICtrl::AboutBox()
{
    if (!hasWindows())
        return;
    QMessageBox box(QMessageBox::Information, QStringLiteral("关于 yMarkSealAPI Control"),
        QStringLiteral("yMarkSealAPI Control 1.0 版"));
    box.setInformativeText(QStringLiteral("密钥、印章和证书服务"));
    box.addButton(QStringLiteral("确定"), QMessageBox::AcceptRole);
    box.exec();
}

// Up to the first zero character, as callers from C expect.
static std::string utf8(const QString &text) { return text.toUtf8().constData(); }

static QString shown(const std::string &text) { return QString::fromStdString(text); }

QString CyMarkSealAPICtrl::GetUKeyList() { return shown(client()->GetUKeyList()); }

QString CyMarkSealAPICtrl::ReadSealInfo(const QString &strKeySN)
{
    return shown(client()->ReadSealInfo(utf8(strKeySN)));
}

QString CyMarkSealAPICtrl::GetSignCert(const QString &UKeySN)
{
    return shown(client()->GetSignCert(utf8(UKeySN)));
}

QString CyMarkSealAPICtrl::GetEncryptCert(const QString &UKeySN)
{
    return shown(client()->GetEncryptCert(utf8(UKeySN)));
}

QString CyMarkSealAPICtrl::GetCertSN(const QString &strCertB64)
{
    return shown(client()->GetCertSN(utf8(strCertB64)));
}

QString CyMarkSealAPICtrl::GetCertSubjectUnit(const QString &strCertB64)
{
    return shown(client()->GetCertSubjectUnit(utf8(strCertB64)));
}

QString CyMarkSealAPICtrl::getCertNotBeforeDate(const QString &strCertB64)
{
    return shown(client()->getCertNotBeforeDate(utf8(strCertB64)));
}

QString CyMarkSealAPICtrl::getCertNotAfterDate(const QString &strCertB64)
{
    return shown(client()->getCertNotAfterDate(utf8(strCertB64)));
}

QString CyMarkSealAPICtrl::GetCertIssuerDN(const QString &strCertB64)
{
    return shown(client()->GetCertIssuerDN(utf8(strCertB64)));
}

QString CyMarkSealAPICtrl::GetSubjectKeyID(const QString &strCertB64)
{
    return shown(client()->GetSubjectKeyID(utf8(strCertB64)));
}

int CyMarkSealAPICtrl::VerifySignData(
    const QString &signCertB64, const QString &originalB64, const QString &signValueB64, int signType)
{
    return client()->VerifySignData(utf8(signCertB64), utf8(originalB64), utf8(signValueB64), signType);
}

int CyMarkSealAPICtrl::VerifySignDataBySvr(
    const QString &signCertB64, const QString &originalB64, const QString &signValueB64, int signType)
{
    return VerifySignData(signCertB64, originalB64, signValueB64, signType);
}

QString CyMarkSealAPICtrl::EncryptData(const QString &strInDataB64, const QString &encCertB64)
{
    return shown(client()->EncryptData(utf8(strInDataB64), utf8(encCertB64)));
}

QString CyMarkSealAPICtrl::DecryptData(const QString &digitalEnvelopeB64, const QString &strPin)
{
    const KWSecret pin(strPin);
    return shown(client()->DecryptData(utf8(digitalEnvelopeB64), pin.bytes().constData()));
}

bool CyMarkSealAPICtrl::VerifyPIN(const QString &UKeySN, const QString &strPin)
{
    const KWSecret pin(strPin);
    return client()->VerifyPIN(utf8(UKeySN), pin.bytes().constData());
}

QString CyMarkSealAPICtrl::SignData(const QString &UKeySN, const QString &originalB64, int)
{
    return shown(client()->SignData(utf8(UKeySN), utf8(originalB64)));
}

int CyMarkSealAPICtrl::GetLastErrorCode() { return client()->lastErrorCode(); }

QString CyMarkSealAPICtrl::GetErrorString(int nCode) { return shown(client()->GetErrorString(nCode)); }

QString CyMarkSealAPICtrl::GetA11NetInfo() { return shown(client()->GetA11NetInfo()); }
