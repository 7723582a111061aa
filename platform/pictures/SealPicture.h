// Draws the round seal of an organisation, and measures pictures that serve as seals.
#ifndef PLATFORM_PICTURES_SEALPICTURE_H
#define PLATFORM_PICTURES_SEALPICTURE_H

#include <QImage>

#include "base/KWExport.h"

// Red ring and star, the name along the upper arc, transparent ground. Needs a QGuiApplication.
KW_EXPORT QImage drawSeal(const QString &name);

// In millimetres; false when it is no picture that can be shown. Found by its name (softseal/Neighbour.h).
extern "C" KW_EXPORT bool sizeOfPng(const QByteArray &png, int *width, int *height);

#endif
