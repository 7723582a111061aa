// Where the installation and the user's data lie.
#ifndef BASE_KWPATHS_H
#define BASE_KWPATHS_H

#include <QString>

#include "base/KWExport.h"

// "/" separators, no trailing one.
KW_EXPORT QString getInstallPath();
// "/usr" for a file of a program that was installed there; "" for one of a build folder.
KW_EXPORT QString installPrefix(const QString &file);
// Neither tested nor made.
KW_EXPORT QString getUserDataPath();
// A settings file of the platform in the user's copy. That goes with the installed one, but for what he has
// set.
KW_EXPORT QString userCfgFile(const QString &name);
// A program of the installation by its bare name; "" when missing.
KW_EXPORT QString getProgramPath(const QString &name);
KW_EXPORT QString pathBelow(const QString &folder, const QString &name); // the name may begin with "/"
// A folder for sockets that this user alone can enter, made when missing; "" when it cannot be trusted.
KW_EXPORT QString privateRuntimePath();

#endif
