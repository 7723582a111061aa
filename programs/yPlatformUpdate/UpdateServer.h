// Requests to an update server: JSON texts, enciphered with a key that the server shares.
#ifndef PROGRAMS_YPLATFORMUPDATE_UPDATESERVER_H
#define PROGRAMS_YPLATFORMUPDATE_UPDATESERVER_H

#include <QByteArray>

class ILocalHostNetPlugin;
class QString;

// The platform's network plug-in; null when the installation lacks it.
ILocalHostNetPlugin *GetLocalHostNetPlugin();

// Empty when the key has not 16 bytes, or the bytes were not made with it.
QByteArray encipher(const QByteArray &key, const QByteArray &text);
QByteArray decipher(const QByteArray &key, const QByteArray &bytes);

// The answer as it came; empty without one.
QByteArray PostrequestUrl(const QString &url, const QByteArray &body);

#endif
