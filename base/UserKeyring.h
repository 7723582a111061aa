// Secrets that the user's programs share until his last process ends. They lie in the kernel, never in a
// file.
#ifndef BASE_USERKEYRING_H
#define BASE_USERKEYRING_H

#include <QByteArray>

#include "base/KWExport.h"

KW_EXPORT QByteArray readSecret(const QByteArray &name);                     // empty when unknown
KW_EXPORT bool keepSecret(const QByteArray &name, const QByteArray &secret); // an empty one is forgotten

#endif
