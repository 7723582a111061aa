// The certificates that stand in a seal, each to be opened in the viewer.
#ifndef PROGRAMS_YPLATFORMTOOLS_YSHOWCERTLIST_H
#define PROGRAMS_YPLATFORMTOOLS_YSHOWCERTLIST_H

#include "programs/yPlatformTools/PlatformClient.h"
#include "ui/widgets/KWDialog.h"

class QPushButton;
class QTreeWidget;

class yShowCertList : public KWDialog {
    Q_OBJECT
public:
    enum Kind { Maker, Signers };

    yShowCertList(const PlatformRecord &seal, QWidget *parent, Kind kind);

private:
    void listCertificates(const QString &seal, Kind kind);
    void showCertInfo();

    QTreeWidget *m_list;
    QPushButton *m_show;
};

#endif
