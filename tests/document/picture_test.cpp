// Pictures as documents.
#include <QBuffer>
#include <QImageReader>
#include <QImageWriter>
#include <QPainter>
#include <QtMath>
#include <gtest/gtest.h>

#include "base/PictureFile.h"
#include "tests/document/test_host.h"

namespace {

// Writes the bytes to a test file, opens that and closes the document again when the object goes.
// A refused file leaves `document` null, so tests of a refusal look at the member itself; the
// arrow checks nothing. As a temporary it lives to the end of the statement, long enough for one
// call.
struct OpenPicture {
    OpenPicture(const QString &name, const QByteArray &file)
        : document(docManager()->open(writeTestFile(name, file), nullptr))
    {
    }
    ~OpenPicture()
    {
        if (document)
            docManager()->close(document);
    }
    IKWDocument *operator->() const { return document; }

    IKWDocument *document;
};

// A chess board with a red corner at its top left.
QImage board(int width, int height, int field)
{
    QImage image(width, height, QImage::Format_RGB32);
    // The red field is asked for first, as its sum of 0 is even and would make it white. With
    // fields of 7, the pixel (8, 3) has 1 + 0, which is odd, so it is black.
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            image.setPixelColor(x, y,
                x < field && y < field            ? Qt::red
                    : (x / field + y / field) % 2 ? Qt::black
                                                  : Qt::white);
    return image;
}

// In JPEG and TIFF, `turned` goes beside the pixels, which are stored as they are: a board of 64
// by 32 with a quarter turn is to be shown as 32 by 64.
QByteArray fileOf(const QImage &image, const char *format, QImageIOHandler::Transformations turned = {})
{
    QByteArray bytes;
    QBuffer buffer(&bytes);
    QImageWriter writer(&buffer, format);
    writer.setTransformation(turned);
    writer.setQuality(100);
    EXPECT_TRUE(writer.write(image)) << format;
    return bytes;
}

// A page each, with pixels of one colour from a palette.
QByteArray tiffOf(const QVector<QSize> &sizes)
{
    // The length is given because the text holds a zero byte, where the array would otherwise end.
    // "II" announces numbers with their lowest byte first, the order in which `put` writes them.
    QByteArray file("II*\0", 4);
    const auto put = [&](int bytes, quint32 number) {
        for (int i = 0; i < bytes; ++i)
            file += char(number >> 8 * i);
    };
    put(4, 8);
    for (int page = 0; page < sizes.size(); ++page) {
        const QSize size = sizes[page];
        const quint32 length = quint32(size.width() * size.height() % 1000003); // a lie of the huge one
        // Offsets count from the start of the file, so they are worked out before the directory is
        // written. For the first page it starts at 8: the palette is at 8 + 2 + 108 + 4 = 122 and
        // the pixels at 122 + 1536 = 1658.
        const quint32 entries = 9, palette = quint32(file.size()) + 2 + entries * 12 + 4,
                      pixels = palette + 3 * 256 * 2;
        const struct {
            quint32 tag, type, count, value;
        } fields[entries] = { { 256, 4, 1, quint32(size.width()) }, { 257, 4, 1, quint32(size.height()) },
            { 258, 3, 1, 8 }, { 259, 3, 1, 1 }, { 262, 3, 1, 3 }, { 273, 4, 1, pixels },
            { 278, 4, 1, quint32(size.height()) }, { 279, 4, 1, length }, { 320, 3, 3 * 256, palette } };
        put(2, entries);
        for (const auto &field : fields) {
            put(2, field.tag);
            put(2, field.type);
            put(4, field.count);
            put(4, field.value);
        }
        // Where the next directory starts, right behind this page's pixels; 0 ends the chain. A
        // first page of 30 by 20 has 600 bytes, so the second directory is at 1658 + 600 = 2258.
        put(4, page + 1 < sizes.size() ? pixels + length : 0);
        // The palette holds all its reds, then all greens, then all blues, two bytes each.
        for (int color = 0; color < 3; ++color) // colour 1 is red, 2 green, 3 blue
            for (int index = 0; index < 256; ++index)
                put(2, index == color + 1 ? 0xffff : 0);
        // One byte a pixel, the same throughout: the first page is all 1 and so red, the second
        // all 2 and so green.
        file += QByteArray(int(length), char(page + 1));
    }
    return file;
}

// Black has a red of 0, white and the red corner have 255, so this measures where the black fields
// lie. `b` must be at least as large as `a`, which the caller asserts first.
double difference(const QImage &a, const QImage &b) // 0 to 255; the mean of the red
{
    qint64 sum = 0;
    for (int y = 0; y < a.height(); ++y)
        for (int x = 0; x < a.width(); ++x)
            sum += qAbs(qRed(a.pixel(x, y)) - qRed(b.pixel(x, y)));
    return double(sum) / a.width() / a.height();
}

} // namespace

// The view puts pages together from parts, at every zoom and turn.
TEST(Pictures, PartsFitTogether)
{
    OpenPicture picture("board.png", fileOf(board(331, 203, 7), "png"));
    for (int degrees : { 0, 90, 180, 270 }) {
        picture->setRotate(degrees);
        for (double zoom : { 0.1, 0.33, 0.7, 1.0, 2.5, 5.3 }) {
            const QImage whole = picture->getPageImage(1, QRectF(), float(zoom));
            const QSizeF size = QSizeF(degrees % 180 ? QSize(203, 331) : QSize(331, 203)) * zoom;
            // A started pixel counts as a whole one: 331 * 0.1 = 33.1 gives 34. The hundredth
            // keeps a tiny excess from rounding from asking for one more.
            EXPECT_EQ(whole.size(), QSize(qCeil(size.width() - 0.01), qCeil(size.height() - 0.01)));
            const QRect part(whole.width() / 3, whole.height() / 4, whole.width() / 2, whole.height() / 2);
            // Leads from the pixels of the turned, zoomed view back to the page as it lies at no
            // turn and zoom 1, in which areas are given.
            QTransform back;
            back.rotate(-degrees);
            back.scale(1 / zoom, 1 / zoom);
            // A quarter pixel less on each side, which rounding outwards brings back: 11.25 to
            // 27.75 becomes 11 to 28. On the exact edges an error in the last digit could add a
            // row.
            QRectF area = back.mapRect(QRectF(part).adjusted(0.25, 0.25, -0.25, -0.25));
            // Turning about the origin moves the page off it: at 90 degrees and zoom 1 it covers y
            // from -203 to 0. Taking its corner away puts the area back on the page.
            const QRectF all = back.mapRect(QRectF(QPointF(), size));
            area.translate(-all.topLeft());
            const QImage drawn = picture->getPageImage(1, area, float(zoom));
            ASSERT_EQ(drawn.size(), part.size()) << degrees << ' ' << zoom;
            EXPECT_LT(difference(drawn, whole.copy(part)), 3) << degrees << ' ' << zoom;
        }
    }
}

TEST(Pictures, CanBeConvertedWhileOpen)
{
    OpenPicture picture("open.png", fileOf(board(20, 20, 5), "png"));
    EXPECT_TRUE(docManager()->mayExport(picture->localFilePath()));
    EXPECT_FALSE(picture->grants(KWRight::Edits));
}

TEST(Pictures, AFarZoomDrawsOnlyWhatIsAskedFor)
{
    OpenPicture picture("large.png", fileOf(board(1000, 750, 25), "png"));
    // At zoom 64 the area runs from 6080.64 to 6719.36 across, widened to 6080 and 6720, so 640
    // pixels. The whole picture would have 64000 by 48000.
    const QImage drawn = picture->getPageImage(1, QRectF(95.01, 100, 9.98, 5), 64);
    EXPECT_EQ(drawn.size(), QSize(640, 320));
    // Pixel 100 is at (6080 + 100) / 64 = 96.6 across and 101.6 down, in fields 3 and 4: odd, so
    // black. Pixel 500 is at 102.8, in field 4: even, so white.
    EXPECT_EQ(drawn.pixelColor(100, 100), Qt::black);
    EXPECT_EQ(drawn.pixelColor(500, 100), Qt::white);
}

TEST(Pictures, PhotosStandUpright)
{
    for (auto turned : { QImageIOHandler::TransformationRotate90, QImageIOHandler::TransformationRotate270,
             QImageIOHandler::TransformationRotate180 }) {
        const QByteArray photo = fileOf(board(64, 32, 16), "jpeg", turned);
        OpenPicture picture("photo.jpg", photo);
        // The flags of a turn by 270 degrees include those of 90, so this holds for both quarter
        // turns and not for 180.
        const bool across = turned & QImageIOHandler::TransformationRotate90;
        EXPECT_EQ(picture->pageSize(1), across ? QSize(32, 64) : QSize(64, 32));
        const QImage seen = picture->getPageImage(1, QRectF());
        EXPECT_EQ(seen.size(), picture->pageSize(1));
        EXPECT_EQ(pictureInFile(writeTestFile("stamp.jpg", photo)).size(), seen.size());
        // Where the red corner has gone: top right at 90 degrees, bottom left at 270, bottom right
        // at 180. Four pixels inwards is well within its 16.
        const QPoint corner(turned == QImageIOHandler::TransformationRotate270 ? 4 : seen.width() - 5,
            turned == QImageIOHandler::TransformationRotate90 ? 4 : seen.height() - 5);
        EXPECT_GT(seen.pixelColor(corner).saturation(), 200) << turned;
    }
}

TEST(Pictures, ShowTheColoursOfTheirProfile)
{
    for (const QImage::Format format :
        { QImage::Format_RGB32, QImage::Format_Indexed8, QImage::Format_Mono }) {
        QImage image(8, 8, format);
        // Both entries are alike, so that the picture has one colour whichever index is stored.
        if (format != QImage::Format_RGB32)
            image.setColorTable({ qRgb(100, 200, 100), qRgb(100, 200, 100) });
        image.fill(format == QImage::Format_RGB32 ? qRgb(100, 200, 100) : 1);
        image.setColorSpace(QColorSpace::AdobeRgb);
        OpenPicture picture("screen.png", fileOf(image, "png"));
        const QColor seen = picture->getPageImage(1, QRectF()).pixelColor(4, 4);
        // Shown without regard to the profile, red would still be 100.
        EXPECT_LT(seen.red(), 50) << format << ": greener than any screen's green of those numbers";
        EXPECT_GT(seen.green(), 195) << format;
    }
}

TEST(Pictures, AreAsLargeOnPaperAsTheirFilesSay)
{
    QImage scan = board(600, 300, 20);
    // 11811 dots in a metre are 11811 * 0.0254 = 300 in an inch.
    scan.setDotsPerMeterX(11811);
    scan.setDotsPerMeterY(11811);
    for (const char *format : { "png", "jpg", "bmp", "tiff" })
        EXPECT_NEAR(OpenPicture(QString("scan.") + format, fileOf(scan, format))->pixelsPerInch(1), 300, 0.5)
            << format;
    QByteArray gif = QByteArray::fromBase64("R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7");
    // GIF has no place for a resolution; such a page counts as 96 pixels in an inch.
    EXPECT_NEAR(OpenPicture("none.gif", gif)->pixelsPerInch(1), 96, 0.01);
}

TEST(Pictures, ATiffHasSeveralPages)
{
    OpenPicture picture("pages.tif", tiffOf({ { 30, 20 }, { 20, 40 }, { 200000, 200000 }, { 10, 10 } }));
    ASSERT_EQ(picture->pageCount(), 4);
    EXPECT_EQ(picture->pageSize(2), QSize(20, 40));
    EXPECT_EQ(picture->getPageImage(2, QRectF()).pixelColor(5, 5), Qt::green);
    EXPECT_EQ(picture->getPageImage(1, QRectF()).pixelColor(5, 5), Qt::red);
    // Only this page is refused: it still counts among the four, and the one behind it can be
    // drawn.
    EXPECT_TRUE(picture->getPageImage(3, QRectF()).isNull()) << "would fill the memory";
    EXPECT_EQ(picture->getPageImage(4, QRectF()).size(), QSize(10, 10));
}

TEST(Pictures, FaxesHaveTheirTrueHeight)
{
    QImage page(204, 98, QImage::Format_Mono); // an inch each way
    page.fill(1);
    for (int x = 0; x < 204; ++x)
        page.setPixel(x, 10, 0);
    // About 204 dots in an inch across but 98 down, so the page has to be stretched to 98 * 8031 /
    // 3858 = 204 rows.
    page.setDotsPerMeterX(8031);
    page.setDotsPerMeterY(3858);
    for (auto turned : { QImageIOHandler::TransformationNone, QImageIOHandler::TransformationRotate90 }) {
        OpenPicture fax("fax.tif", fileOf(page, "tiff", turned));
        EXPECT_EQ(fax->pageSize(1), QSize(204, 204));
        const QImage seen = fax->getPageImage(1, QRectF());
        EXPECT_EQ(seen.size(), QSize(204, 204));
        // The black line of row 10 comes to lie at 10 * 2.08, about row 21. A quarter turn makes
        // it a column counted from the right: 203 - 21 = 182.
        EXPECT_LT(qGray(turned ? seen.pixel(182, 50) : seen.pixel(50, 21)), 128);
    }
}

TEST(Pictures, FollowNoNamesWhateverTheyAreCalled)
{
    const QString secret = writeTestFile("secret.png", fileOf(board(40, 40, 40), "png"));
    const QByteArray drawing = "<svg xmlns=\"http://www.w3.org/2000/svg\" "
                               "xmlns:xlink=\"http://www.w3.org/1999/"
                               "xlink\" width=\"40\" height=\"40\"><image width=\"40\" height=\"40\" "
                               "xlink:href=\""
        + secret.toUtf8() + "\"/></svg>";
    // Without this, the refusals below could merely mean that drawings cannot be read at all.
    ASSERT_FALSE(QImage::fromData(drawing).isNull()) << "this is what Qt would do";
    EXPECT_FALSE(OpenPicture("photo.jpg", drawing).document);
    EXPECT_TRUE(pictureOf(drawing).isNull());
    // This file never ends, so reading it to its end would not come back.
    EXPECT_TRUE(pictureInFile("/dev/zero").isNull());
    // The other way round: the content decides, so a picture with a drawing's name is still read.
    for (const char *format : { "png", "jpg", "bmp", "tiff" })
        EXPECT_EQ(pictureInFile(writeTestFile("any.svg", fileOf(board(9, 9, 3), format))).size(), QSize(9, 9))
            << format;
}

TEST(Pictures, ThatEndEarlySaySo)
{
    const QByteArray photo = fileOf(board(300, 300, 20), "jpg");
    for (const bool half : { false, true }) {
        const OpenPicture picture("half.jpg", half ? photo.left(photo.size() / 2) : photo);
        EXPECT_FALSE(picture->getPageImage(1, QRectF()).isNull());
        // The whole photo is the counterpart: it must not be reported. The question comes after
        // drawing, when the data has been decoded.
        EXPECT_EQ(picture->damage().isEmpty(), !half);
    }
}

TEST(Pictures, SmallHugeAndDamagedOnes)
{
    OpenPicture pixel("pixel.png", fileOf(board(1, 1, 1), "png"));
    // A tenth of a pixel still gives one, not an empty image.
    EXPECT_EQ(pixel->getPageImage(1, QRectF(), 0.1f).size(), QSize(1, 1));
    EXPECT_EQ(pixel->getPageImage(1, QRectF(), 64).pixelColor(32, 32), Qt::red);

    QByteArray huge = fileOf(board(8, 8, 4), "bmp");
    const QByteArray side("\x60\xEA\0\0", 4); // 60000
    // Width and height stand at byte 18 of a BMP, four bytes each. The file stays as short as it
    // was and is refused at opening.
    huge.replace(18, 8, side + side);
    EXPECT_FALSE(OpenPicture("huge.bmp", huge).document);

    const QByteArray file = fileOf(board(400, 400, 10), "png");
    OpenPicture half("half.png", file.left(file.size() / 2));
    ASSERT_TRUE(half.document);
    // Drawing only has to come back; what the image holds is left open.
    half->getPageImage(1, QRectF());
}
