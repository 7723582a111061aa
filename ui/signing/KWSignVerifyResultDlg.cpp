/*
 * Shows the result of a signature check, one signature at a time. setSignatures() keeps the
 * reports and fills the list; making its first row current raises currentRowChanged, and from
 * there showEntry() fills the band, the facts and the picture. For each entry showEntry() makes a
 * new form, into which showSeal(), showCertificate(), addSigning() and showTimestamp() put rows
 * through addHeading() and addFact(). These write to m_form, so they may run only once showEntry()
 * has made it. A list row and its report in m_reports have the same index.
 */
#include "ui/signing/KWSignVerifyResultDlg.h"

#include <memory>

#include <QDateTime>
#include <QFormLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>

#include "base/KWText.h"
#include "base/PictureFile.h"
#include "seal/format/ESealGM.h"
#include "seal/format/eSeal.h"
#include "seal/format/yCertificate.h"
#include "ui/signing/SignatureState.h"
#include "ui/widgets/CertificateViewer.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/QYMarkLabel.h"
#include "ui/widgets/TextColours.h"

static QString text(const std::string &utf8) { return QString::fromStdString(utf8); }

static QString period(const QDateTime &from, const QDateTime &to)
{
    return from.isValid() ? QStringLiteral("%1 至 %2").arg(timeToText(from), timeToText(to)) : QString();
}

KWSignVerifyResultDlg::KWSignVerifyResultDlg(bool batch, QWidget *parent)
    : KWDialog(parent)
    , m_list(new QListWidget)
    , m_band(new QWidget)
    , m_icon(new QLabel)
    , m_verdict(new QLabel)
    , m_room(new QWidget)
    , m_picture(new QYMarkLabel)
    , m_certificate(new QPushButton(QStringLiteral("签章者证书")))
{
    setAttribute(Qt::WA_DeleteOnClose);
    setWindowTitle(QStringLiteral("验签结果"));
    // A hidden list still has rows and a current row, so showEntry() is reached the same way for a
    // single signature.
    m_list->setVisible(batch);
    m_list->setFixedWidth(dpiScaled(170));
    m_list->setIconSize(QSize(dpiScaled(16), dpiScaled(16)));
    m_list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    connect(m_list, &QListWidget::currentRowChanged, this, &KWSignVerifyResultDlg::showEntry);

    m_band->setObjectName(QStringLiteral("ResultWidget"));
    m_verdict->setObjectName(QStringLiteral("resultLB"));
    m_verdict->setWordWrap(true);
    m_verdict->setTextFormat(Qt::PlainText);
    m_verdict->setTextInteractionFlags(Qt::TextSelectableByMouse);
    m_verdict->setFont(themeFont(14));
    auto *band = new QHBoxLayout(m_band);
    band->setContentsMargins(dpiScaled(12), dpiScaled(10), dpiScaled(12), dpiScaled(10));
    band->setSpacing(dpiScaled(10));
    band->addWidget(m_icon, 0, Qt::AlignTop);
    band->addWidget(m_verdict, 1);

    m_picture->setAlignment(Qt::AlignCenter);
    m_picture->setFixedSize(dpiScaled(150), dpiScaled(150));
    auto *room = new QHBoxLayout(m_room);
    room->setContentsMargins(0, 0, 0, 0);
    room->addWidget(m_picture, 0, Qt::AlignTop);

    auto *close = new QPushButton(QStringLiteral("关闭"));
    close->setDefault(true);
    m_certificate->setAutoDefault(false);
    connect(close, &QPushButton::clicked, this, &QDialog::accept);
    connect(m_certificate, &QPushButton::clicked, this, &KWSignVerifyResultDlg::openCertificate);
    auto *buttons = new QHBoxLayout;
    buttons->setSpacing(dpiScaled(10));
    buttons->addStretch(1);
    buttons->addWidget(m_certificate);
    buttons->addWidget(close);

    auto *column = new QVBoxLayout;
    column->setSpacing(dpiScaled(12));
    column->addWidget(m_band);
    column->addWidget(m_room, 1);
    column->addLayout(buttons);
    auto *content = new QWidget;
    auto *row = new QHBoxLayout(content);
    row->setContentsMargins(dpiScaled(14), dpiScaled(4), dpiScaled(14), dpiScaled(12));
    row->setSpacing(dpiScaled(14));
    row->addWidget(m_list);
    row->addLayout(column, 1);
    setContentWidget(content);
    resize(dpiScaled(batch ? 860 : 680), dpiScaled(500));
}

bool KWSignVerifyResultDlg::setSignatures(const QVector<stSignVerifyInfo> &reports)
{
    // Stored before the list is filled, because showEntry() reads m_reports as soon as a row
    // becomes current.
    m_reports = reports;
    m_list->clear();
    for (const stSignVerifyInfo &report : reports) {
        // The name falls back from the seal to the signer and then to a fixed text, so that an
        // empty name does not leave a blank row.
        QString name = report.sealName.isEmpty() ? signerOf(report) : report.sealName;
        if (name.isEmpty())
            name = QStringLiteral("未知印章");
        const QPixmap state = signatureState(report.status).pixmap(dpiScaled(16));
        QIcon icon(state);
        icon.addPixmap(state, QIcon::Selected); // not tinted
        auto *item = new QListWidgetItem(icon, name);
        item->setToolTip(name);
        item->setSizeHint(QSize(0, dpiScaled(30)));
        m_list->addItem(item);
    }
    // This fills the dialog through showEntry(). With no reports there is no row 0, nothing is
    // shown, and the result is false.
    m_list->setCurrentRow(0);
    return !reports.isEmpty();
}

void KWSignVerifyResultDlg::addHeading(const char *name)
{
    auto *heading = new QLabel(QString::fromUtf8(name));
    heading->setFont(themeFont(14, QFont::Bold));
    if (m_form->rowCount() > 0)
        heading->setContentsMargins(0, dpiScaled(8), 0, 0);
    m_form->addRow(heading);
}

void KWSignVerifyResultDlg::addFact(const char *name, const QString &value)
{
    // Callers rely on this and pass what a report may lack without asking first.
    if (value.isEmpty())
        return;
    auto *caption = new QLabel(QString::fromUtf8(name));
    setTextColour(caption, quietText);
    auto *fact = new QLabel(value);
    fact->setTextFormat(Qt::PlainText);
    fact->setWordWrap(true);
    fact->setTextInteractionFlags(Qt::TextSelectableByMouse);
    m_form->addRow(caption, fact);
}

void KWSignVerifyResultDlg::showEntry(int index)
{
    // Clearing the list can report row -1, so the index is tested before m_reports is read.
    if (index < 0 || index >= m_reports.size())
        return;
    m_current = index;
    const stSignVerifyInfo &report = m_reports[index];
    const SignatureState &state = signatureState(report.status);
    m_icon->setPixmap(state.pixmap(dpiScaled(20), true));
    m_verdict->setText(verdictText(report));
    m_band->setStyleSheet(QStringLiteral("#ResultWidget{background:%1;border-radius:3px;} QLabel{color:%2;}")
                              .arg(QColor(state.ground).name(), QColor(state.colour).name()));

    // Deleting the widget takes its form and labels with it and removes it from the layout of the
    // room, so entries do not pile up. m_form must not be used again until the new form is made.
    delete m_facts;
    m_facts = new QWidget;
    m_form = new QFormLayout(m_facts);
    m_form->setContentsMargins(0, 0, 0, 0);
    m_form->setVerticalSpacing(dpiScaled(6));
    m_form->setHorizontalSpacing(dpiScaled(12));
    showSeal(report);
    showTimestamp(report);
    static_cast<QHBoxLayout *>(m_room->layout())->insertWidget(0, m_facts, 1, Qt::AlignTop);
    m_certificate->setEnabled(!report.certData.isEmpty());
    layout()->activate(); // a long verdict takes several lines
    // The height only grows: at 500 with 540 needed it becomes 540, and a later entry that needs
    // 450 leaves it there, so the window does not jump from row to row.
    resize(width(), qMax(height(), layout()->totalHeightForWidth(width())));
}

void KWSignVerifyResultDlg::showSeal(const stSignVerifyInfo &report)
{
    // Null when the data yields no seal. The signature then counts as a plain one, and
    // showCertificate() writes the signing rows that otherwise stand under the seal.
    const std::unique_ptr<eSeal> seal(ESealGM::createSealByData(report.sealData));
    QPixmap picture;
    if (seal) {
        addHeading("签章信息");
        addFact("印章名称 :", text(seal->getName()));
        addFact("印章编号 :", text(seal->getEsID()));
        addFact("印章有效期 :", period(seal->getValidStart(), seal->getValidEnd()));
        if (report.closes)
            addFact("封闭章 :", QStringLiteral("是，此后不能再加盖其他印章"));
        addFact("制章证书 :", text(seal->getSignerName()));
        addSigning(report, "签章时间 :");
        picture = QPixmap::fromImage(pictureOf(QByteArray::fromStdString(seal->getPictureData()), false));
    }
    const double density = devicePixelRatioF();
    if (!picture.isNull()) {
        // The size of the seal gives the proportions, not the pixels of its image. With a label of
        // 150 by 150, a density of 2 and a seal of 40 by 30, the target is 300 by 225 pixels,
        // drawn as 150 by 112.5. Without a usable size the image keeps its own proportions.
        const QSize paper = seal ? QSize(seal->getPictureWidth(), seal->getPictureHeight()) : QSize();
        picture = picture.scaled((paper.isEmpty() ? picture.size() : paper)
                                     .scaled(m_picture->size() * density, Qt::KeepAspectRatio),
            Qt::IgnoreAspectRatio, Qt::SmoothTransformation); // as it stands on the page
        picture.setDevicePixelRatio(density);
    }
    m_picture->setPixmap(picture);
    m_picture->setLabelText(seal ? text(seal->getName()) : QString());
    m_picture->setVisible(!picture.isNull());
    showCertificate(report, seal != nullptr);
}

static QString withZone(const QString &time, const QString &zone)
{
    return zone.isEmpty() ? time : QStringLiteral("%1（%2）").arg(time, zone);
}

void KWSignVerifyResultDlg::addSigning(const stSignVerifyInfo &report, const char *timeCaption)
{
    addFact(timeCaption, withZone(report.signTime, report.signZone));
    // The word is compared exactly as it is spelled in the report; other values go through
    // oidName() first.
    if (report.signMethod != QLatin1String("unknow"))
        addFact("签名算法 :", text(yCertificate::oidName(report.signMethod.toStdString())));
    // Nobody is asked for one here, but others are.
    addFact("签名原因 :", report.signReason.isEmpty() ? QStringLiteral("无") : report.signReason);
    addFact("签章厂商 :", report.providerName);
    addFact("不受保护 :", report.openParts);
    // Findings come before the message. What the verdict in the band already says is not repeated,
    // and an empty text counts as contained, so it adds nothing.
    const QString found = report.findings.isEmpty() ? report.message : report.findings;
    if (!verdictText(report).contains(found))
        addFact("验证说明 :", found);
}

// A plain signature is nothing but its certificate.
void KWSignVerifyResultDlg::showCertificate(const stSignVerifyInfo &report, bool sealed)
{
    yCertificate certificate;
    const bool known = certificate.open(report.certData);
    // A seal whose certificate cannot be opened gets no heading here, as no row would follow. A
    // plain signature does, since its signing rows come below in either case.
    if (known || !sealed)
        addHeading(sealed ? "证书信息" : "签名信息");
    if (known) {
        addFact(sealed ? "证书主题 :" : "使用者 :", text(certificate.getSubjectName()));
        addFact(sealed ? "签证机构 :" : "颁发者 :", text(certificate.getIssuerName()));
        addFact("证书序列号 :", text(certificate.getSerialNumber()));
        addFact("证书有效期 :", period(certificate.getNotBefore(), certificate.getNotAfter()));
    }
    if (!sealed)
        addSigning(report, "签名时间 :");
}

void KWSignVerifyResultDlg::showTimestamp(const stSignVerifyInfo &report)
{
    // Two states mean that there is no timestamp; the rows on its time and validity are then left
    // out.
    const bool none = report.timestampState == 1 || report.timestampState == -1;
    addHeading("时间戳信息");
    addFact("是否嵌入时间戳 :", none ? QStringLiteral("未嵌入时间戳") : QStringLiteral("是"));
    if (none)
        return;
    const QDateTime stamped = QDateTime::fromSecsSinceEpoch(report.timestampTime);
    // A time of 0 or less is left out, but the verdict on the timestamp still follows.
    if (report.timestampTime > 0)
        addFact("签章时间戳时间 :", withZone(timeToText(stamped), zoneOf(stamped)));
    addFact("时间戳验证是否有效 :",
        report.timestampState == 0 ? QStringLiteral("验证有效")
            : report.timestampState == TimestampUnconfirmed
            ? QStringLiteral("时间戳完好，但无法在本机确认颁发它的机构")
            : QStringLiteral("验证无效"));
}

void KWSignVerifyResultDlg::openCertificate()
{
    // value() gives an empty report while nothing is chosen, where reading the vector at -1 would
    // be out of range.
    openCertViewer(this, QString::fromLatin1(m_reports.value(m_current).certData.toBase64()));
}
