#include "programs/yPlatformTools/yMarkUpdatePINChildFrame.h"

yMarkUpdatePINChildFrame::yMarkUpdatePINChildFrame(const QString &label, const QString &name, QWidget *parent)
    : ChildFrame(label, name, parent)
{
}
