// Names for new series of files that take the place of none. For a single file: freeFile() in base/KWFile.h.
#ifndef UI_JOBS_FREENAME_H
#define UI_JOBS_FREENAME_H

#include <QString>

#include "base/KWExport.h"

// For the files "a_1.png", "a_2.png" and so on, and "a.png" where one may be made: "a.png", or with another
// name in place of "a" when there is one of them.
KW_EXPORT QString freeSeries(const QString &path, bool withPlain = true);
KW_EXPORT void removeSeries(const QString &path);

#endif
