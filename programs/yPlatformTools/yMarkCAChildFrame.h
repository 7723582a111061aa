// The page "CA 证书": the signing certificate of the chosen key, how long it is still valid, and whom to ask.
#ifndef PROGRAMS_YPLATFORMTOOLS_YMARKCACHILDFRAME_H
#define PROGRAMS_YPLATFORMTOOLS_YMARKCACHILDFRAME_H

#include <QHash>

#include "programs/yPlatformTools/ChildFrame.h"
#include "programs/yPlatformTools/PlatformClient.h"

class QComboBox;
class QLabel;
class QStackedWidget;

class yMarkCAChildFrame : public ChildFrame {
    Q_OBJECT
public:
    yMarkCAChildFrame(const QString &label, const QString &name, QWidget *parent);

private:
    struct Certificate { // empty without one
        QString base64;
        PlatformRecord values;
    };

    QWidget *newKeyRow();
    QWidget *newBanner();
    QWidget *newCertificate();
    void reloadKeys();
    Certificate readCertificate(const PlatformRecord &subject) const;
    void showCertificate(int key);

    PlatformRecords m_subjects;
    QHash<QString, Certificate> m_certificates; // by the key's id, since the keys were read
    QStackedWidget *m_pages;                    // without a key, with one
    QComboBox *m_keys;
    QLabel *m_banner, *m_bannerPicture;
    QWidget *m_certificate;
    QLabel *m_subject, *m_validity, *m_issuer;
};

#endif
