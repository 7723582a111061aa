// Bar codes are read back as a scanner does it: from the picture alone.
#include <gtest/gtest.h>

#include <QSet>

#include "ui/stamp/KWBarCode.h"
#include "ui/stamp/KWPdf417.h"

// Draws bar codes, decodes the pixels again and compares the result with the text that went in.
// The picture becomes rows of codewords, these become bytes, and the error correction is checked
// by arithmetic over the same codewords. Since the reader uses the pattern table of the code it
// tests, that table has a test of its own. QR codes are checked by their size and by the pixels
// that a logo covers.
static const int prime = 929;

// The codewords of a symbol, row by row, without the indicators at both sides; empty when a pattern is none.
static QVector<int> codewordsOf(const QImage &image)
{
    // One table for each cluster: a row is read with that of its number modulo 3, so a pattern
    // from a wrong cluster counts as none.
    QHash<quint32, int> values[3];
    for (int cluster = 0; cluster < 3; ++cluster)
        for (int i = 0; i < prime; ++i)
            values[cluster][KWPdf417::patterns[cluster][i]] = i;
    QVector<int> codewords;
    // Four pixels of the height belong to no row, and a row is two pixels high: a height of 32
    // gives 14 rows.
    for (int row = 0; row < (image.height() - 4) / 2; ++row) {
        for (int column = 2; column < 7; ++column) {
            quint32 pattern = 0;
            // The leftmost pixel ends up as bit 16 and dark is 1, as in the table.
            for (int x = 0; x < 17; ++x)
                pattern = pattern << 1 | (qGray(image.pixel(column * 17 + x, row * 2 + 1)) < 128);
            if (!values[row % 3].contains(pattern))
                return {};
            codewords.append(values[row % 3][pattern]);
        }
    }
    return codewords;
}

// Five codewords are a number in base 900 that holds six bytes. The list must not be empty; its
// first codeword counts the data with itself and the padding, which leaves out the correction
// codewords behind them.
static QByteArray bytesOf(const QVector<int> &codewords)
{
    int end = codewords[0];
    // Digits stay below 900 and single bytes below 256, so a 900 at the end cannot be data.
    while (codewords[end - 1] == 900) // padding
        --end;
    const int fewest = codewords[1] == 924 ? 5 : 6; // five at the end are single bytes, unless all are sixes
    QByteArray bytes;
    int next = 2;
    for (; end - next >= fewest; next += 5) {
        quint64 number = 0;
        for (int i = 0; i < 5; ++i)
            number = number * 900 + quint64(codewords[next + i]);
        for (int shift = 40; shift >= 0; shift -= 8)
            bytes.append(char(number >> shift));
    }
    for (; next < end; ++next)
        bytes.append(char(codewords[next]));
    return bytes;
}

TEST(BarCode, Pdf417PatternsAreThoseOfTheirCluster)
{
    QSet<quint32> all;
    for (int cluster = 0; cluster < 3; ++cluster)
        for (quint32 pattern : KWPdf417::patterns[cluster]) {
            int widths[8] = {}, stripe = 0;
            for (int bit = 16; bit >= 0; --bit) {
                if (bit < 16 && (pattern >> bit & 1) != (pattern >> (bit + 1) & 1))
                    ++stripe;
                // Comes before the index is used: a ninth stripe would be counted outside the
                // array.
                ASSERT_LT(stripe, 8);
                ASSERT_LE(++widths[stripe], 6);
            }
            ASSERT_EQ(stripe, 7);
            // The remainder names the cluster: 0, 3 or 6. The alternating sum can be as low as -9,
            // and 9 is added because a negative remainder would match none.
            ASSERT_EQ((widths[0] - widths[2] + widths[4] - widths[6] + 9) % 9, cluster * 3);
            all.insert(pattern);
        }
    EXPECT_EQ(all.size(), 3 * prime);
}

TEST(BarCode, Pdf417IsReadFromItsPicture)
{
    // One place at least is left for padding: 100 characters take 86 codewords with length and
    // mode, 150 with the 64 for correction, yet get 31 rows and not 30. 459 take 449 of the 450
    // places; 460 would fill them all and give a null image.
    const struct {
        int length, rows;
    } cases[] = { { 1, 14 }, { 6, 15 }, { 100, 31 }, { 459, 90 } };
    for (const auto &one : cases) {
        QString text;
        for (int i = 0; i < one.length; ++i)
            text += QChar(0x41 + i % 50);
        const QImage image = KWBarCode::picture(text, KWBarCode::Pdf417);
        ASSERT_EQ(image.size(), QSize(158, one.rows * 2 + 4)) << one.length;
        const QVector<int> codewords = codewordsOf(image);
        ASSERT_EQ(codewords.size(), one.rows * 5) << one.length;
        EXPECT_EQ(codewords[0], codewords.size() - 64);
        EXPECT_EQ(bytesOf(codewords), text.toLatin1()) << one.length;
        // Takes the codewords as a polynomial, the first one highest, at 3, 9, 27 and so on modulo
        // 929. These are the roots of the Reed-Solomon code; a single wrong codeword would leave a
        // rest at each of them.
        for (int i = 1, root = 3; i <= 64; ++i, root = root * 3 % prime) { // it corrects errors: has none
            int rest = 0;
            for (int codeword : codewords)
                rest = (rest * root + codeword) % prime;
            ASSERT_EQ(rest, 0) << one.length << " " << i;
        }
    }
    EXPECT_TRUE(KWBarCode::picture(QString(460, 'a'), KWBarCode::Pdf417).isNull());
}

TEST(BarCode, LogosStayInTheMiddleOfQrCodes)
{
    const QImage plain = KWBarCode::picture("hello", KWBarCode::QrCode);
    EXPECT_EQ(plain.size(), QSize(84, 84));
    QImage logo(200, 200, QImage::Format_RGB32);
    logo.fill(Qt::red);
    const QImage marked = KWBarCode::picture("hello", KWBarCode::QrCode, logo);
    // The logo is scaled to 16 pixels and (84 - 16) / 2 = 34: it covers 34 to 49, while 33 and 50
    // are outside.
    EXPECT_EQ(marked.pixelColor(34, 34), QColor(Qt::red));
    EXPECT_EQ(marked.pixelColor(49, 49), QColor(Qt::red));
    EXPECT_NE(marked.pixelColor(33, 34), QColor(Qt::red));
    EXPECT_NE(marked.pixelColor(50, 49), QColor(Qt::red));

    KWBarCode code;
    EXPECT_TRUE(code.GetBarCodeBase64("hello", 1, QString()).startsWith("iVBORw0KGgo"));
    EXPECT_TRUE(code.GetBarCodeBase64("", 1, QString()).isEmpty());
    EXPECT_TRUE(code.GetBarCodeBase64("hello", 3, QString()).isEmpty());
}
