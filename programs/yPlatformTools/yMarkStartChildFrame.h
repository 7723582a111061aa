// Hands documents to the reader, and remembers the last ones.
#ifndef PROGRAMS_YPLATFORMTOOLS_YMARKSTARTCHILDFRAME_H
#define PROGRAMS_YPLATFORMTOOLS_YMARKSTARTCHILDFRAME_H

#include "programs/yPlatformTools/ChildFrame.h"

class yMarkStartChildFrame : public ChildFrame {
    Q_OBJECT
public:
    yMarkStartChildFrame(const QString &label, const QString &name, QWidget *parent);
};

#endif
