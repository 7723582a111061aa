#include "programs/yPlatformTools/yMarkStartChildFrame.h"

yMarkStartChildFrame::yMarkStartChildFrame(const QString &label, const QString &name, QWidget *parent)
    : ChildFrame(label, name, parent)
{
}
