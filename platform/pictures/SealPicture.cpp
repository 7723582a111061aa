/*
 * Draws a round seal in red on a transparent ground and measures pictures in millimetres. drawSeal
 * moves the origin to the centre, lays down ring and star, and leaves the name to drawName, which
 * turns the painter for each letter. All measures are shares of one radius, so the parts keep
 * their proportions if the size changes.
 */
#include "platform/pictures/SealPicture.h"
#include "base/PictureFile.h"

#include <QFontDatabase>
#include <QPainter>
#include <QPainterPath>
#include <QtMath>

static const int side = 640; // 40 mm at about 400 dpi
static const QColor ink(214, 16, 24);

// Of the drawing, with the outer radius as 1.
static const qreal ringWidth = 0.055, starRadius = 0.33;
// The letters reach from 0.885 down to 0.615 of the radius. That leaves a gap to the ring, whose
// inner edge is at 0.945, and to the star, whose tips are at 0.33.
static const qreal textOuter = 0.885, textHeight = 0.27;

static QFont songFont()
{
    QFont font;
    const QStringList installed = QFontDatabase().families();
    for (const QString &name : { QStringLiteral("SimSun"), QStringLiteral("宋体"), QStringLiteral("STSong"),
             QStringLiteral("Noto Serif CJK SC"), QStringLiteral("Source Han Serif SC") }) {
        if (installed.contains(name)) {
            font.setFamily(name);
            break;
        }
    }
    font.setPixelSize(200); // outlines, to be scaled
    font.setWeight(QFont::Bold);
    return font;
}

static QPainterPath star(qreal radius)
{
    QPainterPath path;
    for (int i = 0; i < 5; ++i) {
        // Steps of 144 degrees go to every second tip, which draws the star in one stroke; -90
        // puts the first tip at the top, since y grows downwards.
        const qreal angle = qDegreesToRadians(144.0 * i - 90);
        const QPointF tip(radius * qCos(angle), radius * qSin(angle));
        i ? path.lineTo(tip) : path.moveTo(tip);
    }
    path.closeSubpath();
    // The stroke crosses itself; with the default odd-even rule the pentagon in the middle would
    // stay empty.
    path.setFillRule(Qt::WindingFill);
    return path;
}

// Short names stand close together at the top, long ones go far round.
static void drawName(QPainter *painter, const QString &name, qreal radius)
{
    // Whole code points, so that a rare character made of two UTF-16 units is one letter.
    const QVector<uint> letters = name.toUcs4();
    // In degrees: 4 letters span 54 + 56 = 110, with steps of about 36.7. From 15 letters on the
    // arc stays at 262 and the letters move closer together.
    const qreal arc = qMin(262.0, 54.0 + 14 * letters.size());
    const qreal step = letters.size() > 1 ? arc / (letters.size() - 1) : 0;
    const qreal height = textHeight * radius, middle = textOuter * radius - height / 2;
    const qreal room = letters.size() > 1 ? qDegreesToRadians(step) * middle : height;
    // Narrowed when neighbours would touch; room is the distance between two letters at half their
    // height.
    const qreal width = qMin(0.82 * height, 0.93 * room);

    const QFont font = songFont();
    const qreal em = font.pixelSize(), baseline = 0.88 * em; // as all fonts of Chinese have it
    for (int i = 0; i < letters.size(); ++i) {
        QPainterPath glyph;
        const QString letter = QString::fromUcs4(&letters[i], 1);
        glyph.addText(0, 0, font, letter);
        const qreal advance = qMax(em * 0.5, QFontMetricsF(font).horizontalAdvance(letter));
        painter->save();
        // Counted from the middle: 4 letters turn by -1.5, -0.5, 0.5 and 1.5 steps, which keeps
        // the name centred at the top.
        painter->rotate((i - (letters.size() - 1) / 2.0) * step);
        painter->translate(-width * advance / em / 2, -textOuter * radius);
        painter->scale(width / em, height / em);
        // After the scaling, so it is in the font's units: it brings the top of the letter, not
        // its baseline, to the outer edge of the text.
        painter->translate(0, baseline);
        painter->drawPath(glyph);
        painter->restore();
    }
}

QImage drawSeal(const QString &name)
{
    QImage image(side, side, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    // 640 * 1000 / 40 = 16000, which makes the image report 40 mm when it is measured.
    const int dotsPerMeter = side * 1000 / 40;
    image.setDotsPerMeterX(dotsPerMeter);
    image.setDotsPerMeterY(dotsPerMeter);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.translate(side / 2.0, side / 2.0);
    const qreal radius = side / 2.0 - 2;
    painter.setBrush(Qt::NoBrush);
    painter.setPen(QPen(ink, ringWidth * radius));
    // A pen paints half its width to each side, so the circle is drawn in by half and the ring
    // ends at the radius.
    const qreal ring = radius * (1 - ringWidth / 2);
    painter.drawEllipse(QPointF(), ring, ring);
    painter.setPen(Qt::NoPen);
    painter.setBrush(ink);
    painter.drawPath(star(starRadius * radius));
    drawName(&painter, name.simplified(), radius);
    return image;
}

bool sizeOfPng(const QByteArray &png, int *width, int *height)
{
    // An unreadable picture still sets both sizes to 1; only the result tells that they mean
    // nothing.
    const QImage image = pictureOf(png);
    *width = qMax(1, image.widthMM());
    *height = qMax(1, image.heightMM());
    return !image.isNull();
}
