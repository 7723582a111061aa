// Who reads the pictures of this process: the document engine where one is loaded, which knows all colours.
// Others go through PictureFile.h.
#ifndef BASE_PICTUREREADER_H
#define BASE_PICTUREREADER_H

#include <QByteArray>
#include <QSize>

#include "base/KWExport.h"

class QImage;

// A picture as it is to be seen: upright, and with pixels as wide as they are high.
struct PictureLook {
    QSize pixels;
    QSizeF size; // px, as large as it is on paper
};

// Leaves the look empty, or the image null, when the file cannot be read; who wants no image gives none.
// `upright`: turned as its camera noted.
using PictureReader = void (*)(const QByteArray &file, bool upright, PictureLook *look, QImage *image);
KW_EXPORT PictureReader pictureReader(); // null: Qt reads them
KW_EXPORT void setPictureReader(PictureReader reader);

#endif
