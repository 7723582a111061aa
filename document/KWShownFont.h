#ifndef DOCUMENT_KWSHOWNFONT_H
#define DOCUMENT_KWSHOWNFONT_H

#include <QFont>

#include "base/KWExport.h"

// The same font in the family that documents are shown in where they name its family: that may not be
// installed, and Qt would take another one in its place.
KW_EXPORT QFont shownFont(QFont font);

#endif
