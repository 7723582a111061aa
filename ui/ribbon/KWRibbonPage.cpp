/*
 * Lays out one ribbon tab: boxes place small controls in a grid, groups line up boxes and big
 * controls, and the page shifts a content widget with the groups sideways under two arrows. When
 * the page or its content changes size, fit() gives the boxes their texts back, takes them away
 * from the last box on until the content fits, and lets scrollBy() correct the offset. A control
 * that appears or vanishes tells its box or group, the group hides or shows itself, and the
 * content's layout request leads back to fit(). Only scrollBy() changes m_offset.
 */
#include "ui/ribbon/KWRibbonPage.h"

#include <QApplication>
#include <QGridLayout>
#include <QLabel>
#include <QPainter>
#include <QToolButton>
#include <QWheelEvent>

#include "ui/ribbon/KWRibbonControl.h"
#include "ui/widgets/KWTools.h"

namespace {

// Before scaling. Three tight rows of 22 fill it exactly; two loose rows take 24 + 8 + 24 = 56.
const int contentHeight = 66;
const int captionHeight = 17;

// scrollTo() and scrollBy() share this width, so a control brought into view stops clear of the
// arrow.
int arrowWidth() { return dpiScaled(16); }

} // namespace

KWRibbonBox::KWRibbonBox(int columns, QWidget *parent)
    : QWidget(parent)
    , m_grid(new QGridLayout(this))
    , m_columns(columns)
{
    m_grid->setContentsMargins(dpiScaled(2), 0, dpiScaled(2), 0);
    m_grid->setHorizontalSpacing(dpiScaled(4));
    m_grid->setAlignment(Qt::AlignVCenter);
}

void KWRibbonBox::addControl(KWRibbonControl *control, const KWRibbonPlace &place)
{
    m_controls.append({ control, place });
    control->setParent(this);
    connect(control, &KWRibbonControl::shownChanged, this, &KWRibbonBox::shownChanged);
    // The whole grid is laid out again, because one more control can widen the columns or add the
    // row that makes the others lower.
    arrange();
}

void KWRibbonBox::arrange()
{
    // With m_columns 0 the widest control sets the number of columns. Spans of 1, 1 and 3 give
    // three columns: the first two controls share row 0, and the third, as 2 + 3 > 3, goes to row
    // 1.
    int columns = m_columns;
    for (const auto &entry : qAsConst(m_controls)) {
        if (m_columns <= 0)
            columns = qMax(columns, entry.second.colSpan);
        m_grid->removeWidget(entry.first);
    }
    int row = 0, column = 0, last = 0;
    for (const auto &entry : qAsConst(m_controls)) {
        const KWRibbonPlace &place = entry.second;
        // A control with a place of its own does not move the running position, but its row counts
        // for the height below.
        if (place.row >= 0 && place.column >= 0) {
            m_grid->addWidget(entry.first, place.row, place.column, 1, place.colSpan);
            last = qMax(last, place.row);
            continue;
        }
        // At column 0 there is no break, so a control wider than the box does not leave an empty
        // row before it.
        if (column > 0 && column + place.colSpan > columns) {
            ++row;
            column = 0;
        }
        m_grid->addWidget(entry.first, row, column, 1, place.colSpan);
        column += place.colSpan;
        last = qMax(last, row);
    }
    // last is an index, so 2 already means a third row.
    const bool tight = last > 1; // three rows just fit
    m_grid->setVerticalSpacing(tight ? 0 : dpiScaled(8));
    for (const auto &entry : qAsConst(m_controls))
        entry.first->widget()->setFixedHeight(dpiScaled(tight ? 22 : 24));
}

// Layouts learn of it at once, up to the page's content.
void KWRibbonBox::setCompact(bool on)
{
    // The style a button must have to be switched. The mark tells buttons made compact here from
    // those that were built with a picture alone, so switching back does not give the latter a
    // text.
    const Qt::ToolButtonStyle before = on ? Qt::ToolButtonTextBesideIcon : Qt::ToolButtonIconOnly;
    const char *mark = "compact"; // some buttons never show a text
    for (const auto &entry : qAsConst(m_controls)) {
        auto *button = qobject_cast<QToolButton *>(entry.first->widget());
        if (!button || button->toolButtonStyle() != before || button->property(mark).toBool() == on)
            continue;
        // Without a picture the button would be left blank.
        if (on && button->icon().isNull())
            continue;
        button->setProperty(mark, on);
        button->setToolButtonStyle(on ? Qt::ToolButtonIconOnly : Qt::ToolButtonTextBesideIcon);
        entry.first->layout()->activate();
    }
    // Goes up from the box to the page's content and renews the layouts on the way. fit() reads
    // the content's sizeHint() right after this call and would otherwise get the old width.
    for (QWidget *part = this; part && !qobject_cast<KWRibbonPage *>(part); part = part->parentWidget()) {
        if (part->layout()) {
            part->layout()->invalidate();
            part->layout()->activate();
        }
    }
}

KWRibbonGroup::KWRibbonGroup(const QString &text, QWidget *parent)
    : QFrame(parent)
    , m_row(new QHBoxLayout)
{
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(dpiScaled(7), dpiScaled(4), dpiScaled(6), dpiScaled(3));
    column->setSpacing(0);
    m_row->setSpacing(dpiScaled(2));
    auto *content = new QWidget(this);
    content->setFixedHeight(dpiScaled(contentHeight));
    content->setLayout(m_row);
    m_row->setContentsMargins(0, 0, 0, 0);
    column->addWidget(content);
    auto *caption = new QLabel(text, this);
    caption->setObjectName(QStringLiteral("groupCaption"));
    caption->setFixedHeight(dpiScaled(captionHeight));
    caption->setAlignment(Qt::AlignCenter);
    column->addWidget(caption);
}

// A big control closes the open box, which keeps the order of the calls: small, small, big, small
// gives a box with two controls, the big one, and a second box.
void KWRibbonGroup::addControl(KWRibbonControl *control, bool big, const KWRibbonPlace &place)
{
    if (big) {
        connect(control, &KWRibbonControl::shownChanged, this, &KWRibbonGroup::hideWhenEmpty);
        m_row->addWidget(control);
        m_open = nullptr;
        return;
    }
    KWRibbonBox *box = m_open ? m_open : addBox(0);
    box->addControl(control, place);
    // Set after addBox(), which clears m_open. A box that a caller asks for itself therefore never
    // takes in the small controls that follow.
    m_open = box;
}

KWRibbonBox *KWRibbonGroup::addBox(int columns)
{
    m_open = nullptr;
    auto *box = new KWRibbonBox(columns, this);
    connect(box, &KWRibbonBox::shownChanged, this, &KWRibbonGroup::hideWhenEmpty);
    m_row->addWidget(box);
    return box;
}

// A group without controls stays visible. isHidden() asks for the control's own state; isVisible()
// would be false for each control of a hidden group, and the group could never come back.
void KWRibbonGroup::hideWhenEmpty()
{
    const QList<KWRibbonControl *> controls = findChildren<KWRibbonControl *>();
    bool shown = controls.isEmpty();
    for (const KWRibbonControl *control : controls)
        shown = shown || !control->isHidden();
    setVisible(shown);
}

// The line parts this group from the one before it.
void KWRibbonGroup::paintEvent(QPaintEvent *)
{
    // The group at the left margin draws no line. If the first group is hidden, the next one moves
    // to the margin and loses its line too.
    if (x() > parentWidget()->layout()->contentsMargins().left())
        QPainter(this).fillRect(0, dpiScaled(8), 1, height() - dpiScaled(16), QColor(0xE5, 0xE5, 0xE5));
}

KWRibbonPage::KWRibbonPage(QWidget *parent)
    : QWidget(parent)
    , m_content(new QWidget(this))
    , m_left(new QToolButton(this))
    , m_right(new QToolButton(this))
{
    auto *row = new QHBoxLayout(m_content);
    row->setContentsMargins(dpiScaled(4), 0, dpiScaled(4), 0);
    row->setSpacing(0);
    row->setSizeConstraint(QLayout::SetMinAndMaxSize);
    m_content->installEventFilter(this);
    const int step = dpiScaled(160);
    for (QToolButton *arrow : { m_left, m_right }) {
        arrow->setObjectName(QStringLiteral("scrollArrow"));
        arrow->setArrowType(arrow == m_left ? Qt::LeftArrow : Qt::RightArrow);
        arrow->setAutoRepeat(true);
        // A click on an arrow leaves the keyboard focus where it was.
        arrow->setFocusPolicy(Qt::NoFocus);
        connect(arrow, &QToolButton::clicked, this, [=] { scrollBy(arrow == m_left ? -step : step); });
    }
    // The signal covers the whole application, hence the check that the control lies in this page.
    connect(qApp, &QApplication::focusChanged, m_content, [this](QWidget *, const QWidget *control) {
        if (control && m_content->isAncestorOf(control))
            scrollTo(control);
    });
}

KWRibbonGroup *KWRibbonPage::addGroup(const QString &text)
{
    auto *group = new KWRibbonGroup(text, m_content);
    m_content->layout()->addWidget(group);
    return group;
}

bool KWRibbonPage::event(QEvent *event)
{
    if (event->type() == QEvent::Show)
        fit();
    return QWidget::event(event);
}

void KWRibbonPage::resizeEvent(QResizeEvent *) { fit(); }

// Starts from full texts, so that boxes regain them when the page grows. With 800 pixels for a
// content of 950 and 100 saved by each box, the last two become compact (850, then 750) and the
// rest keep their texts.
void KWRibbonPage::fit()
{
    // Compacting and adjustSize() resize the content, whose event filter calls fit() again; the
    // flag stops that recursion.
    if (m_fitting) // the content tells of each step
        return;
    m_fitting = true;
    const QList<KWRibbonBox *> boxes = m_content->findChildren<KWRibbonBox *>();
    for (KWRibbonBox *box : boxes)
        box->setCompact(false);
    for (auto box = boxes.rbegin(); box != boxes.rend() && m_content->sizeHint().width() > width(); ++box)
        (*box)->setCompact(true);
    m_content->adjustSize();
    m_fitting = false;
    // Moves nothing by itself, but brings the offset back into the new range and places the arrows
    // anew.
    scrollBy(0);
}

void KWRibbonPage::wheelEvent(QWheelEvent *event)
{
    // A usual wheel notch is 120, so turning it up by one moves 120 pixels to the left.
    scrollBy(-event->angleDelta().y());
    event->accept();
}

bool KWRibbonPage::eventFilter(QObject *watched, QEvent *event)
{
    if (event->type() == QEvent::Resize)
        fit();
    else if (event->type() == QEvent::LayoutRequest && !m_fitting)
        m_content->adjustSize(); // the others would spread into the room of a group that was hidden
    return QWidget::eventFilter(watched, event);
}

// With a page of 800 and arrows of 16, a control ending at 850 scrolls by 850 - 800 + 16 = 66 and
// then ends at 784, beside the arrow. The left edge is looked at first.
void KWRibbonPage::scrollTo(const QWidget *control)
{
    const int left = control->mapTo(this, QPoint()).x(), right = left + control->width();
    if (left < arrowWidth())
        scrollBy(left - arrowWidth());
    else if (right > width() - arrowWidth())
        scrollBy(right - width() + arrowWidth());
}

void KWRibbonPage::scrollBy(int pixels)
{
    // The part that does not fit. Content of 1000 on a page of 800 allows offsets from 0 to 200,
    // so two arrow steps of 160 end at 200. At 0 both arrows vanish.
    const int hidden = qMax(0, m_content->width() - width());
    m_offset = qBound(0, m_offset + pixels, hidden);
    m_content->move(-m_offset, 0);
    m_left->setGeometry(0, 0, arrowWidth(), height());
    m_right->setGeometry(width() - arrowWidth(), 0, arrowWidth(), height());
    m_left->setVisible(m_offset > 0);
    m_right->setVisible(m_offset < hidden);
    // The arrows lie over the content and must stay above it to be seen and clicked.
    m_left->raise();
    m_right->raise();
}
