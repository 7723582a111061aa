// What is known of a key: whose it is, and its certificates.
#ifndef PROGRAMS_YPLATFORMTOOLS_KEYDETAILS_H
#define PROGRAMS_YPLATFORMTOOLS_KEYDETAILS_H

#include <QWidget>

#include "programs/yPlatformTools/PlatformClient.h"

class QLabel;
class QTreeWidget;
class QTreeWidgetItem;

class KeyDetails : public QWidget {
public:
    KeyDetails();

    void showKey(const PlatformRecord &subject);

private:
    void listCertificates(const PlatformRecords &certificates);
    void addCertificate(QTreeWidgetItem *container, const QString &certificate, const QString &use);

    QLabel *m_serial, *m_holder, *m_organisation, *m_state, *m_sealCount;
    QTreeWidget *m_certificates;
};

#endif
