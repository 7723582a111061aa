// What the login keeps for the next one, and for the seal panels.
#ifndef PROGRAMS_YUSERLOGIN_LOGINSETTINGS_H
#define PROGRAMS_YUSERLOGIN_LOGINSETTINGS_H

#include <QString>

QString loginSetting(const char *key); // of the login alone
void keepLoginSetting(const char *key, const QString &value);
QString platformSetting(const char *key); // of the whole platform
void keepPlatformSetting(const char *key, const QString &value);

#endif
