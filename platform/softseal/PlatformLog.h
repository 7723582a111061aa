// The platform's own log, which all its programs share. No secret goes into it.
#ifndef PLATFORM_SOFTSEAL_PLATFORMLOG_H
#define PLATFORM_SOFTSEAL_PLATFORMLOG_H

#include <QByteArray>

#include "base/KWExport.h"

KW_EXPORT void writePlatformLog(const QByteArray &line);

#endif
