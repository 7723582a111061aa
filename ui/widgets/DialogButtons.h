// What nearly every dialog has.
#ifndef UI_WIDGETS_DIALOGBUTTONS_H
#define UI_WIDGETS_DIALOGBUTTONS_H

#include <QString>

#include "base/KWExport.h"

class KWDialog;
class QHBoxLayout;
class QLabel;

// The row of buttons at the lower right. OK accepts, Cancel rejects: a dialog that checks its answers does so
// in accept(). Only who asks nothing has no Cancel.
KW_EXPORT QHBoxLayout *newDialogButtons(KWDialog *dialog, bool withCancel, const char *okText = "确定");

// Before a field. Those of one dialog are equally wide, so that its fields stand on one edge wherever the
// rows have `captionGap` between the two.
KW_EXPORT QLabel *newCaption(const QString &text);
KW_EXPORT int captionGap();

KW_EXPORT QLabel *newErrorLine(); // says what is wrong with an answer; empty until then

#endif
