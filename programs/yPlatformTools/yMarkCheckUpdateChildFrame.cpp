#include "programs/yPlatformTools/yMarkCheckUpdateChildFrame.h"

#include <QDateTime>
#include <QGridLayout>
#include <QLabel>
#include <QProcess>
#include <QPushButton>

#include "base/KWFile.h"
#include "base/KWPaths.h"
#include "base/KWText.h"
#include "programs/common/CertificateFile.h"
#include "programs/common/ServiceCertificate.h"
#include "programs/yPlatformTools/MessageBox.h"
#include "programs/yPlatformTools/PageParts.h"
#include "programs/yPlatformTools/PlatformClient.h"
#include "programs/yPlatformTools/ToolSettings.h"
#include "seal/format/yCertificate.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"

static const QString title = QStringLiteral("提示信息");

yMarkCheckUpdateChildFrame::yMarkCheckUpdateChildFrame(
    const QString &label, const QString &name, QWidget *parent)
    : ChildFrame(label, name, parent)
    , m_validity(newValue())
    , m_tips(newErrorLine())
    , m_import(new QPushButton(QStringLiteral("导入")))
{
    auto *update = new QPushButton(QStringLiteral("更新"));
    update->setObjectName(QStringLiteral("pUpdate"));
    m_import->setObjectName(QStringLiteral("pUpdate"));
    connect(update, &QPushButton::clicked, this, &yMarkCheckUpdateChildFrame::startUpdater);
    connect(m_import, &QPushButton::clicked, this, &yMarkCheckUpdateChildFrame::chooseCertificate);

    auto *version = newValue(QStringLiteral("签章版本: V") + installedSetting("Global", "Version"));
    auto *grid = new QGridLayout(this);
    grid->setContentsMargins(dpiScaled(20), dpiScaled(10), dpiScaled(20), dpiScaled(10));
    grid->setHorizontalSpacing(dpiScaled(20));
    grid->setVerticalSpacing(dpiScaled(20));
    grid->addWidget(newHeading(QStringLiteral("检查更新")), 0, 0);
    grid->addWidget(version, 1, 0);
    grid->addWidget(update, 1, 1);
    grid->addWidget(m_validity, 2, 0, 1, 3);
    grid->addWidget(m_tips, 2, 0);
    grid->addWidget(m_import, 2, 1);
    grid->setColumnStretch(2, 1);
    grid->setRowStretch(3, 1);
    checkCertificate();
}

void yMarkCheckUpdateChildFrame::startUpdater()
{
    const QString updater = getProgramPath(QStringLiteral("yPlatformUpdate"));
    if (updater.isEmpty() || !QProcess::startDetached(updater, {}, getInstallPath()))
        MessageBox::ShowErrorBox(this, title, QStringLiteral("更新程序没有安装或无法启动。"));
}

void yMarkCheckUpdateChildFrame::checkCertificate()
{
    yCertificate certificate;
    const QDateTime now = QDateTime::currentDateTime();
    const bool isThere = certificate.open(
        certificateFrom(readSmallFile(serviceFile(ServiceFile::Certificate))));
    const bool isValid = isThere && certificate.getNotBefore() <= now && now <= certificate.getNotAfter();
    if (isThere)
        m_validity->setText(QStringLiteral("SSL证书有效期: ") + timeToText(certificate.getNotBefore())
            + QStringLiteral(" 至 ") + timeToText(certificate.getNotAfter()));
    m_tips->setText(isThere ? QStringLiteral("SSl证书不在有效期,请重新导入证书")
                            : QStringLiteral("SSl证书丢失,请重新导入证书"));
    m_validity->setVisible(isValid);
    m_tips->setVisible(!isValid);
    m_import->setVisible(!isValid);
}

void yMarkCheckUpdateChildFrame::chooseCertificate()
{
    const QString certificate = getOpenFileName(
        this, QStringLiteral("导入pem文件"), QString(), QStringLiteral("pem(*.pem)\nALL(*)"));
    if (certificate.isEmpty())
        return;
    const QString key = getOpenFileName(
        this, QStringLiteral("导入key文件"), QString(), QStringLiteral("key(*.key)\nALL(*)"));
    if (!key.isEmpty() && importCertificate(certificate, key))
        restartPlatformService(this);
}

bool yMarkCheckUpdateChildFrame::importCertificate(const QString &certificateFile, const QString &keyFile)
{
    const QByteArray certificate = readSmallFile(certificateFile), key = readSmallFile(keyFile);
    const char *problem = nullptr;
    if (certificateFrom(certificate).isEmpty())
        problem = "所选文件不是证书";
    else if (!key.contains("PRIVATE KEY-----"))
        problem = "所选文件不是私钥";
    else if (!isServicePair(certificate, key))
        problem = "私钥不属于所选证书";
    else if (!writeServiceCertificate(certificate, key))
        problem = "证书无法保存";
    checkCertificate();
    if (problem)
        MessageBox::ShowErrorBox(this, title, QString::fromUtf8(problem));
    return !problem;
}
