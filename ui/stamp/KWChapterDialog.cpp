/*
 * Draws a ruled stamp with a text, a number and a date, and lets the user fill it in with a live
 * preview. Each change of a field or model runs onUpdateImage(), which draws the whole stamp again
 * and keeps it in m_picture, the picture that stampPixmap() returns. DateStampPainter settles the
 * size in its constructor, because the size depends on the font and the length of the text, and
 * paints in draw().
 */
#include "ui/stamp/KWChapterDialog.h"

#include <QCheckBox>
#include <QDateEdit>
#include <QFormLayout>
#include <QIntValidator>
#include <QLineEdit>
#include <QPainter>
#include <QVBoxLayout>

#include "base/KWText.h"
#include "document/KWShownFont.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/stamp/AffixEntry.h"
#include "ui/stamp/ColorBox.h"
#include "ui/stamp/StampShelf.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

// ---- the picture ----

namespace {

// Serves for one drawing. It refers to the stamp without copying it, so the stamp must live until
// draw() has returned.
class DateStampPainter {
public:
    DateStampPainter(const DateStamp &stamp);
    QPixmap draw();

private:
    void drawColumn(); // the text runs down the left side
    void drawBand();   // it runs along the top
    void centred(int left, int top, int right, int bottom, const QString &text);

    const DateStamp &m_stamp;
    const QString m_date;
    QFont m_font;
    // The right and lower edges of the frame, not its size: the frame begins at 5, 5.
    int m_width = 0, m_height = 0;
    QPainter m_painter;
};

DateStampPainter::DateStampPainter(const DateStamp &stamp)
    : m_stamp(stamp)
    , m_date(timeToText(stamp.date.startOfDay(), "yyyy年MM月dd日"))
    , m_font(QStringLiteral("宋体"))
{
    m_font.setPixelSize(stamp.model == 0 ? 18 : 12);
    const QFontMetrics metrics(m_font);
    const int count = stamp.content.size(), line = metrics.height();
    // The stamp grows along the side on which the content runs, with twice the room of a wide
    // character for each one. If such a character is 12 pixels wide, five of them need 120 and the
    // band becomes wider than its minimum of 102; an empty text leaves the minimum.
    if (stamp.model == 1) {
        m_width = qMax(102, 2 * count * metrics.horizontalAdvance(QStringLiteral("中")));
        m_height = 64;
    } else {
        m_width = stamp.model == 0 ? 165 : 115;
        m_height = qMax(stamp.model == 0 ? 75 : 55, 2 * count * line);
    }
}

QPixmap DateStampPainter::draw()
{
    // Five pixels more than the far edges, the same margin as at the left and top.
    QPixmap picture = newStampPicture(QSize(m_width + 5, m_height + 5));
    m_painter.begin(&picture);
    m_painter.setRenderHint(QPainter::TextAntialiasing);
    m_painter.setPen(QPen(m_stamp.color, 2, Qt::SolidLine, Qt::SquareCap, Qt::BevelJoin));
    m_painter.setFont(m_font);
    // The last two arguments are a size, so the frame ends exactly at m_width and m_height, where
    // the lines of the cells end too.
    m_painter.drawRect(5, 5, m_width - 5, m_height - 5);
    m_stamp.model == 1 ? drawBand() : drawColumn();
    // The painter is a member and outlives this local picture, so it must let go of it before the
    // return.
    m_painter.end();
    return picture;
}

// Takes the four edges of a cell. A text too long for it sticks out evenly instead of being cut
// off.
void DateStampPainter::centred(int left, int top, int right, int bottom, const QString &text)
{
    m_painter.drawText(
        QRect(left, top, right - left, bottom - top), Qt::AlignCenter | Qt::TextDontClip, text);
}

void DateStampPainter::drawColumn()
{
    // Left of the divider stands the content; to its right the number is above the middle and the
    // date below. With model 0, 165 wide, 第 takes 34 to 54, 号 takes 141 to 161 and the number lies
    // between them.
    const int divider = m_stamp.model == 0 ? 30 : 25, middle = m_height / 2, count = m_stamp.content.size();
    const int sign = m_stamp.model == 0 ? 20 : 16; // room for one character
    m_painter.drawLine(divider, 5, divider, m_height);
    m_painter.drawLine(divider, middle, m_width, middle);
    centred(divider + 4, 5, divider + 4 + sign, middle, QStringLiteral("第"));
    centred(m_width - 4 - sign, 5, m_width - 4, middle, QStringLiteral("号"));
    centred(divider + 4 + sign, 5, m_width - 4 - sign, middle, m_stamp.number);
    centred(divider, middle, m_width, m_height, m_date);
    if (changesShape(m_stamp.content)) { // its letters join, and run down with their line
        // With the origin at the top of the divider and a quarter turn, x runs down and y runs
        // left, so this rectangle covers the column from the divider back to the frame. Whatever
        // is drawn afterwards would be turned too, so this has to come last.
        m_painter.translate(divider, 5);
        m_painter.rotate(90);
        centred(0, 0, m_height - 5, divider - 5, m_stamp.content);
        return;
    }
    // Multiplying before dividing keeps rounding from adding up, and the last cell ends at
    // m_height. A height of 108 and three characters give edges at 5, 39, 73 and 108. An empty
    // text never reaches the division.
    for (int i = 0; i < count; ++i)
        centred(5, 5 + (m_height - 5) * i / count, divider, 5 + (m_height - 5) * (i + 1) / count,
            m_stamp.content.mid(i, 1));
}

void DateStampPainter::drawBand()
{
    // A height of 64 gives lines at 21 and 42, with the content above them, the number between and
    // the date below.
    const int third = m_height / 3, count = m_stamp.content.size();
    for (int line : { third, 2 * third })
        m_painter.drawLine(5, line, m_width, line);
    centred(8, third, 24, 2 * third, QStringLiteral("第"));
    centred(m_width - 19, third, m_width - 3, 2 * third, QStringLiteral("号"));
    centred(24, third, m_width - 19, 2 * third, m_stamp.number);
    centred(5, 2 * third, m_width, m_height, m_date);
    if (changesShape(m_stamp.content))
        return centred(5, 5, m_width, third, m_stamp.content);
    // Shares out the width as drawColumn() shares out the height, so the last cell ends at
    // m_width.
    for (int i = 0; i < count; ++i)
        centred(5 + (m_width - 5) * i / count, 5, 5 + (m_width - 5) * (i + 1) / count, third,
            m_stamp.content.mid(i, 1));
}

} // namespace

QPixmap drawDateStamp(const DateStamp &stamp) { return DateStampPainter(stamp).draw(); }

// ---- the dialog ----

KWChapterDialog::KWChapterDialog(IKWMainWindow *window)
    : KWDialog(window)
    , m_models(new StampShelf(
          { QStringLiteral("选择戳记"), QStringLiteral("戳记模型样式"), QString(), QString() }, 270))
    , m_content(new QLineEdit(QStringLiteral("岫云阅读器")))
    , m_number(new QLineEdit(QStringLiteral("0001")))
    , m_date(new QDateEdit(QDate::currentDate()))
    , m_color(new ColorBox({}, Qt::blue))
    , m_sign(new QCheckBox(QStringLiteral("应用签名")))
{
    setWindowTitle(QStringLiteral("戳记"));
    // The picture grows with the text, so this also limits its size.
    m_content->setMaxLength(50);
    m_number->setMaxLength(4);
    // Leading zeros as in 0001 pass. An empty field counts as unfinished input, which a validator
    // lets stand, so accept() has to test for it.
    m_number->setValidator(new QIntValidator(0, 9999, m_number));
    m_number->setPlaceholderText(QStringLiteral("不超四位的编号"));
    m_date->setDisplayFormat(QStringLiteral("yyyy-MM-dd"));

    auto *left = new QFormLayout, *right = new QFormLayout;
    left->addRow(QStringLiteral("戳记内容"), m_content);
    left->addRow(QStringLiteral("日期"), m_date);
    right->addRow(QStringLiteral("批示序号"), m_number);
    right->addRow(QStringLiteral("颜色"), m_color);
    auto *fields = new QHBoxLayout;
    fields->setSpacing(dpiScaled(24));
    for (QFormLayout *form : { left, right }) {
        form->setHorizontalSpacing(dpiScaled(10));
        form->setVerticalSpacing(dpiScaled(12));
        form->setLabelAlignment(Qt::AlignRight | Qt::AlignVCenter);
        fields->addLayout(form, 1);
    }
    auto *content = new QWidget;
    QVBoxLayout *column = newStampColumn(content);
    column->addWidget(m_models, 1);
    column->addLayout(fields);
    column->addWidget(m_sign);
    column->addLayout(newDialogButtons(this, true));
    setContentWidget(content);
    setFixedSize(dpiScaled(560), dpiScaled(530));

    connect(m_models, &StampShelf::chosen, this, &KWChapterDialog::onUpdateImage);
    connect(m_content, &QLineEdit::textChanged, this, &KWChapterDialog::onUpdateImage);
    connect(m_number, &QLineEdit::textChanged, this, &KWChapterDialog::onUpdateImage);
    connect(m_date, &QDateEdit::dateChanged, this, &KWChapterDialog::onUpdateImage);
    connect(m_color, &ColorBox::colorChosen, this, &KWChapterDialog::onUpdateImage);
    // m_picture is null until onUpdateImage() runs, so the choice of model 0 is made after the
    // connections.
    m_models->setNames(
        { QStringLiteral("戳记模型一"), QStringLiteral("戳记模型二"), QStringLiteral("戳记模型三") }, 0);
}

void KWChapterDialog::onUpdateImage()
{
    // A negative row, when none is chosen, is drawn as model 0.
    m_picture = drawDateStamp({ qMax(0, m_models->current()), m_content->text(), m_number->text(),
        m_date->date(), m_color->color() });
    m_models->showPicture(m_picture);
}

// Only the number is required; without content the stamp keeps an empty cell.
void KWChapterDialog::accept()
{
    if (m_number->text().isEmpty())
        KWMessageBox::tell(this, QStringLiteral("请输入正确文号！"));
    else
        KWDialog::accept();
}

// Gives the picture as last previewed. The pointer is written to without a test, so it must not be
// null.
QPixmap KWChapterDialog::stampPixmap(bool *sign) const
{
    *sign = m_sign->isChecked();
    return m_picture;
}
