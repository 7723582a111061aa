#ifndef UI_FRAME_RECENTFILE_H
#define UI_FRAME_RECENTFILE_H

#include <QString>

#include "base/KWExport.h"

class IKWMainWindow;

// Of the list of files that were opened last; one that is gone may leave the list.
KW_EXPORT void openRecentFile(IKWMainWindow *window, const QString &path);

#endif
