// The row of buttons at the lower right of a dialog.
#ifndef UI_WIDGETS_DIALOGBUTTONS_H
#define UI_WIDGETS_DIALOGBUTTONS_H

#include "base/KWExport.h"

class KWDialog;
class QHBoxLayout;

// OK accepts, Cancel rejects: a dialog that checks its answers does so in accept().
KW_EXPORT QHBoxLayout *newDialogButtons(KWDialog *dialog, bool withCancel);

#endif
