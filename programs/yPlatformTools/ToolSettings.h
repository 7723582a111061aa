// Settings of the platform's installation, the same for all its users.
#ifndef PROGRAMS_YPLATFORMTOOLS_TOOLSETTINGS_H
#define PROGRAMS_YPLATFORMTOOLS_TOOLSETTINGS_H

#include "base/KWXmlConfig.h"

QString installedSetting(const char *section, const char *key);
// A picture that a setting names, below the installation's folder; null when there is none.
class QPixmap;
QPixmap installedPicture(const char *section, const char *key);

#endif
