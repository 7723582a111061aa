// What a picture file says of itself before it is read.
#ifndef UI_EDIT_PICTUREFILE_H
#define UI_EDIT_PICTUREFILE_H

#include <QImageReader>

// As it is to be seen: cameras turn a picture by a note in its file. Empty when it cannot be read.
inline QSize pictureSize(const QString &path)
{
    const QImageReader reader(path);
    const bool lies = reader.transformation() & QImageIOHandler::TransformationRotate90;
    return lies ? reader.size().transposed() : reader.size();
}

#endif
