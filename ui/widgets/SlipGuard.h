#ifndef UI_WIDGETS_SLIPGUARD_H
#define UI_WIDGETS_SLIPGUARD_H

#include "base/KWExport.h"

// From now on. A double click whose first half has closed a dialog, or opened one, does nothing to what lies
// there now: on a page it would set down a seal where the OK button was. And the wheel scrolls the dialog
// past its fields: it would choose other pages or another printer in those that the pointer meets.
KW_EXPORT void guardAgainstSlips();

#endif
