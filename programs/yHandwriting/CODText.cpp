/*
 * Lays out, draws, resizes and stores a box of typed text. Changes to the text, font or box end in
 * fit(), which makes the box high enough for the wrapped text, while moving needs no new layout.
 * ToXml() and FromXml() are counterparts: the text travels as Base64 of its UTF-8 bytes, the rest
 * as attributes.
 */
#include "programs/yHandwriting/CODText.h"

#include <QDomElement>
#include <QFontMetricsF>

// fit() and Draw() must share these, or the text would wrap differently from how it was measured.
static const int flags = Qt::AlignLeft | Qt::AlignTop | Qt::TextWrapAnywhere;

void CODText::setText(const QString &text)
{
    m_text = text;
    fit();
}

void CODText::SetFont(const QFont &font)
{
    m_font = font;
    fit();
}

void CODText::fit()
{
    const QFontMetricsF metrics(m_font);
    const QRectF needed = metrics.boundingRect(QRectF(0, 0, m_rect.width(), 1e6), flags, m_text);
    // The box grows but does not shrink here: at a height of 40, text that needs 60 makes it 60,
    // and shorter text later leaves it so. The upper edge stays where it is.
    m_rect.setHeight(qMax(needed.height(), qMax(m_rect.height(), metrics.lineSpacing())));
}

void CODText::Draw(QPainter *painter) const
{
    if (m_hidden)
        return;
    painter->save();
    painter->setRenderHint(QPainter::TextAntialiasing);
    painter->setFont(m_font);
    painter->setPen(m_color);
    painter->drawText(m_rect, flags, m_text);
    painter->restore();
}

void CODText::MoveHandleTo(Handle handle, QPointF point)
{
    QRectF rect = m_rect;
    // A corner handle matches two of these four tests and moves two edges, a side handle one.
    if (handle == TopLeft || handle == Left || handle == BottomLeft)
        rect.setLeft(point.x());
    if (handle == TopRight || handle == Right || handle == BottomRight)
        rect.setRight(point.x());
    if (handle == TopLeft || handle == Top || handle == TopRight)
        rect.setTop(point.y());
    if (handle == BottomLeft || handle == Bottom || handle == BottomRight)
        rect.setBottom(point.y());
    const double line = QFontMetricsF(m_font).lineSpacing();
    // Also refuses an edge dragged past the opposite one, as the width or height is then negative.
    // The box keeps its last good size.
    if (rect.width() < line || rect.height() < line)
        return;
    m_rect = rect;
    fit();
}

// Lines end with a carriage return there.
QString CODText::ToXml() const
{
    const QRect rect = m_rect.toRect();
    const auto number = [](int value) { return QString::number(value); };
    QString text = m_text;
    text.replace(QLatin1Char('\n'), QLatin1Char('\r'));
    const QPair<const char *, QString> attributes[] = { { "color", QString::number(m_color.rgba()) },
        { "rect",
            QStringLiteral("%1,%2,%3,%4").arg(rect.x()).arg(rect.y()).arg(rect.width()).arg(rect.height()) },
        { "font-face", m_font.family().toHtmlEscaped().replace(QLatin1Char('\''), QLatin1String("&#39;")) },
        { "font-size", number(m_font.pointSize()) }, { "font-bold", number(m_font.bold()) },
        { "font-italic", number(m_font.italic()) }, { "font-underline", number(m_font.underline()) },
        { "font-strikeOut", number(m_font.strikeOut()) } };
    QString element = QStringLiteral("<text");
    for (const auto &attribute : attributes)
        element += QStringLiteral(" %1='%2'").arg(QLatin1String(attribute.first), attribute.second);
    return element + QStringLiteral(" >%1</text>").arg(QString::fromLatin1(text.toUtf8().toBase64()));
}

bool CODText::FromXml(const QDomElement &element)
{
    const auto value = [&](const char *name) { return element.attribute(QLatin1String(name)); };
    const auto isSet = [&](const char *name) { return value(name).toInt() != 0; };
    QVector<int> numbers;
    for (const QString &number : value("rect").split(QLatin1Char(',')))
        numbers.append(number.toInt());
    // Returns before any member is changed.
    if (numbers.size() != 4)
        return false;
    // A number that cannot be read counts as 0, so such a width or height becomes 1.
    m_rect = QRect(numbers[0], numbers[1], qBound(1, numbers[2], 1 << 14), qBound(1, numbers[3], 1 << 14));
    m_color = QColor(value("color").toUInt()); // always opaque
    m_font = QFont(value("font-face"), qBound(1, value("font-size").toInt(), 1000));
    m_font.setBold(isSet("font-bold"));
    m_font.setItalic(isSet("font-italic"));
    m_font.setUnderline(isSet("font-underline"));
    m_font.setStrikeOut(isSet("font-strikeOut"));
    QString text = QString::fromUtf8(QByteArray::fromBase64(element.text().toLatin1()));
    // Comes last because setText() calls fit(), which needs the box and the font read above.
    setText(text.replace(QLatin1Char('\r'), QLatin1Char('\n')));
    return true;
}
