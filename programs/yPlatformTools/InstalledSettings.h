// What the installation settles for all its users; their own copy of the file is userCfgFile().
#ifndef PROGRAMS_YPLATFORMTOOLS_INSTALLEDSETTINGS_H
#define PROGRAMS_YPLATFORMTOOLS_INSTALLEDSETTINGS_H

#include <QPixmap>
#include <QString>

// All are empty without the setting.
QString installedSetting(const char *section, const char *key);
QString installedAttribute(const char *section, const char *key, const char *attribute);
QPixmap installedPicture(const char *section, const char *key); // named below the installation's folder
QString readPlatformVersion();

void openWebAddress(const QString &address); // in the browser; a bare name means https

#endif
