/*
 * A text box on the page, with a small bar for its font, size, colour and style, that breaks and
 * places its lines as the document will. Each change of looks or zoom goes through showLooks(),
 * which sets the font, has Letters adjust the widths and calls fit(); typing calls fit() directly.
 * fit() sets line distances, margins and size, and moveTo() then places text and bar together.
 * Sizes from outside are without zoom, and m_zoom is applied inside. For a turned page the text
 * lives in a graphics view, m_turned, and is otherwise a plain child.
 */
#include "ui/annot/KWTextEditCtrl.h"

#include <QAbstractTextDocumentLayout>
#include <QColorDialog>
#include <QComboBox>
#include <QGraphicsProxyWidget>
#include <QGraphicsView>
#include <QHBoxLayout>
#include <QPainter>
#include <QPointer>
#include <QSyntaxHighlighter>
#include <QTextBlock>
#include <QTextEdit>
#include <QToolButton>

#include "document/KWShownFont.h"
#include "ui/widgets/KWTools.h"

// As the document sets the text of its boxes, in px.
static const int marginLeft = 4, marginTop = 5, lineDistance = 3;
static const int frame = 1; // around the text

QStringList KWTextEditCtrl::families(QFontDatabase::WritingSystem of)
{
    QStringList names = QFontDatabase().families(of);
    const QStringList usual = { "宋体", "黑体", "楷体", "仿宋" }; // others have them
    // Backwards, as each is put in front: the usual names end up in the order written. Removing
    // them first avoids doubles, and they are offered even where they are not installed.
    for (int i = usual.size() - 1; i >= 0; --i) {
        names.removeAll(usual[i]);
        names.prepend(usual[i]);
    }
    return names;
}

// Letters as wide as the document will show them. No step of the user's, who could take it back.
class KWTextEditCtrl::Letters : public QSyntaxHighlighter {
public:
    using QSyntaxHighlighter::QSyntaxHighlighter;

    // Both are set by showLooks() before it calls rehighlight(), since they decide what
    // highlightBlock() does.
    bool halves = false;
    double em = 1; // px

protected:
    void highlightBlock(const QString &text) override
    {
        const QFont font = document()->defaultFont();
        const QFontMetricsF metrics(font);
        const bool placed = changesShape(text); // by its font
        for (int i = 0; halves && !placed && i < text.size(); ++i) {
            const double own = metrics.horizontalAdvance(text[i]);
            // letterRoom() is in parts of an em. With em 16 and a room of 0.5 a letter gets 8 px:
            // one 6 px wide is given 2 px of spacing, one 10 px wide is stretched to 80 percent.
            // One with a whole em that is 18 px wide stays as it is.
            const double all = letterRoom(text[i].unicode()) * em, room = all - own;
            const bool isWide = all > em / 2; // these are never drawn narrower
            if (text[i] < QLatin1Char(' ') || text[i].isSurrogate() || own <= 0 || all <= 0
                || (isWide && room <= 0))
                continue;
            QTextCharFormat letter;
            if (room > 0) { // wider ones are drawn narrower, narrow ones as they are
                letter.setFontLetterSpacingType(QFont::AbsoluteSpacing);
                letter.setFontLetterSpacing(room);
            } else {
                letter.setFontStretch(qRound(100 * all / own));
            }
            setFormat(i, 1, letter);
        }
    }
};

KWTextEditCtrl::KWTextEditCtrl(QWidget *parent)
    : QWidget(parent)
    , m_tools(new QWidget(this))
    , m_bold(new QToolButton)
    , m_italic(new QToolButton)
    , m_colorButton(new QToolButton)
    , m_family(new QComboBox)
    , m_size(new QComboBox)
    , m_text(new QTextEdit(this))
    , m_letters(new Letters(m_text->document()))
{
    m_tools->setObjectName(QStringLiteral("annotTextTools"));
    m_tools->setAttribute(Qt::WA_StyledBackground);
    // Clicks between the buttons would otherwise go on to the page below.
    m_tools->setAttribute(Qt::WA_NoMousePropagation);
    m_tools->setFocusPolicy(Qt::ClickFocus); // else a click on a button gives it to the page
    m_tools->setFocusProxy(m_text);
    loadStyleSheet(m_tools, QStringLiteral("annotplugin/style.qss"));
    addStyleSheet(m_tools, QStringLiteral("qss/fields.qss"));
    auto *row = new QHBoxLayout(m_tools);
    row->setContentsMargins(dpiScaled(5), dpiScaled(3), dpiScaled(5), dpiScaled(3));
    row->setSpacing(dpiScaled(3));
    const auto addButton = [&](QToolButton *button, const QString &text, const QString &tip) {
        button->setText(text);
        button->setToolTip(tip);
        button->setFixedSize(dpiScaled(26), dpiScaled(24));
        button->setFocusPolicy(Qt::NoFocus);
        row->addWidget(button);
    };
    addButton(m_bold, QStringLiteral("B"), QStringLiteral("加粗"));
    addButton(m_italic, QStringLiteral("I"), QStringLiteral("倾斜"));
    addButton(m_colorButton, QString(), QStringLiteral("文字颜色"));
    QFont bold = themeFont(15, QFont::Bold), italic = themeFont(15);
    italic.setItalic(true);
    m_bold->setFont(bold);
    m_italic->setFont(italic);
    m_bold->setCheckable(true);
    m_italic->setCheckable(true);
    m_family->addItems(families());
    m_family->setFixedWidth(dpiScaled(130));
    for (int size : QFontDatabase::standardSizes())
        m_size->addItem(QString::number(size));
    m_size->setFixedWidth(dpiScaled(58));
    row->addWidget(m_family);
    row->addWidget(m_size);

    m_text->setObjectName(QStringLiteral("annotText"));
    m_text->viewport()->setAutoFillBackground(false);
    m_text->setAcceptRichText(false);
    m_text->setWordWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    m_text->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_text->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // fit() sets the margins on the root frame instead, where each side can have its own.
    m_text->document()->setDocumentMargin(0);

    // activated comes from the user's choice alone, so setLooks() can fill both boxes and call
    // showLooks() once.
    const auto changed = QOverload<int>::of(&QComboBox::activated);
    connect(m_bold, &QToolButton::clicked, this, &KWTextEditCtrl::showLooks);
    connect(m_italic, &QToolButton::clicked, this, &KWTextEditCtrl::showLooks);
    connect(m_colorButton, &QToolButton::clicked, this, &KWTextEditCtrl::chooseColor);
    for (QComboBox *choice : { m_family, m_size })
        connect(choice, changed, this, [this] {
            showLooks();
            m_text->setFocus();
        });
    // Slots run in the order of their connection: whoever listens to textChanged finds the box
    // already fitted.
    connect(m_text, &QTextEdit::textChanged, this, &KWTextEditCtrl::fit);
    connect(m_text, &QTextEdit::textChanged, this, &KWTextEditCtrl::textChanged);
}

void KWTextEditCtrl::setText(const QString &text)
{
    setProperty("copiesFreely", text.isEmpty());
    m_text->setPlainText(text);
    m_text->moveCursor(QTextCursor::End);
    showLooks();
}

QString KWTextEditCtrl::text() const { return m_text->toPlainText(); }
bool KWTextEditCtrl::isEmpty() const { return text().trimmed().isEmpty(); }

QImage KWTextEditCtrl::letters() const
{
    // The image has the pixels of the screen, while the painter goes on in the widget's units. The
    // document's layout draws the letters without the dashed frame, the cursor or a selection.
    const double density = devicePixelRatioF();
    // More than the window shows may be more than the memory holds.
    QImage letters(
        m_text->size().boundedTo(parentWidget()->size()) * density, QImage::Format_ARGB32_Premultiplied);
    letters.setDevicePixelRatio(density);
    letters.fill(Qt::transparent);
    QPainter painter(&letters);
    QAbstractTextDocumentLayout::PaintContext looks;
    looks.palette.setColor(QPalette::Text, m_color);
    m_text->document()->documentLayout()->draw(&painter, looks);
    return letters;
}

static void choose(QComboBox *box, const QString &text)
{
    // A box that cannot be edited ignores a text that is not in its list, so the document's own
    // font or size is added first.
    if (box->findText(text) < 0)
        box->addItem(text); // the document's own
    box->setCurrentText(text);
}

void KWTextEditCtrl::setLooks(const stAnnotParam &looks)
{
    m_bold->setChecked(looks.bold);
    m_italic->setChecked(looks.italic);
    m_color = looks.textcolor;
    choose(m_family, looks.fontname);
    choose(m_size, QString::number(looks.fontsize));
    showLooks();
}

stAnnotParam KWTextEditCtrl::typed(const stAnnotParam &before) const
{
    // Starts from the looks given, so that what this box does not offer is handed back unchanged.
    stAnnotParam looks = before;
    looks.contents = textLines();
    looks.bold = m_bold->isChecked();
    looks.italic = m_italic->isChecked();
    looks.textcolor = m_color;
    looks.fontname = m_family->currentText();
    looks.fontsize = m_size->currentText().toInt();
    return looks;
}

QStringList KWTextEditCtrl::textLines() const
{
    QStringList lines;
    // Every line as it is broken on the screen becomes a line of its own, so the document need not
    // break them again.
    for (QTextBlock block = m_text->document()->begin(); block.isValid(); block = block.next()) {
        const QTextLayout *layout = block.layout();
        const bool fromRight = block.textDirection() == Qt::RightToLeft;
        for (int i = 0; i < layout->lineCount(); ++i) {
            const QTextLine line = layout->lineAt(i);
            lines.append(block.text().mid(line.textStart(), line.textLength()));
            // The invisible mark in front gives the line the direction of its paragraph where its
            // own first letters would give the other.
            if (lines.last().isRightToLeft() != fromRight) // the document knows no paragraphs
                lines.last().prepend(QChar(fromRight ? 0x200f : 0x200e));
        }
        if (block.text().isEmpty() && (lines.isEmpty() || !lines.last().isEmpty()))
            lines.append(QString());
    }
    return lines;
}

// Points to px at 96 dpi, with the zoom: 12 pt at zoom 1.5 is 12 * 96 / 72 * 1.5 = 24. Never below
// 1, even for a size that is no number.
double KWTextEditCtrl::em() const { return qMax(1.0, m_size->currentText().toInt() * 96 / 72.0 * m_zoom); }

// Of its very size: in whole pixels, lines would break where the document has room, or run over its frame.
QFont KWTextEditCtrl::font() const
{
    QFont font(m_family->currentText());
    // Set in points because these may be fractions. 24 px become 18 pt on a screen of 96 dpi.
    font.setPointSizeF(em() * 72 / m_text->viewport()->logicalDpiY());
    font.setHintingPreference(QFont::PreferNoHinting);
    font.setBold(m_bold->isChecked());
    font.setItalic(m_italic->isChecked());
    return shownFont(font);
}

void KWTextEditCtrl::showLooks()
{
    m_colorButton->setStyleSheet(
        QStringLiteral("QToolButton{background:%1;border:4px solid #FAFAFA;}").arg(m_color.name()));
    // Styling is not typing: without this, textChanged would tell listeners of a change that the
    // user has not made. It lasts to the end of the method and so covers fit() too.
    const QSignalBlocker quiet(m_text);
    m_text->setStyleSheet(
        QStringLiteral("#annotText{background:transparent;border:1px dashed #3B86F5;color:%1;}")
            .arg(m_color.name()));
    m_text->setFont(font());
    m_letters->halves = hasHalfLetters(m_family->currentText());
    m_letters->em = em();
    // After the font is set, since the widths are measured with the document's default font.
    m_letters->rehighlight();
    fit();
}

void KWTextEditCtrl::chooseColor()
{
    // The dialog runs its own event loop, in which this box may be deleted.
    const QPointer<KWTextEditCtrl> alive(this);
    const QColor color = QColorDialog::getColor(m_color, this);
    if (!alive || !color.isValid())
        return;
    m_color = color;
    showLooks();
    m_text->setFocus();
}

void KWTextEditCtrl::setEditSize(const QSizeF &size)
{
    // Kept without zoom, and at least 50 by 25. The width is final, the height a minimum that
    // fit() exceeds for longer text.
    m_least = size.expandedTo({ 50, 25 });
    fit();
}

QSizeF KWTextEditCtrl::editSize() const
{
    // Undoes what fit() adds: first the frame on both sides, then the zoom.
    return QSizeF(m_text->size() - QSize(2 * frame, 2 * frame)) / m_zoom;
}

void KWTextEditCtrl::setZoom(double zoom)
{
    if (zoom == m_zoom)
        return;
    m_zoom = zoom;
    showLooks();
}

// Pasted text brings lines without a distance. Who takes it back takes back no step more.
void KWTextEditCtrl::spaceLines()
{
    QFont asInDocument = font(); // which rounds the size of the unzoomed letters
    asInDocument.setPixelSize(qMax(1, qRound(em() / m_zoom)));
    // The distance makes up for what the zoomed font is high by itself. At zoom 2, if the unzoomed
    // font is 19 px high and the zoomed one 37.5, lines stand (19 + 3) * 2 = 44 apart and the
    // distance is 6.5.
    const double height = (QFontMetricsF(asInDocument).height() + lineDistance) * m_zoom;
    QTextBlockFormat lines;
    lines.setLineHeight(height - QFontMetricsF(font()).height(), QTextBlockFormat::LineDistanceHeight);
    for (QTextBlock block = m_text->document()->begin(); block.isValid(); block = block.next()) {
        // The first block that differs has the whole document set at once, and with matching
        // blocks nothing is touched. Joined to the edit before, the change is undone together with
        // it. Signals are held back, as textChanged would call fit() and come here again.
        if (block.blockFormat().lineHeight() == lines.lineHeight())
            continue;
        const QSignalBlocker quiet(m_text);
        QTextCursor all(m_text->document());
        all.joinPreviousEditBlock();
        all.select(QTextCursor::Document);
        all.mergeBlockFormat(lines);
        all.endEditBlock();
        return;
    }
}

// The text keeps its width and grows downwards.
void KWTextEditCtrl::fit()
{
    spaceLines();
    const int left = qRound(marginLeft * m_zoom);
    // The document has its letters stand one em below the margin, however high their font is.
    const double ascent = QFontMetricsF(m_text->document()->defaultFont()).ascent();
    // With em 16 and an ascent of 14 at zoom 1 the margin is 5 + 16 - 14 = 7. Fonts with a very
    // high ascent would make it negative, so it ends at 0.
    const int top = qMax(0, qRound(marginTop * m_zoom + em() - ascent));
    const int width = qRound(m_least.width() * m_zoom);
    const int right = text().isRightToLeft() ? left : 0;
    QTextFrameFormat margins = m_text->document()->rootFrame()->frameFormat();
    // Compared first, because setting the format counts as a change of the document even if it is
    // the same.
    if (margins.leftMargin() != left || margins.topMargin() != top || margins.rightMargin() != right) {
        margins.setLeftMargin(left);
        margins.setRightMargin(right);
        margins.setTopMargin(top);
        const QSignalBlocker quiet(m_text);
        m_text->document()->rootFrame()->setFrameFormat(margins);
    }
    m_text->document()->setTextWidth(width);
    // Measured after width and margins are set, since they decide how the lines break. The top
    // margin is part of the document's height already and is added once more as room at the foot.
    const int height = qMax(
        qRound(m_least.height() * m_zoom), int(m_text->document()->size().height()) + top);
    const QSize before = m_text->size();
    m_text->setFixedSize(width + 2 * frame, height + 2 * frame);
    moveTo(m_place);
    // Last, so that listeners find the box in its new size and place.
    if (m_text->size() != before)
        emit resized();
}

void KWTextEditCtrl::moveTo(QPoint place)
{
    m_place = place;
    m_tools->resize(m_tools->sizeHint());
    // The place is where the text begins, inside the frame, and the box turns about it. Turned by
    // 90 degrees, a box 102 by 52 covers 52 px across, to the left of the place, and 102 px down.
    const QRect text = QTransform()
                           .rotate(m_turn)
                           .mapRect(QRect(QPoint(-frame, -frame), m_text->size()))
                           .translated(place);
    if (m_turned) {
        m_turned->setSceneRect(QRectF(QPointF(), m_text->size()));
        m_turned->resize(text.size());
    }
    // Above the text where there is room, and never cut off by the edge of the window.
    const int distance = dpiScaled(4), above = text.y() - distance - m_tools->height();
    // In a window 800 wide, a bar of 300 for a text at x 600 starts at 500. If the window is
    // narrower than the bar, its left end stays in sight.
    const int left = qMax(0, qMin(text.x(), parentWidget()->width() - m_tools->width()));
    const QRect tools(QPoint(left, above >= 0 ? above : text.bottom() + 1 + distance), m_tools->size());
    // This widget spans both text and bar, so the children are placed relative to the corner of
    // the two together.
    const QRect all = text | tools;
    setGeometry(all);
    m_tools->move(tools.topLeft() - all.topLeft());
    (m_turned ? static_cast<QWidget *>(m_turned) : m_text)->move(text.topLeft() - all.topLeft());
}

void KWTextEditCtrl::setTurn(int degrees)
{
    if (degrees == m_turn)
        return;
    m_turn = degrees;
    const bool focused = m_text->hasFocus(), shown = isVisible();
    if (m_turned) {
        // The proxy would delete the text along with the scene, so it has to let go before the
        // view is deleted.
        m_text->graphicsProxyWidget()->setWidget(nullptr);
        m_text->setParent(this);
        delete m_turned;
        m_turned = nullptr;
    }
    m_text->setAttribute(Qt::WA_TranslucentBackground, degrees);
    if (degrees) {
        m_turned = new QGraphicsView(this);
        m_turned->setScene(new QGraphicsScene(m_turned));
        m_turned->setStyleSheet(QStringLiteral("background:transparent;border:none;"));
        m_turned->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        m_turned->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        m_turned->rotate(degrees);
        // A scene takes only widgets without a parent.
        m_text->setParent(nullptr); // as scenes want it
        m_turned->scene()->addWidget(m_text);
        m_turned->show();
    }
    m_tools->setFocusProxy(m_turned ? static_cast<QWidget *>(m_turned) : m_text);
    // Changing its parent has hidden the text and taken its focus. It is shown here, and open()
    // gives the focus back if the text had it.
    m_text->show();
    fit();
    if (shown && focused)
        open();
}

void KWTextEditCtrl::open()
{
    show();
    raise();
    m_text->setFocus();
    if (m_turned) // last: who is focused last tells the input method his place, and the text knows only its
                  // own
        m_turned->setFocus();
}
