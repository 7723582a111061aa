#ifndef UI_WINDOW_SHAREDLAYERS_H
#define UI_WINDOW_SHAREDLAYERS_H

#include "base/KWExport.h"

class KWDocViewScene;

// Gives the view of an OFD or PDF document its tools.
KW_EXPORT void addSharedLayers(KWDocViewScene *view);

#endif
