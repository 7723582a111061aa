#include "programs/yPlatformTools/KeyDetails.h"

#include <QHeaderView>
#include <QLabel>
#include <QPushButton>
#include <QVBoxLayout>

#include "programs/yPlatformTools/DetailForm.h"
#include "programs/yPlatformTools/PageParts.h"
#include "programs/yPlatformTools/SubjectObj.h"
#include "ui/widgets/CertificateViewer.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/KWTreeWidget.h"

KeyDetails::KeyDetails()
    : m_certificates(new KWTreeWidget)
{
    auto *form = new DetailForm;
    m_serial = form->addValue(QStringLiteral("UKey序号:"));
    m_holder = form->addValue(QStringLiteral("名 称:"));
    m_organisation = form->addValue(QStringLiteral("组织名称:"));
    m_state = form->addValue(QStringLiteral("状态:"));
    m_sealCount = form->addValue(QStringLiteral("印章数量:"));

    m_certificates->setObjectName(QStringLiteral("TreeCertList"));
    m_certificates->setColumnCount(2);
    m_certificates->setHeaderHidden(true);
    m_certificates->setIndentation(dpiScaled(14));
    m_certificates->setSelectionMode(QAbstractItemView::NoSelection);
    m_certificates->header()->setStretchLastSection(false);
    m_certificates->header()->setSectionResizeMode(0, QHeaderView::Stretch);
    m_certificates->header()->setSectionResizeMode(1, QHeaderView::Fixed);
    m_certificates->setColumnWidth(1, dpiScaled(64));

    auto *rows = new QVBoxLayout(this);
    rows->setContentsMargins(0, 0, 0, 0);
    rows->setSpacing(dpiScaled(12));
    rows->addLayout(form);
    rows->addSpacing(dpiScaled(8));
    rows->addWidget(newHeading(QStringLiteral("证书列表")));
    rows->addWidget(m_certificates, 1);
}

void KeyDetails::showKey(const PlatformRecord &subject)
{
    const SubjectObj *proxy = FindOrCreateSubject(subject);
    PlatformRecords seals, certificates;
    proxy->GetSealList(&seals);
    proxy->GetCertList(&certificates);
    const bool offline = IsOfflineWork() != 0; // then only the key itself can tell whose it is
    const bool fromKey = offline && !certificates.isEmpty();
    m_serial->setText(subject["subjectId"]);
    m_holder->setText(fromKey ? certificates[0]["certSubjectCn"] : subject["name"]);
    m_organisation->setText(fromKey ? certificates[0]["certSubjectDn"] : subject["orgName"]);
    m_state->setText(offline                          ? QStringLiteral("离线")
            : subject["Status"] == QLatin1String("1") ? QStringLiteral("正常")
                                                      : QStringLiteral("注销"));
    m_sealCount->setText(QString::number(seals.size()));
    listCertificates(certificates);
}

void KeyDetails::listCertificates(const PlatformRecords &certificates)
{
    m_certificates->clear();
    int number = 0;
    for (const PlatformRecord &each : certificates) {
        auto *container = new QTreeWidgetItem(m_certificates,
            { QStringLiteral("容器-%1 (%2)").arg(QString::number(++number), each["certSignAlg"]) });
        container->setIcon(0, QIcon(themeFile(QStringLiteral("programs/folder.svg"))));
        addCertificate(container, each["signCertB64"], QStringLiteral("签名证书"));
        addCertificate(container, each["encryptCertB64"], QStringLiteral("加密证书"));
    }
    m_certificates->expandAll();
}

void KeyDetails::addCertificate(QTreeWidgetItem *container, const QString &certificate, const QString &use)
{
    if (certificate.isEmpty())
        return;
    const QString name = commonName(certificate);
    auto *item = new QTreeWidgetItem(container, { QStringLiteral("%1 (%2)").arg(name, use) });
    item->setIcon(0, QIcon(themeFile(QStringLiteral("programs/certificate.svg"))));
    item->setToolTip(0, name);
    QPushButton *view = newLink(QStringLiteral("查看证书"));
    QObject::connect(view, &QPushButton::clicked, this, [=] { openCertViewer(this, certificate); });
    m_certificates->setItemWidget(item, 1, view);
}
