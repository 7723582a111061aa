#include "ui/stamp/KWPdf417.h"

#include <QPainter>

#include <array>

static const int columns = 5, level = 5, corrections = 2 << level, mostRows = 90;
static const int moduleWidth = 1, rowHeight = 2;
static const int prime = 929; // the codewords are the numbers modulo this one
static const quint32 startPattern = 0x1fea8, stopPattern = 0x3fa29;

void KWPdf417::encode(const QByteArray &bytes)
{
    image = QImage();
    m_codewords.clear();
    if (bytes.isEmpty())
        return;
    const int length = bytes.size() - bytes.size() / 6; // six bytes take five codewords
    const int padding = columns - (length + 2 + corrections) % columns;
    const int rows = (length + 2 + padding + corrections) / columns;
    if (rows > mostRows)
        return;
    addData(bytes, length, padding);
    addCorrection();
    draw(rows);
}

void KWPdf417::addData(const QByteArray &bytes, int length, int padding)
{
    const int allSix = 924, notAllSix = 901, pad = 900;
    m_codewords = { length + 2 + padding, bytes.size() % 6 ? notAllSix : allSix };
    int next = 0;
    for (; next + 6 <= bytes.size(); next += 6) {
        quint64 number = 0;
        for (int i = 0; i < 6; ++i)
            number = number << 8 | uchar(bytes[next + i]);
        int digits[5];
        for (int i = 4; i >= 0; --i, number /= 900)
            digits[i] = int(number % 900);
        for (int digit : digits)
            m_codewords.append(digit);
    }
    for (; next < bytes.size(); ++next)
        m_codewords.append(uchar(bytes[next]));
    m_codewords.insert(m_codewords.end(), padding, pad);
}

// The coefficients of (x - 3)(x - 3²)… without the highest one, that of x⁰ first.
static std::array<int, corrections> generator()
{
    std::array<int, corrections> factors{};
    factors[0] = 1;
    for (int i = 1, root = 3; i <= corrections; ++i, root = root * 3 % prime)
        for (int j = qMin(i, corrections - 1); j >= 0; --j)
            factors[j] = ((j ? factors[j - 1] : 0) + (prime - root) * factors[j]) % prime;
    return factors;
}

void KWPdf417::addCorrection()
{
    static const std::array<int, corrections> factors = generator();
    std::array<int, corrections> rest{}; // of the division by the generator
    for (int codeword : qAsConst(m_codewords)) {
        const int top = (codeword + rest[corrections - 1]) % prime;
        for (int j = corrections - 1; j >= 0; --j)
            rest[j] = ((j ? rest[j - 1] : 0) + (prime - top) * factors[j]) % prime;
    }
    for (int j = corrections - 1; j >= 0; --j)
        m_codewords.append((prime - rest[j]) % prime);
}

void KWPdf417::draw(int rows)
{
    // One black line above and at the left belongs to the picture, as does the white strip below.
    image = QImage(
        moduleWidth * (17 * (columns + 2) + 39), rows * rowHeight + 4 * moduleWidth, QImage::Format_RGB888);
    image.fill(Qt::white);
    QPainter painter(&image);
    painter.setPen(Qt::black);
    painter.drawRect(image.rect());

    // The indicators at both sides tell the reader the same three facts in turn.
    const int facts[] = { (rows - 1) / 3, 3 * level + (rows - 1) % 3, columns - 1 };
    for (int row = 0; row < rows; ++row) {
        int x = 0;
        const auto drawPattern = [&](quint32 pattern, int modules) {
            for (int bit = modules - 1; bit >= 0; --bit, x += moduleWidth)
                if (pattern >> bit & 1)
                    painter.fillRect(x, row * rowHeight, moduleWidth, rowHeight + 1, Qt::black);
        };
        const auto drawCodeword = [&](int codeword) { drawPattern(patterns[row % 3][codeword], 17); };
        drawPattern(startPattern, 17);
        drawCodeword(row / 3 * 30 + facts[row % 3]);
        for (int column = 0; column < columns; ++column)
            drawCodeword(m_codewords[row * columns + column]);
        drawCodeword(row / 3 * 30 + facts[(row + 2) % 3]);
        drawPattern(stopPattern, 18);
    }
}
