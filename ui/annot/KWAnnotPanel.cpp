/*
 * Lets the user choose width, transparency and colour for new annotations and hands the choice out
 * as one parameter record. The sliders stand on one page and the colour buttons on another, and
 * one of the two is shown at a time. A choice goes both into a pen shared by all panels and into
 * the record of this panel; currentPen() copies the shared pen into the record again. Colour and
 * transparency share one QColor, so each handler carries over the part it does not set.
 */
#include "ui/annot/KWAnnotPanel.h"

#include <QColorDialog>
#include <QComboBox>
#include <QLabel>
#include <QPointer>
#include <QSlider>
#include <QToolButton>
#include <QVBoxLayout>

#include "ui/frame/IKWMainWindow.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/TextColours.h"

// The id is what on_selected_textcolor() takes. A colour of 0 marks the entry that opens the
// colour dialog; an id that is not listed, such as 5, leaves the pen as it is.
static const struct {
    int id;
    const char *name;
    QRgb color;
} colors[] = { { 1, "红色", 0xffff0000 }, { 2, "黑色", 0xff000000 }, { 3, "蓝色", 0xff0000ff },
    { 4, "绿色", 0xff00ff00 }, { 6, "其他颜色", 0 } };

// Every document has a panel; the pen stays the same from one to the next.
static struct {
    int width = stAnnotParam().linewidth;
    QColor color = stAnnotParam().color;
} chosenPen;

KWAnnotPanel::KWAnnotPanel(IKWMainWindow *window)
    : m_window(window)
    , m_pages{ makeLinePage(), makeColorPage() }
{
    loadStyleSheet(this, QStringLiteral("annotplugin/style.qss"));
    addStyleSheet(this, QStringLiteral("qss/fields.qss"));
    auto *column = new QVBoxLayout(this);
    const int margin = dpiScaled(12);
    column->setContentsMargins(margin, dpiScaled(8), margin, dpiScaled(10));
    for (QWidget *page : m_pages)
        column->addWidget(page);
    setFixedWidth(dpiScaled(230));
    setAttribute(Qt::WA_NoMousePropagation); // a click beside a slider would close the menu
    setFocusPolicy(Qt::TabFocus);            // the menu gives it the keys with the first arrow or Tab
    showControlsFor(0);
}

// The record is a member, so the pointer is good for as long as the panel lives. What was chosen
// in the panel of another document gets into this record with the copy made here.
stAnnotParam *KWAnnotPanel::currentPen()
{
    if (m_window)
        m_param.creator = m_window->invoke(QStringLiteral("getUserName")).toString();
    m_param.linewidth = chosenPen.width;
    m_param.color = chosenPen.color;
    return &m_param;
}

void KWAnnotPanel::setAnnotType(int type)
{
    m_param.type = hasAnnotRecord(type) ? type : AnnotNone; // which draws nothing
}

void KWAnnotPanel::showControlsFor(int page)
{
    if (page != 0 && page != 1)
        return;
    m_pages[page]->show();
    m_pages[1 - page]->hide();
    m_width->setValue(chosenPen.width); // it may have been chosen elsewhere
    // Gives back the percentage that was set: 30% was stored as alpha 178, 178 / 255 is 0.698,
    // which rounds to 70, and 100 - 70 is 30.
    m_transparency->setValue(100 - qRound(chosenPen.color.alphaF() * 100));
    adjustSize();
}

void KWAnnotPanel::focusInEvent(QFocusEvent *) { focusNextPrevChild(true); }

// A menu would look for its next entry, and there is none.
bool KWAnnotPanel::focusNextPrevChild(bool next)
{
    // The focus chain is a ring through the whole window, so the walk skips what is outside the
    // panel and comes from the last control back to the first. If nothing else can take the keys,
    // it ends where it began.
    QWidget *const from = focusWidget() ? focusWidget() : this;
    QWidget *to = from;
    do
        to = next ? to->nextInFocusChain() : to->previousInFocusChain();
    while (to != from
        && !(isAncestorOf(to) && to->isVisible() && to->isEnabled() && to->focusPolicy() & Qt::TabFocus));
    to->setFocus(Qt::TabFocusReason);
    return true;
}

// The slider and the list beside it show the same number.
KWAnnotPanel::Range KWAnnotPanel::addRange(
    QWidget *page, const QString &label, int least, int step, int steps, const QString &unit)
{
    // The page must have a QVBoxLayout, as newPage() makes it; the cast does not check.
    auto *column = static_cast<QVBoxLayout *>(page->layout());
    auto *caption = new QLabel(label);
    setTextColour(caption, quietText);
    column->addWidget(caption);
    const Range range = { new QSlider(Qt::Horizontal), new QComboBox };
    // With least 0, step 10 and 11 steps the slider runs from 0 to 100, and the list gets one
    // entry for each ten.
    range.slider->setRange(least, least + step * (steps - 1));
    range.slider->setPageStep(step);
    for (int i = 0; i < steps; ++i)
        range.choice->addItem(QString::number(least + i * step) + unit);
    range.choice->setFixedWidth(dpiScaled(68));
    auto *row = new QHBoxLayout;
    row->addWidget(range.slider, 1);
    row->addWidget(range.choice);
    column->addLayout(row);
    // Between two steps the list shows the lower one: 37 gives entry 3, "30%", while the pen keeps
    // 37. The list does not push the slider back, as activated() comes from the user's choice and
    // not from setCurrentIndex().
    connect(range.slider, &QSlider::valueChanged, range.choice,
        [=](int value) { range.choice->setCurrentIndex((value - least) / step); });
    connect(range.choice, QOverload<int>::of(&QComboBox::activated), range.slider,
        [=](int index) { range.slider->setValue(least + index * step); });
    return range;
}

static QWidget *newPage()
{
    auto *page = new QWidget;
    auto *column = new QVBoxLayout(page);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(dpiScaled(4));
    return page;
}

QWidget *KWAnnotPanel::makeLinePage()
{
    QWidget *page = newPage();
    m_width = addRange(page, QStringLiteral("线条宽度"), 1, 1, 11, QString()).slider;
    connect(m_width, &QSlider::valueChanged, this, &KWAnnotPanel::setWidth);
    m_transparency = addRange(page, QStringLiteral("透明度"), 0, 10, 11, QStringLiteral("%")).slider;
    connect(m_transparency, &QSlider::valueChanged, this, [this](int percent) {
        QColor color = chosenPen.color;
        // Whole numbers, rounded down: 30% gives 70 * 255 / 100 = 178.
        color.setAlpha((100 - percent) * 255 / 100);
        setColor(color);
    });
    return page;
}

void KWAnnotPanel::setWidth(int width) { m_param.linewidth = chosenPen.width = width; }
void KWAnnotPanel::setColor(const QColor &color) { m_param.color = chosenPen.color = color; }

QWidget *KWAnnotPanel::makeColorPage()
{
    QWidget *page = newPage();
    auto *caption = new QLabel(QStringLiteral("线条颜色"));
    setTextColour(caption, quietText);
    page->layout()->addWidget(caption);
    auto *row = new QHBoxLayout;
    for (const auto &color : colors) {
        auto *button = new QToolButton;
        button->setFixedSize(dpiScaled(24), dpiScaled(24));
        button->setToolTip(QString::fromUtf8(color.name));
        const QString ground = color.color
            ? QColor(color.color).name()
            : QStringLiteral("qconicalgradient(cx:0.5,cy:0.5,angle:0,stop:0 red,stop:0.17 yellow,"
                             "stop:0.33 lime,stop:0.5 cyan,stop:0.67 blue,stop:0.83 magenta,stop:1 red)");
        button->setStyleSheet(QStringLiteral("QToolButton{background:%1;border:1px solid #C1C1C1;"
                                             "border-radius:3px;}QToolButton:hover,QToolButton:focus"
                                             "{border:2px solid #3B86F5;}")
                                  .arg(ground));
        const int id = color.id;
        connect(button, &QToolButton::clicked, this, [this, id] { on_selected_textcolor(id); });
        row->addWidget(button);
    }
    static_cast<QVBoxLayout *>(page->layout())->addLayout(row);
    return page;
}

void KWAnnotPanel::on_selected_textcolor(int id)
{
    // The colour dialog runs an event loop of its own, in which the document and this panel may
    // go. The menu is hidden first, since an open popup would hold mouse and keys.
    const QPointer<KWAnnotPanel> alive(this);
    if (QWidget *menu = parentWidget())
        menu->hide();
    QColor chosen;
    for (const auto &color : colors)
        if (color.id == id && color.color)
            chosen = QColor(color.color);
    if (id == 6)
        chosen = QColorDialog::getColor(chosenPen.color, m_window);
    // A cancelled dialog gives an invalid colour.
    if (!alive || !chosen.isValid())
        return;
    // The colours of the table are opaque; without this a new colour would undo the chosen
    // transparency.
    chosen.setAlpha(chosenPen.color.alpha());
    setColor(chosen);
    emit colorChosen();
}
