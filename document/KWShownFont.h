#ifndef DOCUMENT_KWSHOWNFONT_H
#define DOCUMENT_KWSHOWNFONT_H

#include <QFont>

#include "base/KWExport.h"

// The same font in the family that documents are shown in where they name its family: that may not be
// installed, and Qt would take another one in its place. `character`: in the family that shows this one.
KW_EXPORT QFont shownFont(QFont font, uint character = 0);
// On a system without a Chinese font every text of the windows were boxes: then they get the engine's own.
KW_EXPORT void lendChineseFont();
// Whether documents give its Latin letters half the room of a Chinese character, whatever the shown font has.
KW_EXPORT bool hasHalfLetters(const QString &family);
// The room of a character there, where a Chinese one has 1; 0: that of the shown font.
KW_EXPORT double letterRoom(uint character);
// Whether the letters around it change it, or it is read from the right: their font has to place them.
KW_EXPORT bool changesShape(uint character);
KW_EXPORT bool changesShape(const QString &text); // any of its characters

#endif
