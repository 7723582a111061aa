// Draws the round seal of an organisation.
#ifndef PLATFORM_SOFTSEAL_SEALPICTURE_H
#define PLATFORM_SOFTSEAL_SEALPICTURE_H

#include <QImage>

#include "base/KWExport.h"

// Red ring and star, the name along the upper arc, transparent ground. Needs a QGuiApplication.
KW_EXPORT QImage drawSeal(const QString &name);

#endif
