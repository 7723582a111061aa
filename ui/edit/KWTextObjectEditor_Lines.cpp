// Between the places of letters on the page and the lines of the text that is typed.
#include "ui/edit/KWTextObjectEditor.h"

#include <algorithm>
#include <cmath>

#include <QAbstractTextDocumentLayout>
#include <QFontMetricsF>
#include <QSyntaxHighlighter>
#include <QTextBlock>

#include "document/IKWDocument.h"
#include "document/KWShownFont.h"
#include "ui/edit/KWFixedDocEditScene.h"

static const double marginMM = 19.1;     // kept free at the page's edge, if it is
static const double leastMarginMM = 0.5; // rather than covering the line below
static const double usualDistance = 1.4; // of lines, em
static const double raisedEms = 1.6;     // as many of a raised letter has the text beside it at most

// A vowel or an accent: its letter says how it looks and where it stands.
static bool isMark(uint character)
{
    const QChar::Category kind = QChar::category(character);
    return kind >= QChar::Mark_NonSpacing && kind <= QChar::Mark_Enclosing;
}

static bool isDirectionMark(uint character) { return character == 0x200e || character == 0x200f; }

QTransform KWTextObjectEditor::toPage() const
{
    QTransform place = QTransform::fromTranslate(m_start.x(), m_start.y());
    place.rotate(m_rotation);
    place.scale(1 / parts, 1 / parts);
    return place.translate(0, -m_firstBaseline);
}

// Behind an Arabic letter, signs part the numbers that they stand in: what is seen as "45%" is typed as
// "%45".
void KWTextObjectEditor::orderAsTyped(QVector<Character> *line) const
{
    const auto kindOf = [this](const Character &one) {
        return QChar::direction(uint(m_runs[one.run].characters[one.index].code));
    };
    const auto isOneOf = [](QChar::Direction kind, std::initializer_list<QChar::Direction> kinds) {
        return std::find(kinds.begin(), kinds.end(), kind) != kinds.end();
    };
    const auto isDigit = [&](const Character &one) {
        return isOneOf(kindOf(one), { QChar::DirEN, QChar::DirAN });
    };
    const auto isOfNumber = [&](const Character &one) {
        return isDigit(one) || isOneOf(kindOf(one), { QChar::DirES, QChar::DirET, QChar::DirCS });
    };
    bool behindArabic = false;
    for (auto from = line->begin(), to = from; from != line->end(); from = to) {
        if (isOneOf(kindOf(*from), { QChar::DirL, QChar::DirR, QChar::DirAL }))
            behindArabic = kindOf(*from) == QChar::DirAL;
        for (++to; behindArabic && to != line->end() && isOfNumber(to[-1]) && isOfNumber(*to)
             && to->place.x() > to[-1].place.x();)
            ++to;
        const auto isWhole = [&](auto one) { // such as "12,500.50"
            return isDigit(*one)
                || (kindOf(*one) == QChar::DirCS && one != from && one + 1 != to && isDigit(one[-1])
                    && isDigit(one[1]));
        };
        std::reverse(from, to);
        for (auto part = from, end = from; part != to; part = qMax(end, part + 1)) {
            for (end = part; end != to && isWhole(end);)
                ++end;
            std::reverse(part, end);
        }
    }
}

void KWTextObjectEditor::fill(const QList<stTextObjectInfo> &runs)
{
    // Characters in lines, from the first one's baseline.
    const QTransform toLayout = toPage().inverted();
    QVector<Line> lines;
    const auto sizeOf = [&](const Line &line) {
        return emOf(runs[line.characters.first().run].font) * parts;
    };
    for (int r = 0; r < runs.size(); ++r) {
        const double em = emOf(runs[r].font) * parts;
        for (int i = 0; i < runs[r].characters.size(); ++i) {
            const QPointF place = toLayout.map(runs[r].origins[i]);
            const auto isOn = [&](const Line &known) { // small letters may be raised above its middle
                return std::abs(known.baseline - place.y()) < qBound(em, sizeOf(known), raisedEms * em) / 2;
            };
            auto line = std::find_if(lines.begin(), lines.end(), isOn);
            if (line == lines.end())
                line = lines.insert(lines.end(), { place.y(), 0, false, false, {} });
            line->characters.append({ r, i, place });
        }
    }
    const auto isSmaller = [&](const Character &a, const Character &b) {
        return emOf(runs[a.run].font) < emOf(runs[b.run].font);
    };
    for (Line &line : lines) // it may begin with a raised letter
        line.baseline = std::max_element(line.characters.begin(), line.characters.end(), isSmaller)
                            ->place.y();
    std::sort(
        lines.begin(), lines.end(), [](const Line &a, const Line &b) { return a.baseline < b.baseline; });
    const auto isLeft = [](const Character &a, const Character &b) { return a.place.x() < b.place.x(); };
    const auto isShaped = [&](const Character &character) {
        return changesShape(uint(runs[character.run].characters[character.index].code));
    };
    double left = 0;
    for (Line &line : lines) {
        QVector<Character> &all = line.characters;
        line.left = std::min_element(all.begin(), all.end(), isLeft)->place.x();
        line.fromRight = all.last().place.x() < all.first().place.x(); // it may begin with another word
        line.shaped = std::any_of(all.begin(), all.end(), isShaped);   // these come as they are read
        if (line.shaped) {
            const auto isMark = [&](const Character &one) {
                return isDirectionMark(uint(runs[one.run].characters[one.index].code));
            };
            if (!std::all_of(all.begin(), all.end(), isMark)) // they are written anew
                all.erase(std::remove_if(all.begin(), all.end(), isMark), all.end());
            orderAsTyped(&all);
            const auto isBlank = [&](const Character &one) {
                return runs[one.run].characters[one.index].code == ' ';
            };
            const auto word = std::find_if_not(all.begin(), all.end(), isBlank);
            if (word != all.end() && !line.fromRight) // its font would move the word
                all.erase(all.begin(), word);
        } else {
            std::stable_sort(all.begin(), all.end(), isLeft);
        }
        const auto isAgain = [&](const Character &a, const Character &b) { // to make it bolder
            return runs[a.run].characters[a.index].code == runs[b.run].characters[b.index].code
                && std::abs(b.place.x() - a.place.x()) < 0.1 * emOf(runs[b.run].font) * parts;
        };
        all.erase(std::unique(all.begin(), all.end(), isAgain), all.end());
        left = qMin(left, line.left);
    }
    double distance = lines.size() > 1 ? lines[1].baseline - lines[0].baseline : 0;
    const auto isLetter = [&](const Line &line) {
        return line.characters.size() == 1 && std::abs(line.left - lines.first().left) < sizeOf(line) / 2;
    };
    const bool isColumn = std::all_of(lines.begin(), lines.end(), isLetter)
        && (lines.size() > 1 || (std::abs(m_rotation) < 1 && !restOfVertical().isEmpty()));
    if (isColumn) { // one line, which wraps behind each letter
        Line &column = lines.first();
        distance = lines.size() > 1 ? (lines.last().baseline - column.baseline) / (lines.size() - 1)
                                    : sizeOf(column);
        for (int i = 1; i < lines.size(); ++i)
            column.characters += lines[i].characters;
        for (Character &letter : column.characters)
            letter.place.setY(column.baseline);
        column.shaped = true;
        lines.resize(1);
        QTextOption option = m_edit->document()->defaultTextOption();
        option.setWrapMode(QTextOption::WrapAnywhere);
        m_edit->document()->setDefaultTextOption(option);
    }
    QTextCursor cursor(m_edit->document());
    cursor.beginEditBlock();
    for (int i = 0; i < lines.size(); ++i) {
        const QVector<Character> &all = lines[i].characters;
        const double em = emOf(runs[std::max_element(all.begin(), all.end(), isSmaller)->run].font) * parts;
        const double above = i ? lines[i].baseline - lines[i - 1].baseline
            : distance > 0     ? distance
                               : em * usualDistance;
        QTextBlockFormat format;
        format.setLeftMargin(lines[i].left - left);
        format.setLineHeight(above, QTextBlockFormat::FixedHeight);
        if (lines[i].shaped)
            format.setLayoutDirection(lines[i].fromRight ? Qt::RightToLeft : Qt::LeftToRight);
        if (i)
            cursor.insertBlock(format);
        else
            cursor.setBlockFormat(format);
        insertLine(&cursor, lines[i]);
    }
    cursor.endEditBlock();
    fitStandIns(lines);
    setBaselines(lines);
    spreadWords(lines);
    const QTransform turn = QTransform().rotate(m_rotation);
    m_start += turn.map(QPointF(left, lines.first().baseline) / parts);
}

// How wide the room behind each letter is where two texts stand apart, as in the cells of a table. It becomes
// a blank: who takes letters away beside it doesn't join two numbers.
QVector<double> KWTextObjectEditor::blanksOf(const Line &line) const
{
    // em, beside what all letters of the line keep between them
    const double widestGap = line.shaped ? 0.15 : 0.5;
    const QTransform toLayout = toPage().inverted();
    const auto letterAt = [&](int i) -> const stTextChar & {
        return m_runs[line.characters[i].run].characters[line.characters[i].index];
    };
    const auto isWithin = [&](int i) { return line.characters[i].run == line.characters[i + 1].run; };
    const auto boxOf = [&](int i) {
        if (!line.shaped)
            return toLayout.mapRect(letterAt(i).rect);
        QRectF word; // where that is read the other way, the next letter stands at its far end
        for (const stTextChar &letter : m_runs[line.characters[i].run].characters)
            word |= isDirectionMark(uint(letter.code)) ? QRectF() : toLayout.mapRect(letter.rect);
        return word;
    };
    const auto withMarks = [&](int i) {
        QRectF box = boxOf(i);
        for (; line.shaped && i > 0 && isMark(uint(letterAt(i).code)); --i)
            box |= boxOf(i - 1);
        return box;
    };
    QVector<double> gaps;
    for (int i = 0; i + 1 < line.characters.size(); ++i) {
        const bool isJoined = line.shaped && (isWithin(i) || isMark(uint(letterAt(i + 1).code)));
        const QRectF one = isJoined ? QRectF() : withMarks(i), next = isJoined ? QRectF() : boxOf(i + 1);
        gaps.append(qMax(one.left(), next.left()) - qMin(one.right(), next.right()));
    }
    QVector<double> sorted = gaps;
    std::sort(sorted.begin(), sorted.end());
    const double usual = qMax(0.0, sorted.value(sorted.size() / 2));
    for (int i = 0; i < gaps.size(); ++i) {
        const uint letter = uint(letterAt(i).code), next = uint(letterAt(i + 1).code);
        const double em = emOf(m_runs[line.characters[i].run].font) * parts;
        if (isWithin(i) || (line.shaped && isMark(next)) || gaps[i] < usual + widestGap * em || letter == ' '
            || next == ' ' || (line.shaped && !changesShape(letter) && !changesShape(next)))
            gaps[i] = 0;
    }
    return gaps;
}

void KWTextObjectEditor::insertLine(QTextCursor *cursor, const Line &line)
{
    const QVector<double> blanks = blanksOf(line);
    double spacing = 0, before = 0;
    QTextCharFormat latest;
    uint codeBefore = ' ';
    for (int i = 0; i < line.characters.size(); ++i) {
        const Character &character = line.characters[i];
        const stTextObjectInfo &run = m_runs[character.run];
        const uint code = qMax(uint(' '), uint(run.characters[character.index].code)); // no line breaks
        const QString text = QString::fromUcs4(&code, 1);
        QTextCharFormat format = formatOf(run);
        const double own = QFontMetricsF(format.font()).horizontalAdvance(text);
        // The last one stands as loosely as the two before, so that text added there does, too.
        const bool last = i + 1 == line.characters.size();
        const double room = last ? 0 : line.characters[i + 1].place.x() - character.place.x();
        const double blank = blanks.value(i);
        const double now = line.shaped || blank > 0 || room < 0 ? 0
            : !last                                             ? qMax(room - own, -0.9 * own)
            : std::abs(spacing - before) < 1                    ? spacing
                                                                : 0;
        before = spacing;
        spacing = now;
        format.setFontLetterSpacing(spacing);
        const double raise = (character.place.y() - line.baseline) / parts;
        format.setProperty(Raise, std::abs(raise) < 0.5 ? 0 : std::round(raise * 10) / 10);
        // Its letters join those of a word, in whatever pieces that was drawn.
        const auto isAsBefore = [&] {
            const auto isSame = [&](int property) {
                return format.property(property) == latest.property(property);
            };
            return isSame(Family) && isSame(QTextFormat::ForegroundBrush)
                && format.fontWeight() == latest.fontWeight() && format.fontItalic() == latest.fontItalic()
                && std::abs(format.doubleProperty(PointSize) - latest.doubleProperty(PointSize)) < 0.1;
        };
        const bool isOfWord = isMark(code)
            || (changesShape(code) && changesShape(codeBefore) && isAsBefore());
        if (line.shaped && i > 0 && isOfWord)
            format = latest;
        latest = format;
        codeBefore = blank > 0 ? ' ' : isMark(code) ? codeBefore : code;
        if (i == 0)
            cursor->setBlockCharFormat(formatOf(run));
        cursor->insertText(text, format);
        if (blank <= 0)
            continue;
        const QString space(QLatin1Char(' '));
        if (!line.shaped)
            format.setFontLetterSpacing(blank - QFontMetricsF(format.font()).horizontalAdvance(space));
        cursor->insertText(space, format);
    }
}

static double baselineOf(const QTextBlock &block, int line = 0)
{
    const QTextLine found = block.layout()->lineAt(line);
    return block.layout()->position().y() + found.y() + found.ascent();
}

static double largestIn(const QTextBlock &block)
{
    int largest = 0;
    for (auto part = block.begin(); !part.atEnd(); ++part)
        largest = qMax(largest, part.fragment().charFormat().font().pixelSize());
    return largest > 0 ? largest : block.charFormat().font().pixelSize();
}

// Fonts share a line's height out in their own ways: the lines are moved until they stand where the page has
// them.
void KWTextObjectEditor::setBaselines(const QVector<Line> &lines)
{
    const QTextDocument *document = m_edit->document();
    document->documentLayout()->documentSize(); // lays it out
    m_firstBaseline = baselineOf(document->firstBlock());
    QTextBlock block = document->firstBlock().next();
    for (int i = 1; i < lines.size() && block.isValid(); ++i, block = block.next()) {
        const double wanted = m_firstBaseline + lines[i].baseline - lines[0].baseline;
        QTextBlockFormat format = block.blockFormat();
        format.setLineHeight(
            qMax(1.0, format.lineHeight() + wanted - baselineOf(block)), QTextBlockFormat::FixedHeight);
        QTextCursor(block).setBlockFormat(format);
        document->documentLayout()->documentSize();
    }
    for (block = document->firstBlock(); block.isValid(); block = block.next()) {
        QTextBlockFormat format = block.blockFormat();
        format.setProperty(LineEms, format.lineHeight() / largestIn(block));
        QTextCursor(block).setBlockFormat(format);
    }
}

double KWTextObjectEditor::widthOf(const Line &line) const
{
    const QTransform toLayout = toPage().inverted();
    QRectF seen;
    for (const Character &one : line.characters) {
        const stTextChar &letter = m_runs[one.run].characters[one.index];
        if (letter.code != ' ')
            seen |= toLayout.mapRect(letter.rect);
    }
    return seen.width();
}

// Without the blanks that it begins with.
static double widthOfWords(const QTextBlock &block)
{
    const QTextLine line = block.layout()->lineAt(0);
    const QString text = block.text();
    const int blanks = int(
        std::find_if(text.begin(), text.end(), [](QChar one) { return !one.isSpace(); }) - text.begin());
    return line.naturalTextWidth() - std::abs(line.cursorToX(blanks) - line.cursorToX(0));
}

// A font that places its letters is another one than the document's own. Where its letters are wider, they
// are made smaller, so that the line ends where it did, and not beyond its column or the page.
void KWTextObjectEditor::fitStandIns(const QVector<Line> &lines)
{
    const double least = 0.6;
    m_edit->document()->documentLayout()->documentSize(); // lays it out
    QTextBlock block = m_edit->document()->begin();
    for (auto line = lines.begin(); line != lines.end(); ++line, block = block.next()) {
        const double wanted = widthOf(*line), width = widthOfWords(block),
                     given = 0.05 * largestIn(block) * block.text().count(QLatin1Char(' '));
        if (!line->shaped || isColumn() || wanted <= 0 || width - given < 1.02 * wanted)
            continue;
        double fixed = 0; // what the document's own fonts show
        QVector<QTextFragment> parts;
        for (auto part = block.begin(); !part.atEnd(); ++part) {
            if (changesShape(part.fragment().text()))
                parts.append(part.fragment());
            else
                fixed += QFontMetricsF(part.fragment().charFormat().font())
                             .horizontalAdvance(part.fragment().text());
        }
        const double factor = qMax(least, (wanted - fixed) / qMax(1.0, width - given - fixed));
        for (const QTextFragment &part : qAsConst(parts)) {
            QTextCursor letters(m_edit->document());
            letters.setPosition(part.position());
            letters.setPosition(part.position() + part.length(), QTextCursor::KeepAnchor);
            QTextCharFormat format = part.charFormat();
            QFont font = format.font();
            font.setPixelSize(qMax(1, qRound(font.pixelSize() * factor)));
            format.setFont(font);
            format.setProperty(PointSize, format.doubleProperty(PointSize) * factor);
            letters.setCharFormat(format);
        }
    }
}

// Letters that their font places stand as it sets them, but words where they fill a column have more or less
// room between them: the line stays as wide as it is.
void KWTextObjectEditor::spreadWords(const QVector<Line> &lines)
{
    QTextBlock block = m_edit->document()->begin();
    for (auto line = lines.begin(); line != lines.end(); ++line, block = block.next()) {
        const QString text = block.text().trimmed();
        const int first = block.position() + block.text().indexOf(text),
                  blanks = text.count(QLatin1Char(' '));
        const double em = largestIn(block), lacking = widthOf(*line) - widthOfWords(block);
        const double room = qMax(lacking / qMax(1, blanks), -0.1 * em); // blanks stay blanks
        if (!line->shaped || block.layout()->lineCount() > 1 || std::abs(room) < em / 100 || room > 2 * em)
            continue;
        for (int i = text.indexOf(QLatin1Char(' ')); i >= 0; i = text.indexOf(QLatin1Char(' '), i + 1)) {
            QTextCursor blank(m_edit->document());
            blank.setPosition(first + i);
            blank.setPosition(first + i + 1, QTextCursor::KeepAnchor);
            QTextCharFormat format;
            format.setFontLetterSpacingType(QFont::AbsoluteSpacing);
            format.setFontLetterSpacing(room);
            blank.mergeCharFormat(format);
        }
    }
}

static bool isChinese(QChar letter) { return letter.unicode() >= 0x2e80 && letter.unicode() < 0xfb00; }

static bool isWithinWords(const QString &text, int letter) // it and the next one
{
    return letter + 1 < text.size() && text[letter].isLetterOrNumber() && text[letter + 1].isLetterOrNumber();
}

// Many programs leave some room there.
static bool isBetweenScripts(const QString &text, int letter)
{
    return isWithinWords(text, letter) && isChinese(text[letter]) != isChinese(text[letter + 1]);
}

// How wide that is, em; 0 where others stand as far apart.
static double roomBetweenScripts(QTextDocument *document)
{
    double least = 0.5, usual = 0;
    int others = 0;
    QTextCursor letter(document);
    const QString text = document->toPlainText();
    for (int i = 0; i + 1 < text.size(); ++i) {
        letter.setPosition(i + 1);
        const QTextCharFormat format = letter.charFormat();
        const double room = format.fontLetterSpacing() / format.font().pixelSize();
        if (isBetweenScripts(text, i)) {
            least = qMin(least, room);
        } else {
            usual += std::abs(room);
            ++others;
        }
    }
    return least < 0.5 && least > usual / qMax(1, others) + 0.1 ? least : 0;
}

// Lines grow and shrink with their letters, which stay on the first baseline.
void KWTextObjectEditor::fitLines()
{
    for (QTextBlock block = m_edit->document()->begin(); block.isValid(); block = block.next()) {
        QTextBlockFormat format = block.blockFormat();
        const double height = format.doubleProperty(LineEms) * largestIn(block);
        if (m_edit->isTakenBack() || height <= 0 || std::abs(height - format.lineHeight()) < 1)
            continue;
        format.setLineHeight(height, QTextBlockFormat::FixedHeight);
        QTextCursor cursor(block);
        cursor.joinPreviousEditBlock();
        cursor.setBlockFormat(format);
        cursor.endEditBlock();
    }
    const double baseline = baselineOf(m_edit->document()->firstBlock());
    if (m_runs.isEmpty() || std::abs(baseline - m_firstBaseline) < 0.5)
        return;
    m_firstBaseline = baseline;
    place();
}

// Each of its lines is a letter.
bool KWTextObjectEditor::isColumn() const
{
    return m_edit->document()->defaultTextOption().wrapMode() == QTextOption::WrapAnywhere;
}

// A vertical line stands in pieces where words and numbers are turned in it. All but this one.
QVector<stPageObject> KWTextObjectEditor::restOfVertical() const
{
    QVector<stPageObject> pieces = m_index < 0 ? QVector<stPageObject>()
                                               : scene()->objects()->pageObjects(m_page);
    const auto own = std::find_if(pieces.cbegin(), pieces.cend(),
        [this](const stPageObject &object) { return object.index == m_index; });
    const int vertical = own == pieces.cend() ? 0 : own->vertical;
    const auto isOther = [=](const stPageObject &object) {
        return object.type != objectType() || object.index == m_index || object.vertical != vertical;
    };
    pieces.erase(std::remove_if(pieces.begin(), pieces.end(), isOther), pieces.end());
    return pieces;
}

// What comes behind it in its vertical line moves along with its end, as far as the page goes.
void KWTextObjectEditor::moveRest(const QList<stTextObjectInfo> &runs)
{
    const QTransform toLevel = QTransform().rotate(-m_rotation - (isColumn() ? 90 : 0));
    const auto endOf = [&](const QList<stTextObjectInfo> &texts) {
        double end = toLevel.map(m_runs.first().origins.first()).x()
            - (isColumn() ? emOf(m_runs.first().font) : 0);
        for (const stTextObjectInfo &text : texts)
            end = qMax(end, toLevel.map(text.origins.last()).x());
        return end;
    };
    const QRectF page({}, scene()->docView()->document()->pageSize(m_page));
    const double end = endOf(m_runs);
    double by = endOf(runs) - end;
    QVector<int> behind;
    for (const stPageObject &piece : restOfVertical()) {
        const QRectF place = toLevel.mapRect(piece.rect);
        if (place.center().x() < end)
            continue;
        behind.append(piece.index);
        by = qMin(by, qMax(0.0, toLevel.mapRect(page).right() - place.right()));
    }
    const QPointF offset = toLevel.inverted().map(QPointF(by, 0));
    for (int index : qAsConst(behind))
        scene()->objects()->moveObject(m_page, index, QRectF(offset, QSizeF()));
}

// As far as its letters reach there, in layout units.
double KWTextObjectEditor::widthOnPage() const
{
    double width = 0;
    const QTransform toLayout = toPage().inverted();
    for (const stTextObjectInfo &run : m_runs)
        for (const stTextChar &letter : run.characters)
            width = qMax(width, toLayout.mapRect(letter.rect).right());
    return width + parts; // as text edits have it
}

// A text goes on from the end that it keeps. Where that would lead it over what stands beside it, it moves
// back, as far as there is room.
void KWTextObjectEditor::keepToRoom()
{
    const double width = m_edit->document()->textWidth();
    const double moved = qMax(m_left, qMin(m_keepsRight ? m_width - width : 0, m_right - width));
    if (std::abs(moved - m_moved) < 1)
        return;
    m_start += QTransform().rotate(m_rotation).map(QPointF(moved - m_moved, 0) / parts);
    m_moved = moved;
    place();
}

namespace {

// A line that has reached the end of its room pushes nothing onto the text below: first its blanks get
// narrower, which are wide where lines fill a column, then its letters move closer, within reason, unless
// their font joins them. Where Chinese meets others there is as much room as before, so that
// who corrects a date moves nothing behind it. That is no step of the user's, who could take it back.
class Spacing : public QSyntaxHighlighter {
public:
    Spacing(QTextDocument *document, double apart, double room, double widest)
        : QSyntaxHighlighter(document)
        , m_apart(apart)
        , m_room(room)
        , m_widest(widest)
    {
    }

protected:
    void highlightBlock(const QString &text) override
    {
        const QTextBlock block = currentBlock();
        const bool isShaped = changesShape(text);
        QVector<double> spacings, giving; // how much each blank can do without
        double width = block.blockFormat().leftMargin(), given = 0;
        bool differs = false;
        for (auto part = block.begin(); !part.atEnd(); ++part) {
            const QTextCharFormat format = part.fragment().charFormat();
            QFont font = format.font();
            font.setLetterSpacing(QFont::AbsoluteSpacing, 0);
            const QFontMetricsF metrics(font);
            width += isShaped ? metrics.horizontalAdvance(part.fragment().text()) : 0;
            for (QChar character : part.fragment().text()) {
                const double own = isShaped && character != ' ' ? 0 : metrics.horizontalAdvance(character);
                spacings.append(
                    isShaped ? format.fontLetterSpacing() : spacingOf(text, spacings.size(), format));
                giving.append(
                    character == ' ' ? qMax(0.0, own + spacings.last() - leastBlank * font.pixelSize()) : 0);
                given += giving.last();
                differs |= spacings.last() != format.fontLetterSpacing();
                width += (isShaped ? 0 : own) + spacings.last();
            }
        }
        const int gaps = spacings.size() - 1;
        if (gaps < 1 || spacings.size() != text.size())
            return;
        const double most = given + (isShaped ? 0 : closest * largestIn(block) * gaps),
                     wanted = width - (width - m_room <= most ? m_room : m_widest),
                     over = wanted <= most ? qMax(0.0, wanted) : 0, // else it goes on below
            byBlanks = qMin(1.0, over / qMax(1.0, given)), by = qMax(0.0, over - given) / gaps;
        if (over <= 0 && !differs)
            return;
        for (int i = 0; i < spacings.size(); ++i) {
            if (isShaped && giving[i] <= 0)
                continue;
            QTextCharFormat closer;
            closer.setFontLetterSpacingType(QFont::AbsoluteSpacing);
            closer.setFontLetterSpacing(spacings[i] - byBlanks * giving[i] - by);
            setFormat(i, 1, closer);
        }
    }

private:
    double spacingOf(const QString &text, int letter, const QTextCharFormat &format) const
    {
        const double spacing = format.fontLetterSpacing(), room = m_apart * format.font().pixelSize();
        if (room <= 0)
            return spacing;
        if (isBetweenScripts(text, letter))
            return qMax(spacing, room);
        return isWithinWords(text, letter) && !isChinese(text[letter])
                && std::abs(spacing - room) < 0.2 * room
            ? 0
            : spacing;
    }

    static constexpr double leastBlank = 0.2, closest = 0.15; // em

    const double m_apart;          // em
    const double m_room, m_widest; // layout units: where it should end, and where it may
};

} // namespace

// Up to what stands beside the text, be it other text, the line round a cell or the page's margin.
void KWTextObjectEditor::findRoom()
{
    m_left = -1e6;
    m_right = 1e6;
    m_keepsRight = false;
    if (isColumn())
        return m_edit->setWidestLine(parts);

    const bool isNew = m_runs.isEmpty(),
               fromRight = m_edit->document()->firstBlock().textDirection() == Qt::RightToLeft;
    m_width = fromRight ? widthOnPage() : m_edit->document()->textWidth();
    const double em = emOf(looks().font) * parts, mm = parts * 96 / 25.4;
    const QTransform toLayout = toPage().inverted();
    const QRectF page = toLayout.mapRect(QRectF({}, scene()->docView()->document()->pageSize(m_page))),
                 own = isNew ? QRectF() : toLayout.mapRect(scene()->objects()->objectRect(m_page, m_index)),
                 next = own.translated(0, usualDistance * em);
    struct Side {
        double page;        // up to its edge
        double room, apart; // up to what stands there, and how far text stays away from it
        double text = -1e6; // up to the page's outermost text
    } sides[] = { { -page.left(), 1e6, em }, { page.right() - m_width, 1e6, em } };
    Side &ahead = sides[!fromRight], &behind = sides[fromRight];
    bool followed = false; // by text where another line would come
    const int vertical = restOfVertical().value(0).vertical;
    for (const stPageObject &object : scene()->objects()->pageObjects(m_page)) {
        if (vertical && object.vertical == vertical && object.index != m_index) // it moves along
            continue;
        const QRectF other = toLayout.mapRect(object.rect);
        const bool isText = object.type == objectType(), isOwn = object.index == m_index;
        followed |= isText && !isOwn && other.intersects(next);
        for (const double edge : { other.left(), other.right() }) {
            Side &side = sides[edge > m_width / 2];
            const double room = edge > m_width / 2 ? edge - m_width : -edge;
            if (isText && !isOwn && room < side.page)
                side.text = qMax(side.text, room);
            if (isNew || isOwn || other.top() > own.center().y() || other.bottom() < own.center().y()
                || other.height() < em / 2 || room > side.room) // it may be struck through
                continue;
            side.room = room;
            side.apart = (isText ? 1 : 0.25) * em; // closer texts would be one
        }
    }
    const double beside = ahead.room - ahead.apart;
    // Lines of a paragraph begin where they do. Where the page's text ends, they do, and so does what stands
    // at its side, such as a date. Amounts stand at the right of their cells, and who writes Uyghur into a
    // table may begin all at the left.
    const bool isLong = m_width > 15 * em;
    const double before = isLong && (followed || !fromRight)
        ? 0
        : qMax(0.0, qMin(behind.room - behind.apart, behind.text));
    const bool endsThere = !isNew && std::abs(ahead.text) < em / 4 && before > em;
    if (((isLong && followed) || endsThere) && ahead.room > ahead.text)
        ahead.room = ahead.text, ahead.apart = 0;
    const bool isAtEnd = ahead.apart < em && ahead.room < em && before > qMax(0.0, ahead.room) + em;
    m_keepsRight = fromRight != isAtEnd;
    const double room = qMax(m_width + ahead.room - ahead.apart, m_edit->document()->textWidth()) + before;
    m_left = fromRight ? m_width + before - room : -before;
    m_right = m_left + room;

    // Between others it goes on below, even onto the next line: who types sees that, and it is his own text.
    // Numbers may stand beside the page's text.
    const double free = qMax(ahead.page - marginMM * mm, ahead.text),
                 margin = m_width + (followed || free < -em / 8 ? ahead.page - leastMarginMM * mm : free);
    const bool meets = isAtEnd || room - before < margin;
    const double least = qMax(m_edit->document()->idealWidth() + 2 * parts, 4 * em);
    const double wall = qMax(m_width + beside, m_edit->document()->textWidth()) + before;
    const double widest = qMax(least, meets && !followed ? room : qMin(margin + (meets ? before : 0), wall));
    m_edit->setWidestLine(widest);
    const double end = followed || meets ? qMax(least, meets ? room : margin) : 1e6;
    new Spacing(m_edit->document(), roomBetweenScripts(m_edit->document()), end - 2 * parts,
        qMax(end, widest) - 2 * parts);
}

// From a letter's first edge to its other one. Where the direction of reading changes, the next letter begins
// elsewhere; two that are one sign share its room.
static double endOf(const QTextLine &line, int letter, int next)
{
    const double from = line.cursorToX(letter), end = line.cursorToX(letter, QTextLine::Trailing),
                 other = line.cursorToX(next);
    return other > qMin(from, end) && other < qMax(from, end) ? other : end;
}

// A line in two scripts looks the same whichever it begins with. The mark that says so stands at its end,
// unless its last word does.
static QString markBehind(const QTextBlock &block, const QTextLine &line)
{
    const QString text = block.text().mid(line.textStart(), line.textLength());
    const bool fromRight = block.textDirection() == Qt::RightToLeft;
    for (int i = text.size(); i-- > 0;) {
        const QChar::Direction kind = text[i].direction();
        const bool right = kind == QChar::DirR || kind == QChar::DirAL;
        if (!isDirectionMark(text[i].unicode()) && (right || kind == QChar::DirL))
            return right == fromRight ? QString() : QString(QChar(fromRight ? 0x200f : 0x200e));
    }
    return QString();
}

namespace {

struct Run {
    stTextObjectInfo text;
    bool fromLeft;
    double right;            // its end
    bool endsBefore = false; // its last blank stands at the other side, as behind a number in Arabic

    bool isBlank() const { return text.text.trimmed().isEmpty(); }
};

} // namespace

QList<stTextObjectInfo> KWTextObjectEditor::typedRuns() const
{
    const QTransform toPage = this->toPage();
    QVector<Run> runs;
    QTextCursor there(m_edit->document());
    for (QTextBlock block = m_edit->document()->begin(); block.isValid(); block = block.next()) {
        const QString text = block.text();
        const bool isShaped = changesShape(text), isColumn = this->isColumn();
        int first = runs.size();
        QTextCharFormat before;
        QVector<double> spacings(text.size(), qQNaN()); // of letters that moved closer
        for (const QTextLayout::FormatRange &range : block.layout()->formats())
            for (int i = range.start; i < qMin(range.start + range.length, spacings.size()); ++i)
                if (range.format.hasProperty(QTextFormat::FontLetterSpacing))
                    spacings[i] = range.format.fontLetterSpacing();
        for (int number = 0; number < block.layout()->lineCount(); ++number) {
            const QTextLine line = block.layout()->lineAt(number);
            const double baseline = baselineOf(block, number), left = block.layout()->position().x();
            const int end = line.textStart() + line.textLength();
            if (!isColumn) {
                first = runs.size();
                before = {};
            }
            double behind = 0;  // the latest letter
            bool apart = false; // its font doesn't know how far it is from there to the next one
            for (int i = line.textStart(), next; i < end; i = next) {
                next = i + (text[i].isHighSurrogate() && i + 1 < end ? 2 : 1);
                if (text[i] < QLatin1Char(' ') || text[i] == QChar::LineSeparator
                    || text[i] == QChar::ObjectReplacementCharacter || isDirectionMark(text[i].unicode()))
                    continue;
                there.setPosition(block.position() + next);
                QTextCharFormat format = there.charFormat();
                const double spacing = qIsNaN(spacings[i]) ? format.fontLetterSpacing() : spacings[i],
                             raise = format.doubleProperty(Raise);
                format.clearProperty(QTextFormat::FontLetterSpacing);
                const bool isMark = i > line.textStart() && !block.layout()->isValidCursorPosition(i);
                const double from = isMark ? behind : line.cursorToX(i);
                behind = isMark ? behind : endOf(line, i, next);
                // What is read the other way is an object of its own: no neighbour says where it stands.
                // A blank goes with the word before it, at the line's beginning with the one behind it: by
                // itself it would be nothing.
                const auto turns = [&](const Run &run) {
                    return from != behind && (from < behind) != run.fromLeft && !run.isBlank();
                };
                if (runs.size() == first
                    || (!text[i].isSpace() && (apart || format != before || turns(runs.last())))) {
                    Run next = { looksOf(format), from < behind, qMin(from, behind) };
                    if (runs.size() > first && runs.last().isBlank() && (!isShaped || from > behind)) {
                        next.text.text = runs.last().text.text;
                        next.text.origins = runs.last().text.origins;
                        runs.removeLast();
                    }
                    runs.append(next);
                    before = format;
                }
                Run &run = runs.last();
                if (run.isBlank())
                    run.fromLeft = from < behind;
                run.endsBefore = text[i].isSpace() && run.fromLeft && from > behind;
                const auto placeOf = [&](double x) {
                    return toPage.map(QPointF(left + x, baseline + raise * parts));
                };
                if (!run.text.origins.isEmpty())
                    run.text.origins.removeLast();
                run.text.text += text.midRef(i, next - i);
                const auto room = std::minmax({ from, behind + (from < behind ? -spacing : spacing) });
                apart = isShaped && text[i].isSpace() && std::abs(spacing) >= 1;
                run.right = qMax(run.right, room.second);
                run.text.origins << placeOf(room.first) << placeOf(run.right);
            }
            const QString mark = markBehind(block, line);
            if (runs.size() > first && !mark.isEmpty()) {
                const QRectF all = line.naturalTextRect();
                const double at = mark[0] == 0x200f ? all.left() : all.right();
                const QPointF place = toPage.map(QPointF(left + at, baseline));
                runs.append({ looksOf(before), true, 0 });
                runs.last().text.text = mark;
                runs.last().text.origins = { place, place };
            }
        }
    }
    QList<stTextObjectInfo> texts;
    for (Run &run : runs) {
        if (run.isBlank())
            continue;
        const auto isBracket = [](QChar character) { return character.hasMirrored(); };
        const bool isShaped = changesShape(run.text.text);
        // Its font turns brackets where it knows that, and puts a blank to its place.
        if ((isShaped && run.endsBefore)
            || (!run.fromLeft && !isShaped
                && std::any_of(run.text.text.cbegin(), run.text.text.cend(), isBracket))) {
            run.text.text.prepend(QChar(0x200f));
            run.text.origins.prepend(run.text.origins.first());
        }
        run.text.rotation = float(m_rotation);
        texts.append(run.text);
    }
    return texts;
}
