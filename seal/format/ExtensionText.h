// The extensions of a certificate as texts to be shown.
#ifndef SEAL_FORMAT_EXTENSIONTEXT_H
#define SEAL_FORMAT_EXTENSIONTEXT_H

#include <string>

#include <QByteArray>

// False when the extension has no text of its own.
bool formatExtension(const std::string &oid, const QByteArray &value, std::string *text);
std::string lastText(const QByteArray &value); // the last value in it

#endif
