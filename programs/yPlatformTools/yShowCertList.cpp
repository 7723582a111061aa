#include "programs/yPlatformTools/yShowCertList.h"

#include <QPushButton>
#include <QVBoxLayout>

#include "ui/widgets/CertificateViewer.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/KWTreeWidget.h"

static const int CertificateRole = Qt::UserRole;

yShowCertList::yShowCertList(const PlatformRecord &seal, QWidget *parent, Kind kind)
    : KWDialog(parent)
    , m_list(new KWTreeWidget)
    , m_show(new QPushButton(QStringLiteral("显示证书")))
{
    setWindowTitle(QStringLiteral("证书查看"));
    setTitleFontSize(16);
    setFixedSize(dpiScaled(400), dpiScaled(360));
    m_list->setHeaderLabel(seal["name"]);
    m_list->setIndentation(dpiScaled(14));
    m_show->setObjectName(QStringLiteral("CertButton"));
    m_show->setEnabled(false);

    auto *content = new QWidget;
    auto *rows = new QVBoxLayout(content);
    rows->setContentsMargins(dpiScaled(20), 0, dpiScaled(20), dpiScaled(16));
    rows->setSpacing(dpiScaled(12));
    rows->addWidget(m_list, 1);
    rows->addWidget(m_show, 0, Qt::AlignRight);
    setContentWidget(content);

    connect(m_list, &QTreeWidget::currentItemChanged, m_show,
        [this](const QTreeWidgetItem *item) { m_show->setEnabled(item && item->parent()); });
    connect(m_list, &QTreeWidget::itemDoubleClicked, this, &yShowCertList::showCertInfo);
    connect(m_show, &QPushButton::clicked, this, &yShowCertList::showCertInfo);
    listCertificates(seal["sealDataB64"], kind);
}

void yShowCertList::listCertificates(const QString &seal, Kind kind)
{
    QStringList certificates;
    ParseSeal(seal, kind == Signers ? "certList" : "cert", &certificates);
    certificates.removeAll(QString());
    if (certificates.isEmpty())
        return;
    auto *top = new QTreeWidgetItem(
        m_list, { kind == Signers ? QStringLiteral("签章者证书列表") : QStringLiteral("制章者证书") });
    for (const QString &certificate : qAsConst(certificates)) {
        const QString name = commonName(certificate);
        auto *item = new QTreeWidgetItem(top, { name });
        item->setIcon(0, QIcon(themeFile(QStringLiteral("programs/certificate.svg"))));
        item->setToolTip(0, name);
        item->setData(0, CertificateRole, certificate);
    }
    m_list->expandAll();
    m_list->setCurrentItem(top->child(0));
}

void yShowCertList::showCertInfo()
{
    const QTreeWidgetItem *item = m_list->currentItem();
    if (item && item->parent())
        openCertViewer(this, item->data(0, CertificateRole).toString());
}
