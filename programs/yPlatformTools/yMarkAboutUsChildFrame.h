// What this program is, and whom to ask.
#ifndef PROGRAMS_YPLATFORMTOOLS_YMARKABOUTUSCHILDFRAME_H
#define PROGRAMS_YPLATFORMTOOLS_YMARKABOUTUSCHILDFRAME_H

#include "programs/yPlatformTools/ChildFrame.h"

class yMarkAboutUsChildFrame : public ChildFrame {
    Q_OBJECT
public:
    yMarkAboutUsChildFrame(const QString &label, const QString &name, QWidget *parent);
};

#endif
