#include "programs/yPlatformTools/yMarkAboutUsChildFrame.h"

yMarkAboutUsChildFrame::yMarkAboutUsChildFrame(const QString &label, const QString &name, QWidget *parent)
    : ChildFrame(label, name, parent)
{
}
