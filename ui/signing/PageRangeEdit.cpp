/*
 * Holds a page list such as "1,3,5-8". While the user types, the validator tidies the text and
 * admits only digits, commas and hyphens; isPageRange judges separately whether the pages exist,
 * so a half-typed range can stand in the field.
 */
#include "ui/signing/PageRangeEdit.h"

#include <QRegularExpressionValidator>

#include "document/PageRange.h"
#include "ui/widgets/KWTools.h"

bool isPageRange(const QString &text, int pageCount)
{
    // Nine digits at most, so that toInt cannot overflow.
    static const QRegularExpression part(QStringLiteral("^(\\d{1,9})(?:-(\\d{1,9}))?$"));
    for (const QString &piece : text.split(QLatin1Char(','))) {
        const QRegularExpressionMatch match = part.match(piece);
        const int first = match.captured(1).toInt();
        const int last = match.captured(2).isEmpty() ? first : match.captured(2).toInt();
        // With 6 pages, "5-8" fails because 8 > 6, and "3-1" because 1 < 3. An empty piece, as in
        // "1,,3" or an empty text, doesn't match at all.
        if (!match.hasMatch() || first < 1 || last < first || last > pageCount)
            return false;
    }
    return true;
}

namespace {

class RangeValidator : public QRegularExpressionValidator {
public:
    explicit RangeValidator(QObject *parent)
        : QRegularExpressionValidator(QRegularExpression(QStringLiteral("[0-9,-]*")), parent)
    {
    }
    State validate(QString &input, int &cursor) const override
    {
        // Must come before the input is replaced: the new cursor is the length of the tidied text
        // that stood to its left.
        cursor = plainPageRange(input.left(cursor)).size();
        input = plainPageRange(input);
        return QRegularExpressionValidator::validate(input, cursor);
    }
};

} // namespace

PageRangeEdit::PageRangeEdit()
{
    setPlaceholderText(QStringLiteral("如：1,3,5-8"));
    setValidator(new RangeValidator(this));
    setMaximumWidth(dpiScaled(130));
}

void PageRangeEdit::setPageCount(int count)
{
    m_pageCount = count;
    if (!isValid())
        setText(count > 1 ? QStringLiteral("1-%1").arg(count) : QStringLiteral("1"));
}
