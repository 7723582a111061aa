#ifndef UI_SIGNING_KWDIGITALSIGNDLG_H
#define UI_SIGNING_KWDIGITALSIGNDLG_H

#include "base/IKWOESManager.h"
#include "ui/widgets/KWDialog.h"

class QComboBox;
class PinRow;
class QLabel;

// Asks for a certificate of the installed providers, to sign without a seal, and unlocks its key.
class KW_EXPORT KWDigitalSignDlg : public KWDialog {
    Q_OBJECT
public:
    explicit KWDigitalSignDlg(QWidget *parent);

    ofd_sign_interface *selectedProvider(QString *certificateId); // null without a provider

    void accept() override;

private:
    stOESInfo *provider() const;
    void refreshCertificates();
    void showCertificate();

    KWOESCertInfo m_certificate; // the one that is shown
    QComboBox *m_providers, *m_certificates;
    QLabel *m_issuer, *m_owner, *m_period;
    PinRow *m_pin;
    QLabel *m_error;
};

#endif
