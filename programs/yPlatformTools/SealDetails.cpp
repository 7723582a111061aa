#include "programs/yPlatformTools/SealDetails.h"

#include <QHBoxLayout>
#include <QPushButton>

#include "base/PictureFile.h"
#include "crypto/seal_standard.h"
#include "programs/yPlatformTools/DetailForm.h"
#include "programs/yPlatformTools/PageParts.h"
#include "programs/yPlatformTools/yShowCertList.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/QYMarkLabel.h"

SealDetails::SealDetails()
    : m_certificates(newCertificateLinks())
    , m_picture(new QYMarkLabel)
{
    m_picture->setObjectName(QStringLiteral("SealImage"));
    m_picture->setFixedSize(dpiScaled(120), dpiScaled(120));
    m_picture->setAlignment(Qt::AlignCenter);

    auto *form = new DetailForm;
    m_name = form->addValue(QStringLiteral("印章名称:"));
    m_id = form->addValue(QStringLiteral("印章序列:"));
    m_kind = form->addValue(QStringLiteral("印章制式:"));
    m_made = form->addValue(QStringLiteral("制作日期:"));
    m_validFrom = form->addValue(QStringLiteral("生效日期:"));
    m_validTo = form->addValue(QStringLiteral("过期日期:"));
    m_size = form->addValue(QStringLiteral("规格(cm):"));
    form->addWidget(QStringLiteral("证 书:"), m_certificates);
    form->addWidget(QStringLiteral("印章样式:"), m_picture);
    setLayout(form);
}

QWidget *SealDetails::newCertificateLinks()
{
    auto *links = new QWidget;
    auto *row = new QHBoxLayout(links);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(dpiScaled(20));
    const auto add = [&](const char *name, const QString &text, yShowCertList::Kind kind) {
        QPushButton *link = newLink(text);
        link->setObjectName(QString::fromLatin1(name));
        connect(
            link, &QPushButton::clicked, this, [this, kind] { yShowCertList(m_seal, this, kind).exec(); });
        row->addWidget(link);
    };
    add("pBSignatureCert", QStringLiteral("签章者证书"), yShowCertList::Signers);
    add("PBMakeSealCert", QStringLiteral("制章者证书"), yShowCertList::Maker);
    row->addStretch(1);
    return links;
}

static QString centimetres(const QString &millimetres)
{
    return QString::number(millimetres.toInt() / 10.0, 'f', 2);
}

void SealDetails::showSeal(const PlatformRecord &seal)
{
    const seal_standard *standard = seal_standard_of(seal["sealDataType"].toInt());
    m_seal = seal;
    m_name->setText(seal["name"]);
    m_id->setText(seal["esID"]);
    m_kind->setText(standard ? QString::fromUtf8(standard->user_name) : QStringLiteral("普通印章"));
    m_made->setText(seal["createDate"]);
    m_validFrom->setText(seal["validBegin"]);
    m_validTo->setText(seal["validEnd"]);
    m_size->setText(
        QStringLiteral("%1(宽)*%2(高)").arg(centimetres(seal["width"]), centimetres(seal["height"])));
    m_certificates->setVisible(standard);
    static_cast<QFormLayout *>(layout())->labelForField(m_certificates)->setVisible(standard);
    showPicture();
}

// As large as on paper where there is room for it.
void SealDetails::showPicture()
{
    const QImage picture = pictureOf(QByteArray::fromBase64(m_seal["imageData"].toLatin1()));
    const QSizeF paper(m_seal["width"].toInt(), m_seal["height"].toInt());
    const qreal millimetre = logicalDpiX() / 25.4, density = devicePixelRatioF();
    QSizeF shown = paper * millimetre;
    if (shown.width() > m_picture->width() || shown.height() > m_picture->height())
        shown.scale(m_picture->size(), Qt::KeepAspectRatio);
    m_picture->setLabelText(m_seal["name"]);
    m_picture->clear();
    if (picture.isNull() || shown.isEmpty())
        return;
    QPixmap pixels = QPixmap::fromImage(
        picture.scaled((shown * density).toSize(), Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
    pixels.setDevicePixelRatio(density);
    m_picture->setPixmap(pixels);
}
