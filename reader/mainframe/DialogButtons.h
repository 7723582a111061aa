// The row of buttons at the lower right of a dialog.
#ifndef READER_MAINFRAME_DIALOGBUTTONS_H
#define READER_MAINFRAME_DIALOGBUTTONS_H

class KWDialog;
class QHBoxLayout;

// OK accepts, Cancel rejects.
QHBoxLayout *newDialogButtons(KWDialog *dialog, bool withCancel);

#endif
