#ifndef DOCUMENT_IMAGE_TIFFPIXELS_H
#define DOCUMENT_IMAGE_TIFFPIXELS_H

#include <QIODevice>
#include <QVector>

// How high a pixel is in each frame of a TIFF file, compared with its width: those of a fax are twice as
// high. Empty for other files. QImageReader tells it only with the decoded frame.
QVector<double> tiffPixelHeights(QIODevice *device);

#endif
