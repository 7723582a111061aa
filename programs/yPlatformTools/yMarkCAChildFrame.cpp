#include "programs/yPlatformTools/yMarkCAChildFrame.h"

#include <QComboBox>
#include <QDateTime>
#include <QLabel>
#include <QPushButton>
#include <QStackedWidget>
#include <QToolButton>
#include <QVBoxLayout>

#include "base/KWText.h"
#include "programs/yPlatformTools/Contacts.h"
#include "programs/yPlatformTools/DetailForm.h"
#include "programs/yPlatformTools/KeyWanted.h"
#include "programs/yPlatformTools/PageParts.h"
#include "programs/yPlatformTools/SubjectObj.h"
#include "programs/yPlatformTools/ToolSettings.h"
#include "programs/yPlatformTools/ValidityNotice.h"
#include "ui/widgets/CertificateViewer.h"
#include "ui/widgets/KWTools.h"

yMarkCAChildFrame::yMarkCAChildFrame(const QString &label, const QString &name, QWidget *parent)
    : ChildFrame(label, name, parent)
    , m_pages(new QStackedWidget)
    , m_keys(new QComboBox)
    , m_banner(new QLabel)
    , m_bannerPicture(new QLabel)
    , m_certificate(newCertificate())
{
    auto *wanted = new KeyWanted(QStringLiteral("获取证书信息"));
    connect(wanted, &KeyWanted::refreshWanted, this, &yMarkCAChildFrame::reloadKeys);

    auto *page = new QWidget;
    auto *rows = new QVBoxLayout(page);
    rows->setContentsMargins(0, 0, 0, 0);
    rows->setSpacing(dpiScaled(18));
    rows->addWidget(newKeyRow());
    rows->addWidget(newBanner());
    rows->addWidget(m_certificate);
    rows->addStretch(1);
    m_pages->addWidget(wanted);
    m_pages->addWidget(page);
    auto *whole = new QVBoxLayout(this);
    whole->setContentsMargins(dpiScaled(20), dpiScaled(10), dpiScaled(20), dpiScaled(10));
    whole->setSpacing(dpiScaled(18));
    whole->addWidget(m_pages, 1);
    // Also for who cannot get his key to work.
    if (QWidget *contacts = newContacts({ "公司网址：", "联系电话：", "服务邮箱：" }))
        whole->addWidget(contacts);
    reloadKeys();
}

QWidget *yMarkCAChildFrame::newKeyRow()
{
    m_keys->setObjectName(QStringLiteral("UkeyListCombox"));
    connect(
        m_keys, qOverload<int>(&QComboBox::currentIndexChanged), this, &yMarkCAChildFrame::showCertificate);
    QToolButton *refresh = newRefreshButton(QStringLiteral("重新读取UKey"));
    refresh->setObjectName(QStringLiteral("UkeyListRefreshBtn"));
    connect(refresh, &QToolButton::clicked, this, &yMarkCAChildFrame::reloadKeys);
    auto *widget = new QWidget;
    auto *row = new QHBoxLayout(widget);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(dpiScaled(12));
    row->addWidget(new QLabel(QStringLiteral("UKey序列号")));
    row->addWidget(m_keys, 1);
    row->addWidget(refresh);
    return widget;
}

QWidget *yMarkCAChildFrame::newBanner()
{
    m_banner->setWordWrap(true);
    connect(m_banner, &QLabel::linkActivated, this, openWebAddress);
    auto *widget = new QFrame;
    widget->setObjectName(QStringLiteral("TipsWidget"));
    widget->setStyleSheet(QStringLiteral("#TipsWidget { background: #FCF6F4; }"));
    widget->setMinimumHeight(dpiScaled(46));
    auto *row = new QHBoxLayout(widget);
    row->setContentsMargins(dpiScaled(10), 0, dpiScaled(10), 0);
    row->setSpacing(dpiScaled(10));
    row->addWidget(m_bannerPicture);
    row->addWidget(m_banner, 1);
    return widget;
}

QWidget *yMarkCAChildFrame::newCertificate()
{
    auto *form = new DetailForm;
    m_subject = form->addValue(QStringLiteral("证书主题："));
    m_validity = form->addValue(QStringLiteral("证书有效期："));
    m_issuer = form->addValue(QStringLiteral("颁 发 者："));
    auto *details = new QPushButton(QStringLiteral("证书详情"));
    details->setObjectName(QStringLiteral("SignCertBtn"));
    connect(details, &QPushButton::clicked, this,
        [this] { openCertViewer(this, m_certificates.value(m_keys->currentText()).base64); });
    auto *widget = new QWidget;
    auto *rows = new QVBoxLayout(widget);
    rows->setContentsMargins(0, 0, 0, 0);
    rows->setSpacing(dpiScaled(18));
    rows->addLayout(form);
    rows->addWidget(details, 0, Qt::AlignLeft);
    return widget;
}

void yMarkCAChildFrame::reloadKeys()
{
    m_certificates.clear();
    GetSubjectListV2(1, &m_subjects);
    {
        const QSignalBlocker quiet(m_keys);
        m_keys->clear();
        for (const PlatformRecord &subject : qAsConst(m_subjects))
            m_keys->addItem(subject["subjectId"]);
    }
    m_pages->setCurrentIndex(m_subjects.isEmpty() ? 0 : 1);
    showCertificate(m_keys->currentIndex());
}

yMarkCAChildFrame::Certificate yMarkCAChildFrame::readCertificate(const PlatformRecord &subject) const
{
    PlatformRecords listed;
    Certificate certificate;
    FindOrCreateSubject(subject)->GetCertList(&listed);
    certificate.base64 = listed.value(0)["signCertB64"];
    if (!certificate.base64.isEmpty())
        ParseCert(certificate.base64, "SubjectCN;IssuerCN;notBefore;notAfter", &certificate.values);
    return certificate;
}

static ValidityRules installedRules()
{
    const std::string days = installedSettings().attributeValue("Global", "TodayNotTips", "remaindays");
    return { QString::fromStdString(days).toInt(), installedSetting("Global", "SealRenewalUrl") };
}

void yMarkCAChildFrame::showCertificate(int key)
{
    if (key < 0)
        return;
    const QString id = m_keys->itemText(key);
    if (!m_certificates.contains(id))
        m_certificates.insert(id, readCertificate(m_subjects.value(key)));
    const PlatformRecord values = m_certificates.value(id).values;
    const QDateTime from = timeFromText(values["notBefore"]), to = timeFromText(values["notAfter"]);
    const bool isReadable = from.isValid() && to.isValid();
    const QDateTime now = QDateTime::currentDateTime();
    const ValidityRules rules = installedRules();
    m_banner->setText(
        isReadable ? validityNotice(from, to, now, rules) : QStringLiteral("该设备未检测到证书"));
    const char *picture = isValidForLong(from, to, now, rules) ? "effective.svg" : "waring.svg";
    m_bannerPicture->setPixmap(svgPixmap(themeFile(QLatin1String(picture)), dpiScaled(18), dpiScaled(18)));
    m_bannerPicture->setVisible(isReadable);
    m_certificate->setVisible(isReadable);
    m_subject->setText(values["SubjectCN"]);
    m_issuer->setText(values["IssuerCN"]);
    m_validity->setText(values["notBefore"] + QStringLiteral("  至 ") + values["notAfter"]);
}
