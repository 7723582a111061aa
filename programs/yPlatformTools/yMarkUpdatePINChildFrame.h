// Changes the PIN of a key or the password of an account.
#ifndef PROGRAMS_YPLATFORMTOOLS_YMARKUPDATEPINCHILDFRAME_H
#define PROGRAMS_YPLATFORMTOOLS_YMARKUPDATEPINCHILDFRAME_H

#include "programs/yPlatformTools/ChildFrame.h"

class yMarkUpdatePINChildFrame : public ChildFrame {
    Q_OBJECT
public:
    yMarkUpdatePINChildFrame(const QString &label, const QString &name, QWidget *parent);
};

#endif
