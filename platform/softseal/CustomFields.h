// Fields that callers set by name, for the whole process.
#ifndef PLATFORM_SOFTSEAL_CUSTOMFIELDS_H
#define PLATFORM_SOFTSEAL_CUSTOMFIELDS_H

#include <QByteArray>

#include "base/KWExport.h"

KW_EXPORT QByteArray customField(const QByteArray &name);
KW_EXPORT void setCustomField(const QByteArray &name, const QByteArray &value);

#endif
