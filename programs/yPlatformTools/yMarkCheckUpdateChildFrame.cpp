#include "programs/yPlatformTools/yMarkCheckUpdateChildFrame.h"

yMarkCheckUpdateChildFrame::yMarkCheckUpdateChildFrame(
    const QString &label, const QString &name, QWidget *parent)
    : ChildFrame(label, name, parent)
{
}
