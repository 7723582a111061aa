// What is known of a seal: what it says of itself, its picture, and the way to its certificates.
#ifndef PROGRAMS_YPLATFORMTOOLS_SEALDETAILS_H
#define PROGRAMS_YPLATFORMTOOLS_SEALDETAILS_H

#include <QWidget>

#include "programs/yPlatformTools/PlatformClient.h"

class QLabel;
class QYMarkLabel;

class SealDetails : public QWidget {
public:
    SealDetails();

    void showSeal(const PlatformRecord &seal);

private:
    QWidget *newCertificateLinks();
    void showPicture();

    PlatformRecord m_seal;
    QLabel *m_name, *m_id, *m_kind, *m_made, *m_validFrom, *m_validTo, *m_size;
    QWidget *m_certificates;
    QYMarkLabel *m_picture;
};

#endif
