// Files that go with the process that made them.
#ifndef BASE_PROCESSFOLDER_H
#define BASE_PROCESSFOLDER_H

#include <QString>

#include "base/KWExport.h"

// Of something in a folder for this user alone, which is removed when the process ends; by default, where
// QTemporaryDir makes one.
KW_EXPORT QString processPath(const QString &name = QStringLiteral("XXXXXX"));
// The folders of processes that were killed.
KW_EXPORT void removeLeftFolders();

#endif
