/*
 * Walks the directories of a TIFF by hand and derives a ratio for each from its two resolution
 * entries. The helper reads a value that lies elsewhere in the file and then puts the position
 * back, so that the walk goes on at the next entry.
 */
#include "document/image/TiffPixels.h"

#include <QDataStream>

static double resolutionAt(QIODevice *device, QDataStream &stream, quint32 place)
{
    const qint64 back = device->pos();
    quint32 value = 0, divisor = 0;
    if (device->seek(place))
        stream >> value >> divisor;
    device->seek(back);
    return divisor ? double(value) / divisor : 0;
}

QVector<double> tiffPixelHeights(QIODevice *device)
{
    enum { XResolution = 282, YResolution = 283 };
    int left = 500000; // entries; frames may name each other in a circle
    QVector<double> heights;
    device->seek(0);
    const QByteArray sign = device->read(4);
    if (sign != QByteArray("II*\0", 4) && sign != QByteArray("MM\0*", 4))
        return heights;
    QDataStream stream(device);
    stream.setByteOrder(sign[0] == 'I' ? QDataStream::LittleEndian : QDataStream::BigEndian);
    quint32 directory = 0;
    stream >> directory;
    while (left > 0 && directory && device->seek(directory)) {
        quint16 entries = 0;
        stream >> entries;
        // The extra one counts the directory itself: without it, empty directories that name each
        // other would never use up the limit.
        left -= entries + 1;
        double x = 0, y = 0;
        for (int i = 0; i < entries && stream.status() == QDataStream::Ok; ++i) {
            quint16 tag = 0, type = 0;
            quint32 count = 0, place = 0;
            stream >> tag >> type >> count >> place;
            if (tag == XResolution || tag == YResolution)
                (tag == XResolution ? x : y) = resolutionAt(device, stream, place);
        }
        const double height = y > 0 ? x / y : 0;
        // 204 dots across and 98 down give about 2.08; a missing or absurd ratio counts as square.
        heights.append(height > 0.2 && height < 5 ? height : 1);
        directory = 0;
        stream >> directory;
    }
    return heights;
}
