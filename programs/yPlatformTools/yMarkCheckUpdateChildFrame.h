// Starts the updater, and looks after the certificate of the local service.
#ifndef PROGRAMS_YPLATFORMTOOLS_YMARKCHECKUPDATECHILDFRAME_H
#define PROGRAMS_YPLATFORMTOOLS_YMARKCHECKUPDATECHILDFRAME_H

#include "programs/yPlatformTools/ChildFrame.h"

class yMarkCheckUpdateChildFrame : public ChildFrame {
    Q_OBJECT
public:
    yMarkCheckUpdateChildFrame(const QString &label, const QString &name, QWidget *parent);
};

#endif
