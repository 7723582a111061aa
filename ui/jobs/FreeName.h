// Names for new files that take the place of none.
#ifndef UI_JOBS_FREENAME_H
#define UI_JOBS_FREENAME_H

#include <QString>

#include "base/KWExport.h"

// The path itself, or "a_1.pdf" and so on when there is a file "a.pdf".
KW_EXPORT QString freeFile(const QString &path);

// For the files "a_1.png", "a_2.png" and so on, and "a.png" where one may be made: "a.png", or with another
// name in place of "a" when there is one of them.
KW_EXPORT QString freeSeries(const QString &path, bool withPlain = true);
KW_EXPORT void removeSeries(const QString &path);

#endif
