/*
 * Lets the user choose a provider and one of its signing certificates, shows whose it is and how
 * long it is valid, and closes once the PIN has unlocked the key. Choices run downwards: a new
 * provider refills the list of certificates, and a new index in that list shows the certificate
 * and gives its id to the PIN row. The caller reads the outcome through selectedProvider().
 */
#include "ui/signing/KWDigitalSignDlg.h"

#include <QComboBox>
#include <QFormLayout>
#include <QLabel>

#include "ui/signing/PinRow.h"
#include "ui/signing/SealProviders.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/TextColours.h"

KWDigitalSignDlg::KWDigitalSignDlg(QWidget *parent)
    : KWDialog(parent)
    , m_providers(new QComboBox)
    , m_certificates(new QComboBox)
    , m_issuer(new QLabel)
    , m_owner(new QLabel)
    , m_period(new QLabel)
    , m_pin(new PinRow)
    , m_error(newErrorLine())
{
    setWindowTitle(QStringLiteral("数字签名"));
    m_providers->setObjectName(QStringLiteral("companyComb"));
    m_certificates->setObjectName(QStringLiteral("certComb"));
    for (QLabel *label : { m_issuer, m_owner })
        label->setTextFormat(Qt::PlainText);

    auto *content = new QWidget;
    auto *form = new QFormLayout;
    form->setVerticalSpacing(dpiScaled(12));
    form->setHorizontalSpacing(captionGap());
    form->addRow(newCaption(QStringLiteral("签名厂商：")), m_providers);
    form->addRow(QStringLiteral("签名证书："), m_certificates);
    form->addRow(QStringLiteral("颁发者："), m_issuer);
    form->addRow(QStringLiteral("颁发给："), m_owner);
    form->addRow(QStringLiteral("有效期："), m_period);
    auto *column = new QVBoxLayout(content);
    column->setContentsMargins(dpiScaled(24), dpiScaled(8), dpiScaled(24), dpiScaled(12));
    column->addLayout(form);
    column->addSpacing(dpiScaled(8));
    column->addWidget(m_pin);
    auto *closes = new QLabel(QStringLiteral("数字签名保护整个文档：签名后不能再加盖印章或签名。"));
    closes->setWordWrap(true);
    setTextColour(closes, doubtText);
    column->addWidget(closes);
    column->addWidget(m_error);
    column->addStretch(1);
    column->addLayout(newDialogButtons(this, true));
    setContentWidget(content);
    resize(dpiScaled(470), dpiScaled(350));

    // Filled before the signals are connected, so that adding the first name does not load
    // certificates already. The call of refreshCertificates() below does it once for the finished
    // list.
    if (IKWOESManager *manager = sealProviders()) {
        for (const stOESInfo *each : manager->providers())
            m_providers->addItem(each->name);
    }
    const auto changed = qOverload<int>(&QComboBox::currentIndexChanged);
    connect(m_providers, changed, this, &KWDigitalSignDlg::refreshCertificates);
    connect(m_certificates, changed, this, &KWDigitalSignDlg::showCertificate);
    refreshCertificates();
    m_pin->setFocus();
}

stOESInfo *KWDigitalSignDlg::provider() const
{
    return sealProviders() ? sealProviders()->providerByName(m_providers->currentText()) : nullptr;
}

void KWDigitalSignDlg::refreshCertificates()
{
    // Clearing a filled list sets its index to -1, which runs showCertificate() with nothing
    // chosen. The first addItem() below makes the index 0 and runs it again for the new
    // certificate.
    m_certificates->clear();
    stOESInfo *chosen = provider();
    if (!chosen)
        return;
    sealProviders()->setCurrentProviderIndex(m_providers->currentIndex());
    m_pin->setProvider(chosen);
    // The result is dropped: the call is here for what it does to the provider, whose signCerts
    // are read next.
    sealProviders()->hasCertificates(chosen);
    for (const KWOESItem &item : qAsConst(chosen->signCerts))
        m_certificates->addItem(QString::fromUtf8(item.second));
}

void KWDigitalSignDlg::showCertificate()
{
    // Starts from an empty record, so that without a provider the labels and the PIN row do not
    // keep the data of the certificate shown before.
    m_certificate = KWOESCertInfo();
    const int index = m_certificates->currentIndex();
    if (stOESInfo *chosen = provider())
        sealProviders()->signCertificateInfo(index, &m_certificate, chosen);
    m_pin->setKeyOf(m_certificate.id);
    m_issuer->setText(QString::fromUtf8(m_certificate.issuer));
    m_owner->setText(QString::fromUtf8(m_certificate.subject));
    m_period->setText(m_certificate.validFrom.isEmpty()
            ? QString()
            : QStringLiteral("%1 到 %2")
                  .arg(QString::fromUtf8(m_certificate.validFrom), QString::fromUtf8(m_certificate.validTo)));
    m_error->clear();
}

// Writes certificateId only when there is a provider; with a null result the caller's string is
// unchanged.
ofd_sign_interface *KWDigitalSignDlg::selectedProvider(QString *certificateId)
{
    const stOESInfo *chosen = provider();
    if (!chosen)
        return nullptr;
    *certificateId = QString::fromUtf8(m_certificate.id);
    return chosen->oesEntries;
}

void KWDigitalSignDlg::accept()
{
    // unlock() runs only when a certificate is chosen. It answers with the text of what went
    // wrong, and an empty text lets the dialog close.
    const QString wrong = m_certificates->currentText().isEmpty() ? QStringLiteral("请选择签名证书！")
                                                                  : m_pin->unlock();
    m_error->setText(wrong);
    if (wrong.isEmpty())
        KWDialog::accept();
}
