// Text that an input method still holds: it stands underlined in a field, and is none of the field's text.
#ifndef UI_WIDGETS_COMPOSED_H
#define UI_WIDGETS_COMPOSED_H

#include "base/KWExport.h"

// From now on. Whoever clicks, uses a shortcut, closes a window or goes elsewhere means what he sees: it
// becomes text before anything else happens.
KW_EXPORT void watchComposing();

// The same at once, for what begins without the user.
KW_EXPORT void takeComposed();
KW_EXPORT bool isComposing(); // that counts as a change of what is being typed

#endif
