/*
 * Wraps one picture file that the engine has open and turns its pixels into a QImage. One of the
 * open methods comes first; until then look and read give empty results. read unpacks the pixels,
 * copies them through imageOf, turns them if asked and fits them to the size that look reports, so
 * both agree on every picture.
 */
#include "document/image/EnginePicture.h"

#include <utility>

#include <QTransform>

#include "base/PictureFile.h"

bool EnginePicture::openFile(const QString &path)
{
    close();
    return kwEngine()->open_document(path.toUtf8().constData(), &m_file, 0) == KWPW_OK;
}

bool EnginePicture::openBytes(const QByteArray &file)
{
    close();
    return kwEngine()->open_picture(file.constData(), file.size(), &m_file) == KWPW_OK;
}

void EnginePicture::close()
{
    // The member is cleared along with the closing, so closing again, as the destructor does, has
    // no effect.
    if (m_file)
        kwEngine()->close_document(std::exchange(m_file, nullptr));
}

int EnginePicture::count() const { return m_file ? kwEngine()->count_pages(m_file) : 0; }

QString EnginePicture::damage() const
{
    return m_file ? QString::fromUtf8(kwEngine()->document_get_damage(m_file)) : QString();
}

// With 0 as the first number of the matrix, x depends on y alone: a quarter turn, which swaps
// width and height.
static bool liesOnSide(const kwpw_picture_look &look) { return look.turn[0] == 0; }

PictureLook EnginePicture::look(int number, bool upright) const
{
    kwpw_picture_look look;
    if (!m_file || kwEngine()->picture_get_look(m_file, number, &look) != KWPW_OK)
        return {};
    const PictureLook seen = { QSize(look.across, look.down),
        QSizeF(double(look.width), double(look.height)) };
    // The engine's size is that of the upright picture. Only the unturned view of one on its side
    // swaps it back: 3000 by 4000 becomes 4000 by 3000.
    return upright || !liesOnSide(look) ? seen
                                        : PictureLook{ seen.pixels.transposed(), seen.size.transposed() };
}

// Gray or red, green and blue, with what shines through last.
static QImage imageOf(const unsigned char *samples, int width, int height, int components)
{
    static const QImage::Format formats[] = { QImage::Format_Grayscale8, QImage::Format_Invalid,
        QImage::Format_RGB888, QImage::Format_RGBA8888_Premultiplied };
    if (!samples || components < 1 || components > 4)
        return QImage();
    if (components != 2) {
        // Borrows the samples, with rows of width * components bytes and no padding. The copy or
        // conversion below makes the result independent of them, which read needs, as it drops the
        // pixmap next.
        const QImage pixels(samples, width, height, width * components, formats[components - 1]);
        return components == 1
            ? pixels.copy()
            : pixels.convertToFormat(
                components == 3 ? QImage::Format_RGB32 : QImage::Format_ARGB32_Premultiplied);
    }
    // Gray with transparency is the case without an entry in the table, so it is put together by
    // hand. The gray goes in unchanged, as already multiplied by its alpha.
    QImage image(width, height, QImage::Format_ARGB32_Premultiplied);
    // Asks the image for its height, which is 0 if it could not be allocated; then nothing is
    // written.
    for (int y = 0; y < image.height(); ++y) {
        QRgb *to = reinterpret_cast<QRgb *>(image.scanLine(y));
        for (int x = 0; x < width; ++x, samples += 2)
            to[x] = qRgba(samples[0], samples[0], samples[0], samples[1]);
    }
    return image;
}

QImage EnginePicture::read(int number, bool upright) const
{
    const kwpw_ops *engine = kwEngine();
    kwpw_picture_look look;
    kwpw_pixmap *pixels = nullptr;
    // The size is tested before the pixels are fetched, so a picture of a refused size is never
    // unpacked.
    if (!m_file || engine->picture_get_look(m_file, number, &look) != KWPW_OK
        || !isPictureSize(QSize(look.across, look.down))
        || engine->picture_get_pixels(m_file, number, &pixels) != KWPW_OK)
        return QImage();
    QImage image = imageOf(engine->pixmap_get_samples(pixels), engine->pixmap_get_width(pixels),
        engine->pixmap_get_height(pixels), engine->pixmap_get_components(pixels));
    engine->drop_pixmap(m_file, pixels);
    if (upright) {
        QTransform turn(
            double(look.turn[0]), double(look.turn[1]), double(look.turn[2]), double(look.turn[3]), 0, 0);
        // A negative determinant means that the matrix also mirrors. The flip is done here and
        // taken out of the matrix, which leaves a plain turn: -1, 0, 0, 1 becomes the identity.
        if (turn.determinant() < 0) {
            image = image.mirrored(true, false);
            turn = QTransform::fromScale(-1, 1) * turn;
        }
        image = image.transformed(turn);
    }
    // The local variable hides the method, hence `this`.
    const QSize seen = this->look(number, upright).pixels;
    return image.isNull() || image.size() == seen
        ? image
        : image.scaled(seen, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
}

// `look` must point to something, `image` may be null. If the file cannot be opened, both keep
// what they held.
void readEnginePicture(const QByteArray &file, bool upright, PictureLook *look, QImage *image)
{
    EnginePicture picture;
    if (!picture.openBytes(file))
        return;
    *look = picture.look(1, upright);
    if (image)
        *image = picture.read(1, upright);
}
