// Starts the updater, and looks after the certificate of the platform's local service.
#ifndef PROGRAMS_YPLATFORMTOOLS_YMARKCHECKUPDATECHILDFRAME_H
#define PROGRAMS_YPLATFORMTOOLS_YMARKCHECKUPDATECHILDFRAME_H

#include "programs/yPlatformTools/ChildFrame.h"

class QLabel;
class QPushButton;

class yMarkCheckUpdateChildFrame : public ChildFrame {
    Q_OBJECT
public:
    yMarkCheckUpdateChildFrame(const QString &label, const QString &name, QWidget *parent);

    // Both belong together. False, with a message, when they cannot be taken over.
    bool importCertificate(const QString &certificateFile, const QString &keyFile);

private:
    void startUpdater();
    void checkCertificate();
    void chooseCertificate();

    QLabel *m_validity, *m_tips;
    QPushButton *m_import;
};

#endif
