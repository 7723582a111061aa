// Objects of a page, edited in place: what the page shows afterwards, and after saving.
#include <QBuffer>
#include <QImageWriter>
#include <gtest/gtest.h>

#include "base/PictureFile.h"
#include "document/IKWDocCustomTag.h"
#include "document/IKWDocCustomTagManager.h"
#include "document/IKWDocObjectManager.h"
#include "document/IKWDocTextManager.h"
#include "tests/document/sample_files.h"
#include "tests/document/test_host.h"

// Each test gets a freshly written file of one page with two lines of text, opened before it and
// closed after it. Pages count from 1, objects on a page from 0.
class PageObjects : public testing::Test {
protected:
    void SetUp() override
    {
        path = writeTestFile("objects.ofd", ofdOf({ "one line\nanother" }));
        open();
    }
    void TearDown() override { docManager()->close(document); }
    void open()
    {
        document = docManager()->open(path, nullptr);
        ASSERT_TRUE(document);
        objects = document->objectManager();
        ASSERT_TRUE(objects);
    }
    // Replaces document and objects, so an object, a tag or an index taken before the call must be
    // looked up again afterwards.
    void saveAndOpenAgain()
    {
        ASSERT_TRUE(document->save()) << document->lastError().toStdString();
        docManager()->close(document);
        open();
    }
    QRgb pixel(int x, int y) { return document->getPageImage(1, QRectF(x, y, 1, 1)).pixel(0, 0); }
    // Joins the characters in the order of getText and adds no line breaks between them.
    std::string pageText()
    {
        QString text;
        for (const stTextChar &character : document->textManager()->getText(1))
            text += QChar(character.code);
        return text.toStdString();
    }
    // Gives the first match or -1. Changes to the page may shift the indexes, hence the tests ask
    // anew.
    int indexOfType(int type)
    {
        for (int i = 0; i < objects->objectCount(1); ++i)
            if (objects->objectType(1, i) == type)
                return i;
        return -1;
    }

    QString path;
    IKWDocument *document = nullptr;
    IKWDocObjectManager *objects = nullptr;
};

TEST_F(PageObjects, ChangeTheirLookAndPlace)
{
    // An index past the end gives type 3, a null rectangle and a result other than 0, and leaves
    // the document unmodified.
    EXPECT_EQ(objects->objectType(1, 99), 3);
    EXPECT_TRUE(objects->objectRect(1, 99).isNull());
    EXPECT_NE(objects->moveObject(1, 99, QRectF(5, 5, 0, 0)), 0);
    EXPECT_FALSE(document->isModified());

    const int square = indexOfType(2);
    ASSERT_GE(square, 0);
    EXPECT_EQ(objects->objectRect(1, square).toAlignedRect().width(), 46);
    auto *object = objects->objectAt(1, 10, 10);
    ASSERT_TRUE(object);
    EXPECT_EQ(objects->objectProperty(object, 1).value<QColor>(), QColor(255, 0, 0));
    EXPECT_TRUE(objects->setObjectProperty(object, 1, QColor(0, 128, 0)));
    EXPECT_EQ(pixel(10, 10), qRgb(0, 128, 0));
    EXPECT_FALSE(objects->setObjectProperty(object, 3, 1.5));
    EXPECT_FALSE(objects->setObjectProperty(object, 9, QVariantList({ 0, 5 })));
    // Here 0 means success, unlike in the calls that answer with true. The empty size does not
    // shrink the square: (310, 410), 10 px inside the new corner, is green after reopening.
    EXPECT_EQ(objects->moveObject(1, square, QRectF(300, 400, 0, 0)), 0);
    saveAndOpenAgain();
    EXPECT_EQ(pixel(10, 10), 0xffffffff);
    EXPECT_EQ(pixel(310, 410), qRgb(0, 128, 0));

    // A hidden object stays in the list, so indexOfType still finds it for clearObject, which does
    // take it out.
    EXPECT_TRUE(objects->setObjectVisible(1, indexOfType(2), false));
    EXPECT_EQ(pixel(310, 410), 0xffffffff);
    EXPECT_TRUE(objects->clearObject(1, indexOfType(2)));
    EXPECT_EQ(indexOfType(2), -1);
}

TEST_F(PageObjects, AreAddedAsShapesAndPictures)
{
    const int before = objects->objectCount(1);
    EXPECT_EQ(objects->addShape({ { 50, 50 }, { 50, 50 } }, 1, 39), -1);
    EXPECT_EQ(objects->addShape({ { 50, 50 }, { 90, 90 } }, 1, 7), -1);
    EXPECT_EQ(objects->objectCount(1), before);
    EXPECT_GT(objects->addShape({ { 200, 300 }, { 300, 350 } }, 1, 39), 0);
    // The first point is the centre, the second lies on the circle: 30 across and 40 down make 50,
    // so the line crosses (450, 500) and (500, 550).
    EXPECT_GT(objects->addShape({ { 500, 500 }, { 530, 540 } }, 1, 40), 0); // radius 50
    // The upper edge is dark and the middle white, so the outline alone is drawn. A thin line need
    // not fill a pixel, hence a limit for grey instead of black.
    EXPECT_LT(qGray(pixel(250, 300)), 200);
    EXPECT_EQ(pixel(250, 325), 0xffffffff);
    EXPECT_LT(qGray(pixel(450, 500)), 200);
    EXPECT_LT(qGray(pixel(500, 550)), 200);

    QImage picture(40, 30, QImage::Format_RGB32);
    picture.fill(Qt::blue);
    const QString blue = testFile("blue.png"), green = testFile("green.png");
    picture.save(blue);
    picture.fill(Qt::green);
    picture.save(green);
    EXPECT_FALSE(objects->addImage({ 100, 700 }, 1, testFile("missing.png"), 40, 30));
    // 400 x 300 is shrunk to that width and keeps its proportions: 100 x 75, from y 700 to 775. So
    // 735 is blue and 785 is still paper.
    EXPECT_TRUE(objects->addImage({ 694, 700 }, 1, blue, 400, 300)); // 100 px are left
    EXPECT_EQ(pixel(744, 735), 0xff0000ff);
    EXPECT_EQ(pixel(744, 785), 0xffffffff);
    auto *image = objects->objectAt(1, 744, 735);
    EXPECT_FALSE(objects->replaceImage(image, 1, testFile("missing.png"), 40, 30));
    EXPECT_EQ(pixel(744, 735), 0xff0000ff);
    // The new picture brings its own size: 80 px from 694 end at 774, so 790, covered until now,
    // is white again.
    EXPECT_TRUE(objects->replaceImage(image, 1, green, 80, 60));
    EXPECT_EQ(pixel(744, 735), 0xff00ff00);
    EXPECT_EQ(pixel(790, 735), 0xffffffff);
}

// The upper half is red, the lower one blue.
static QByteArray bmpOf(int bits, int head, bool fromTop, bool packed = false)
{
    const int side = 8, colours = bits > 8 ? 0 : 1 << bits;
    QByteArray pixels;
    for (int row = 0; row < side; ++row) {
        // BMP stores the bottom row first unless told otherwise, so without fromTop the first four
        // rows are the lower, blue half.
        const bool red = fromTop == (row < side / 2);
        // True colour is stored as blue, green, red. Otherwise the bytes hold palette indexes, 0
        // for red and the rest for blue: 0x11 is two pixels of colour 1 at 4 bits, one of colour
        // 17 at 8 bits.
        const QByteArray line = bits > 8 ? QByteArray(red ? "\0\0\xff" : "\xff\0\0", 3).repeated(side)
                                         : QByteArray(side * bits / 8,
                                             red             ? '\0'
                                                 : bits == 1 ? '\xff'
                                                             : '\x11');
        // A packed row is one run, 8 pixels of one value, and the pair 0 0 that ends the line.
        // Other rows are padded to a multiple of 4 bytes: 1 byte gets 3 more, 24 get none.
        if (packed)
            pixels += QByteArray(1, char(side))
                + (red              ? '\0'
                        : bits == 4 ? '\x11'
                                    : '\1')
                + QByteArray(2, '\0');
        else
            pixels += line + QByteArray((4 - line.size() % 4) % 4, '\0');
    }
    pixels += packed ? QByteArray("\0\1", 2) : QByteArray();
    QByteArray file("BM");
    const auto put = [&](int bytes, int number) {
        for (int i = 0; i < bytes; ++i)
            file += char(number >> 8 * i);
    };
    // The pixels follow both headers and the palette: with 1 bit and a head of 124 they start at
    // 14 + 124 + 4 * 2 = 146.
    const int start = 14 + head + 4 * colours;
    for (int number : { start + pixels.size(), 0, start, head, side, fromTop ? -side : side })
        put(4, number);
    put(2, 1);
    put(2, bits);
    for (int number : { packed ? (bits == 8 ? 1 : 2) : 0, pixels.size(), 3780, 3780, 0, 0 })
        put(4, number);
    // 54 bytes are written so far, just enough for a head of 40, the least allowed here. For a
    // longer one resize adds bytes of no defined value, so they are zeroed.
    file.resize(14 + head);
    std::fill(file.begin() + 54, file.end(), '\0');
    for (int i = 0; i < colours; ++i)
        put(4, i ? 0xff : 0xff0000);
    return file + pixels;
}

// In a window, on a page, and for whoever makes a seal or a stamp of them.
TEST_F(PageObjects, ShowPicturesAsAllOthersDo)
{
    const QByteArray ink = QByteArray::fromBase64( // cyan 0, magenta and yellow full
        "/9j/7gAOQWRvYmUAZAAAAAAA/9sAQwAbEhQXFBEbFxYXHhwbIChCKyglJShROj0wQmBVZWRfVV1baniZgWpxkHNbXYW1hpCeo6ut"
        "q2eAvMm6pseZqKuk/8AAFAgACAAIBEMRAE0RAFkRAEsRAP/EABQAAQAAAAAAAAAAAAAAAAAAAAb/xAAUEAEAAAAAAAAAAAAAAAAA"
        "AAAA/9oADgRDAE0AWQBLAAA/AEwyMkz/2Q==");
    QImage lying(8, 8, QImage::Format_RGB32); // its left becomes the top
    for (int y = 0; y < 8; ++y)
        for (int x = 0; x < 8; ++x)
            lying.setPixelColor(x, y, x < 4 ? Qt::red : Qt::blue);
    QByteArray photo;
    QBuffer buffer(&photo);
    QImageWriter writer(&buffer, "jpeg");
    writer.setTransformation(QImageIOHandler::TransformationRotate90);
    writer.setQuality(100);
    ASSERT_TRUE(writer.write(lying));
    const struct {
        const char *name;
        QByteArray file;
        bool hasBlue;
    } cases[] = { { "ink", ink, false }, { "lying photo", photo, true },
        { "BMP", bmpOf(24, 40, false), true }, { "BMP from the top", bmpOf(24, 40, true), true },
        { "BMP of bits", bmpOf(1, 124, false), true },
        { "BMP of bits from the top", bmpOf(1, 108, true), true },
        { "BMP of 16 colours", bmpOf(4, 124, false), true },
        { "packed BMP of 16 colours", bmpOf(4, 40, false, true), true },
        { "packed BMP", bmpOf(8, 124, false, true), true } };
    int x = 20;
    for (const auto &example : cases) {
        // The JPEG photo too is named picture.bmp, so the content has to decide how it is read.
        const QString path = writeTestFile("picture.bmp", example.file);
        ASSERT_TRUE(objects->addImage({ x, 600 }, 1, path, 40, 40)) << example.name;
        IKWDocument *window = docManager()->open(path, nullptr);
        ASSERT_TRUE(window) << example.name;
        const QImage shown = window->getPageImage(1, QRectF()), read = pictureOf(example.file);
        docManager()->close(window);
        const QColor wanted[] = { example.hasBlue ? QColor(Qt::red) : QColor(237, 28, 36),
            example.hasBlue ? QColor(Qt::blue) : QColor(237, 28, 36) };
        // Each half is looked at on the page, in the window and in the picture as read. Rows 1 and
        // 6 of 8 keep away from the border, where JPEG may mix the colours.
        for (int half = 0; half < 2; ++half)
            for (const QColor &seen : { QColor(pixel(x + 20, 610 + 20 * half)),
                     shown.pixelColor(4, 1 + 5 * half), read.pixelColor(4, 1 + 5 * half) })
                EXPECT_LT(std::abs(seen.red() - wanted[half].red())
                        + std::abs(seen.green() - wanted[half].green())
                        + std::abs(seen.blue() - wanted[half].blue()),
                    20)
                    << example.name << ' ' << half << ' ' << seen.name().toStdString();
        x += 50;
    }
    const PictureReader engine = pictureReader();
    // The tests after this one need the reader too. Until it is put back the checks are EXPECT,
    // which do not leave the test early.
    setPictureReader(nullptr); // as in programs without it
    EXPECT_TRUE(pictureOf(ink).isNull()) << "its colours would be others";
    EXPECT_FALSE(pictureOf(photo).isNull());
    setPictureReader(engine);
    // The pixels would start at 14 + 40 + 4 * 256 = 1078, so a cut at 1000 falls within the
    // palette and leaves none.
    const QByteArray broken = bmpOf(8, 40, false).left(1000);
    const int before = objects->objectCount(1);
    EXPECT_FALSE(objects->addImage({ 100, 700 }, 1, writeTestFile("broken.bmp", broken), 40, 40));
    EXPECT_EQ(objects->objectCount(1), before);
}

TEST_F(PageObjects, CarryTextThatIsWrittenAnew)
{
    const int line = indexOfType(0);
    ASSERT_GE(line, 0);
    QList<stTextObjectInfo> runs = objects->textObjects(1, line);
    ASSERT_EQ(runs.size(), 1);
    EXPECT_EQ(runs[0].text, "one line");
    EXPECT_EQ(runs[0].characters.size(), 8);
    // 4 mm in points, at 72 points to the inch: about 11.3.
    EXPECT_NEAR(runs[0].font.pointSizeF(), 4 * 72 / 25.4, 0.1);

    IKWDocCustomTag *tag = document->customTagManager()->root()->addDown("标题");
    ASSERT_TRUE(tag && tag->relocate(1, runs[0].objectId, false));
    runs[0].text = "中文 text";
    runs[0].color = Qt::red;
    // The step begins before the change, so that takeBackStep can restore the old text. The tag,
    // bound by the object's id, then reads it again.
    objects->beginStep(1);
    EXPECT_TRUE(objects->replaceText(1, line, runs));
    EXPECT_TRUE(objects->takeBackStep(1));
    EXPECT_FALSE(objects->takeBackStep(1)) << "there is no other";
    EXPECT_EQ(tag->text(), "one line");
    EXPECT_TRUE(objects->replaceText(1, line, runs));
    saveAndOpenAgain();
    EXPECT_NE(pageText().find("中文 text"), std::string::npos) << pageText();
    EXPECT_EQ(pageText().find("one line"), std::string::npos) << pageText();
    EXPECT_EQ(document->customTagManager()->root()->child(0)->text(), "中文 text");
    const stTextChars characters = document->textManager()->getText(1);
    for (int i = 1; i < characters.size(); ++i) { // one beside the other
        const bool sameLine = characters[i].objectId == characters[i - 1].objectId;
        EXPECT_TRUE(!sameLine || characters[i].rect.left() > characters[i - 1].rect.left() + 1) << i;
    }

    // Two lines that take their looks from two texts of one, the first from the latter.
    const auto write = [&](const QVector<QPair<int, QString>> &texts, double right, double down) {
        const QList<stTextObjectInfo> sources = objects->textObjects(1, indexOfType(0));
        QList<stTextObjectInfo> typed;
        for (const auto &text : texts) {
            typed.append(sources.value(text.first));
            typed.last().text = text.second;
            typed.last().origins.clear();
            for (int i = 0; i <= text.second.size(); ++i)
                typed.last().origins << sources[0].origins[0]
                        + QPointF(8 * i + right * (typed.size() - 1), down * (typed.size() - 3));
        }
        return objects->replaceText(1, indexOfType(0), typed);
    };
    // At 8 px a letter "one" ends at 24, just where "two" begins.
    EXPECT_TRUE(write({ { 0, "one" }, { 0, "two" } }, 24, 0));
    EXPECT_TRUE(write({ { 1, "above" }, { 0, "below" } }, 0, 20));
    EXPECT_LT(pageText().find("above"), pageText().find("below")) << pageText();
    // One text again, as when characters was taken, so that the counts can be compared below.
    EXPECT_TRUE(write({ { 0, "中文 text" } }, 0, 0));

    stTextObjectInfo empty;
    EXPECT_FALSE(objects->addText(1, empty));
    // One empty entry makes the whole replacement fail, the good one included, while an empty list
    // is accepted.
    EXPECT_FALSE(objects->replaceText(1, indexOfType(0), { runs[0], empty }));
    EXPECT_EQ(document->textManager()->getText(1).size(), characters.size()) << "nothing came or went";
    EXPECT_TRUE(objects->replaceText(1, indexOfType(0), {}));
}
