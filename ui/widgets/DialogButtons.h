// What nearly every dialog has.
#ifndef UI_WIDGETS_DIALOGBUTTONS_H
#define UI_WIDGETS_DIALOGBUTTONS_H

#include "base/KWExport.h"

class KWDialog;
class QHBoxLayout;
class QLabel;

// The row of buttons at the lower right. OK accepts, Cancel rejects: a dialog that checks its answers does so
// in accept().
KW_EXPORT QHBoxLayout *newDialogButtons(KWDialog *dialog, bool withCancel);

KW_EXPORT QLabel *newErrorLine(); // says what is wrong with an answer; empty until then

#endif
