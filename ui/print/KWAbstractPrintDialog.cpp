/*
 * Builds a print dialog with a preview on the left and the settings on the right, and turns the
 * state of its controls into a PrintLayout and a PrinterJob. A change of a setting that matters to
 * the sheets ends in onChanged, which settles what is enabled, rebuilds the list of pages and
 * queues a new preview. The preview first asks the printer for its facts, then hands a copy of the
 * settings to a drawing object and takes the picture back by request number. The controls
 * themselves hold the settings, so they must all exist before the first onChanged.
 */
#include "ui/print/KWAbstractPrintDialog.h"

#include <QCheckBox>
#include <QComboBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QSpinBox>
#include <QStackedWidget>

#include "document/BesideWindow.h"
#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/UnsealedCopy.h"
#include "ui/print/PrinterProperties.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/PaperSizes.h"

// Looked up by the index of m_scale, so the order must match its entries 10%, 50% and 100%.
static const double scales[] = { 0.1, 0.5, 1 };
// Looked up by the index of m_pieces, whose entries are the squares of these: 2 across makes 4
// sheets, 3 makes 9, 4 makes 16.
static const int piecesAcross[] = { 2, 3, 4 };
// Looked up by the index of m_perSheet; rows times columns must give the number listed there: 2,
// 4, 6, 9 and 16.
static const struct {
    int rows, columns;
} grids[] = { { 2, 1 }, { 2, 2 }, { 2, 3 }, { 3, 3 }, { 4, 4 } };

static QLabel *newCaption(const QString &text)
{
    auto *label = new QLabel(text);
    label->setFont(themeFont(14, QFont::DemiBold));
    return label;
}

static QWidget *newLine()
{
    auto *line = new QFrame;
    line->setFixedHeight(1);
    line->setStyleSheet(QStringLiteral("background: #F0F0F0;"));
    return line;
}

// The row ends in a stretch that keeps the widgets to the left. Callers that insert something
// later must count it as the last item. Without a parent, the layout still has to be added to
// another one.
static QHBoxLayout *rowOf(const QList<QWidget *> &widgets, QWidget *parent = nullptr)
{
    auto *row = new QHBoxLayout(parent);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(dpiScaled(12));
    for (QWidget *widget : widgets)
        row->addWidget(widget);
    row->addStretch(1);
    return row;
}

// Hosts and tests find the controls by these names.
template <class Widget> Widget *KWAbstractPrintDialog::named(Widget *widget, const char *name)
{
    widget->setObjectName(QLatin1String(name));
    // Decided at compile time, as named is also used for labels, boxes and plain widgets, which
    // keep their cursor.
    if constexpr (std::is_base_of_v<QAbstractButton, Widget>)
        widget->setCursor(Qt::PointingHandCursor);
    return widget;
}

KWAbstractPrintDialog::KWAbstractPrintDialog(IKWDocument *document, QWidget *parent)
    : KWDialog(parent)
    , m_document(document)
{
    setWindowTitle(QStringLiteral("打印"));
    auto *body = named(new QWidget, "pCentralWidget");
    auto *panes = new QHBoxLayout(body);
    panes->setContentsMargins(0, 0, 0, 0);
    panes->setSpacing(0);
    panes->addWidget(newPreviewPane());
    panes->addWidget(newSettingsPane(), 1);
    setContentWidget(body);
    m_printer->setFocus();

    // These connections come before the special ones below, and Qt calls slots in the order they
    // were connected. A new number of pages per sheet therefore runs onChanged once with the old
    // rows and columns, then again from onPagesPerSheetChanged with the right ones.
    for (QComboBox *box : findChildren<QComboBox *>())
        connect(box, QOverload<int>::of(&QComboBox::currentIndexChanged), this,
            &KWAbstractPrintDialog::onChanged);
    for (QAbstractButton *box : body->findChildren<QAbstractButton *>()) {
        // Push buttons are not checkable and stay out; radio buttons and check boxes come in. The
        // number of copies is not connected at all, since it changes nothing in the picture.
        if (box->isCheckable())
            connect(box, &QAbstractButton::toggled, this, &KWAbstractPrintDialog::onChanged);
    }
    // Unlike currentIndexChanged, activated comes only from the user, and also when the same entry
    // is picked again. From then on sheet() no longer lets the paper follow the size of the pages.
    connect(m_paper, QOverload<int>::of(&QComboBox::activated), this, [this] {
        m_paperChosen = true;
        onChanged();
    });
    connect(m_margin, QOverload<int>::of(&QSpinBox::valueChanged), this, &KWAbstractPrintDialog::onChanged);
    connect(m_range, &QLineEdit::textChanged, this, &KWAbstractPrintDialog::onChanged);
    connect(m_method, QOverload<int>::of(&QComboBox::currentIndexChanged), this,
        &KWAbstractPrintDialog::onMethodChanged);
    connect(m_perSheet, QOverload<int>::of(&QComboBox::currentIndexChanged), this,
        &KWAbstractPrintDialog::onPagesPerSheetChanged);
    connect(m_landscape, &QAbstractButton::toggled, this, &KWAbstractPrintDialog::onPagesPerSheetChanged);
    // Nothing has changed yet, so no signal has filled the rows and columns or chosen the page of
    // the stack; these calls do it once by hand.
    onMethodChanged();
    onPagesPerSheetChanged();
    setPageInfo(1, document ? document->pageCount() : 0);
}

KWAbstractPrintDialog::~KWAbstractPrintDialog() { stopPreview(); }

// The document may close once the dialog is gone: it ends after this.
void KWAbstractPrintDialog::stopPreview()
{
    // Reached both on hiding and on destruction. The move below leaves m_drawing empty, so a
    // second call ends here, and updatePreview makes a new one if the dialog is shown again.
    if (!m_drawing)
        return;
    m_drawing->leave();
    endBesideWindow([drawing = std::move(m_drawing)] {});
}

void KWAbstractPrintDialog::hideEvent(QHideEvent *event)
{
    stopPreview();
    KWDialog::hideEvent(event);
}

QWidget *KWAbstractPrintDialog::newPreviewPane()
{
    auto *pane = named(new QWidget, "printPreview");
    pane->setFixedWidth(dpiScaled(300));
    pane->setAttribute(Qt::WA_StyledBackground);
    pane->setStyleSheet(QStringLiteral("#printPreview { background: #F5F6F8; }"));
    m_preview = named(new QLabel, "previewImg");
    m_preview->setAlignment(Qt::AlignCenter);
    m_preview->setMinimumSize(dpiScaled(197), dpiScaled(278));
    // A label asks for the size of its picture, and the picture is drawn in the size of the label.
    // Ignoring the hint keeps the two from driving each other; the minimum size above keeps the
    // label from collapsing.
    m_preview->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
    m_pageDesc = named(new QLabel, "pageDesc");
    m_pageDesc->setAlignment(Qt::AlignCenter);
    m_pageDesc->setMinimumWidth(dpiScaled(70));
    const auto button = [this](const char *name, const char *picture, const QString &tip) {
        auto *made = named(new QPushButton, name);
        made->setIcon(
            svgPixmap(themeFile(QStringLiteral("ribbon/%1.svg").arg(picture)), dpiScaled(16), dpiScaled(16)));
        made->setToolTip(tip);
        made->setFocusPolicy(Qt::TabFocus);
        // Otherwise the button would become the default one as soon as it has the focus, and Enter
        // would no longer go to the print button.
        made->setAutoDefault(false);
        made->setStyleSheet(QStringLiteral(
            "QPushButton { min-width: 0; min-height: 0; padding: 0; border: none; background: transparent; }"
            "QPushButton:hover, QPushButton:focus { background: #E1E4EA; }"));
        made->setFixedSize(dpiScaled(28), dpiScaled(28));
        return made;
    };
    m_first = button("firstBtn", "diyiye", QStringLiteral("第一页"));
    m_previous = button("prevBtn", "shangyiye", QStringLiteral("上一页"));
    m_next = button("nextBtn", "xiayiye", QStringLiteral("下一页"));
    m_last = button("lastBtn", "zuihouyiye", QStringLiteral("最后一页"));
    connect(m_first, &QPushButton::clicked, this, [this] { turnTo(0); });
    connect(m_previous, &QPushButton::clicked, this, [this] { turnTo(m_position - step()); });
    connect(m_next, &QPushButton::clicked, this, [this] { turnTo(m_position + step()); });
    // Positions count pages, not sheets: 10 pages at 4 to a sheet make 3 sheets, so the last one
    // starts at (3 - 1) * 4 = 8.
    connect(m_last, &QPushButton::clicked, this, [this] { turnTo((previewCount() - 1) * step()); });

    m_content = named(new QWidget, "contentGroup");
    auto *column = new QVBoxLayout(pane);
    column->setContentsMargins(dpiScaled(20), dpiScaled(14), dpiScaled(20), dpiScaled(14));
    column->setSpacing(dpiScaled(10));
    column->addWidget(named(newCaption(QStringLiteral("打印内容")), "printcontentlabel"));
    column->addWidget(m_content);
    column->addWidget(m_preview, 1);
    auto *turning = rowOf({ m_first, m_previous, m_pageDesc, m_next, m_last });
    turning->setSpacing(dpiScaled(2));
    // Balances the stretch at the end of rowOf, which puts the buttons in the middle.
    turning->insertStretch(0, 1);
    column->addLayout(turning);
    return pane;
}

QWidget *KWAbstractPrintDialog::newSettingsPane()
{
    auto *pane = named(new QWidget, "SettingWidget");
    auto *column = new QVBoxLayout(pane);
    column->setContentsMargins(dpiScaled(24), dpiScaled(14), dpiScaled(24), dpiScaled(16));
    auto *grid = new QGridLayout;
    grid->setHorizontalSpacing(dpiScaled(12));
    grid->setVerticalSpacing(dpiScaled(9));
    grid->setColumnStretch(1, 1);
    // The four calls share one grid with fixed row numbers: 0 to 4, 5 to 7, 8 to 11 and 12 to 14.
    // A row added in one of them shifts all that follow.
    addPrinterRows(grid);
    addPaperRows(grid);
    addRangeRows(grid);
    addMethodRows(grid);
    column->addLayout(grid);
    column->addSpacing(dpiScaled(14));
    column->addStretch(1);

    m_ok = named(new QPushButton(QStringLiteral("打印")), "dlgOK");
    m_ok->setDefault(true);
    connect(m_ok, &QPushButton::clicked, this, &QDialog::accept);
    auto *cancel = named(new QPushButton(QStringLiteral("取消")), "dlgClose");
    cancel->setAutoDefault(false);
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    auto *buttons = new QHBoxLayout;
    buttons->setSpacing(dpiScaled(10));
    buttons->addStretch(1);
    buttons->addWidget(m_ok);
    buttons->addWidget(cancel);
    column->addLayout(buttons);
    return pane;
}

void KWAbstractPrintDialog::addPrinterRows(QGridLayout *grid)
{
    m_printer = named(new QComboBox, "printer");
    m_printer->addItems(printerNames());
    m_printer->setCurrentText(usualPrinter());
    m_printer->setPlaceholderText(QStringLiteral("没有可用的打印机"));
    m_printer->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    m_properties = named(new QPushButton(QStringLiteral("属性")), "printerProp");
    m_properties->setAutoDefault(false);
    connect(m_properties, &QPushButton::clicked, this, &KWAbstractPrintDialog::showProperties);
    m_copies = named(new QSpinBox, "printnumber");
    m_copies->setRange(1, 99);
    m_double = named(new QCheckBox(QStringLiteral("双面打印")), "doubleprint");
    m_grey = named(new QCheckBox(QStringLiteral("灰度打印")), "grayprint");
    m_quality = named(new QComboBox, "quality");
    // dpi() goes by the index: the second entry means 600, the first 300.
    m_quality->addItems({ QStringLiteral("高清"), QStringLiteral("超清") });

    grid->addWidget(newCaption(QStringLiteral("打印设置")), 0, 0, 1, 3);
    grid->addWidget(new QLabel(QStringLiteral("打印机：")), 1, 0);
    grid->addWidget(m_printer, 1, 1);
    grid->addWidget(m_properties, 1, 2);
    grid->addWidget(new QLabel(QStringLiteral("份数：")), 2, 0);
    grid->addLayout(rowOf({ m_copies, m_double, m_grey }), 2, 1, 1, 2);
    grid->addWidget(new QLabel(QStringLiteral("打印质量：")), 3, 0);
    grid->addLayout(rowOf({ m_quality }), 3, 1, 1, 2);
    grid->addWidget(newLine(), 4, 0, 1, 3);
}

void KWAbstractPrintDialog::addPaperRows(QGridLayout *grid)
{
    m_paper = named(new QComboBox, "paper");
    // paper() finds the size by the index, so the entries must keep the order of paperSizes().
    for (const PaperSize &paper : paperSizes())
        m_paper->addItem(QLatin1String(paper.name));
    m_portrait = named(new QRadioButton(QStringLiteral("纵向")), "vdirection");
    m_landscape = named(new QRadioButton(QStringLiteral("横向")), "hdirection");
    m_portrait->setChecked(true);
    auto *direction = new QWidget; // radio buttons exclude each other within their parent
    rowOf({ m_portrait, m_landscape }, direction);

    grid->addWidget(newCaption(QStringLiteral("页面设置")), 5, 0, 1, 3);
    grid->addWidget(new QLabel(QStringLiteral("纸张：")), 6, 0);
    grid->addLayout(rowOf({ m_paper, new QLabel(QStringLiteral("方向：")), direction }), 6, 1, 1, 2);
    grid->addWidget(newLine(), 7, 0, 1, 3);
}

void KWAbstractPrintDialog::addRangeRows(QGridLayout *grid)
{
    m_allPages = named(new QRadioButton(QStringLiteral("所有页面")), "allPageSel");
    m_thisPage = named(new QRadioButton(QStringLiteral("当前页面")), "currentPageSel");
    m_somePages = named(new QRadioButton(QStringLiteral("指定页面")), "assignSel");
    m_allPages->setChecked(true);
    m_range = named(new QLineEdit, "assignpage");
    m_range->setPlaceholderText(QStringLiteral("如:1,3,5-12"));
    openFieldBy(m_somePages, m_range);
    m_scope = named(new QComboBox, "scope");
    // The index goes to pagesOfRange as it is, so the order of the entries carries the meaning.
    m_scope->addItems({ QStringLiteral("所有页面"), QStringLiteral("仅奇数页"), QStringLiteral("仅偶数页") });
    m_reverse = named(new QCheckBox(QStringLiteral("逆序打印")), "reverseprint");
    auto *choice = new QWidget;
    auto *row = rowOf({ m_allPages, m_thisPage, m_somePages }, choice);
    // The field goes in before the stretch, which moves from place 3 to 4. Its share is then set
    // to 0 so that the field alone takes the spare width.
    row->insertWidget(3, m_range, 1);
    row->setStretch(4, 0);

    grid->addWidget(newCaption(QStringLiteral("页面范围")), 8, 0, 1, 3);
    grid->addWidget(choice, 9, 0, 1, 3);
    grid->addWidget(new QLabel(QStringLiteral("奇偶页面：")), 10, 0);
    grid->addLayout(rowOf({ m_scope, m_reverse }), 10, 1, 1, 2);
    grid->addWidget(newLine(), 11, 0, 1, 3);
}

void KWAbstractPrintDialog::addMethodRows(QGridLayout *grid)
{
    m_method = named(new QComboBox, "printmethod");
    // The index serves three purposes: it is compared with the values of PrintLayout, passed on as
    // layout.method, and used to pick the page of m_methodPages. All three orders must stay the
    // same.
    m_method->addItems(
        { QStringLiteral("页面大小"), QStringLiteral("一页多张"), QStringLiteral("多张一页") });
    m_method->setItemData(1, QStringLiteral("把一页放大，分印在几张纸上"), Qt::ToolTipRole);
    m_method->setItemData(2, QStringLiteral("把几页缩小，印在一张纸上"), Qt::ToolTipRole);
    m_turns = named(new QCheckBox(QStringLiteral("自动旋转")), "autoratote");
    m_centred = named(new QCheckBox(QStringLiteral("自动居中")), "autoVAlign");
    m_turns->setChecked(true);
    m_centred->setChecked(true);
    m_methodPages = named(new QStackedWidget, "printmethodGroup");
    m_methodPages->addWidget(newSizePage());
    m_methodPages->addWidget(newPosterPage());
    m_methodPages->addWidget(newSeveralPage());

    grid->addWidget(newCaption(QStringLiteral("打印方式")), 12, 0, 1, 3);
    grid->addWidget(new QLabel(QStringLiteral("打印模式：")), 13, 0);
    grid->addLayout(rowOf({ m_method, m_turns, m_centred }), 13, 1, 1, 2);
    grid->addWidget(m_methodPages, 14, 0, 1, 3);
}

QWidget *KWAbstractPrintDialog::newSizePage()
{
    m_fit = named(new QRadioButton(QStringLiteral("适应纸张")), "adjustpagesize");
    m_byScale = named(new QRadioButton(QStringLiteral("缩放页面")), "pagescale");
    m_fit->setChecked(true);
    m_scale = named(new QComboBox, "scale");
    m_scale->addItems({ QStringLiteral("10%"), QStringLiteral("50%"), QStringLiteral("100%") });
    m_scale->setCurrentIndex(2);
    // A parent of its own for the two radio buttons, so that they exclude only each other.
    auto *page = named(new QWidget, "pagesizeGroup");
    rowOf({ m_fit, m_byScale, m_scale }, page);
    return page;
}

QWidget *KWAbstractPrintDialog::newPosterPage()
{
    m_pieces = named(new QComboBox, "pcs");
    m_pieces->addItems({ QStringLiteral("4"), QStringLiteral("9"), QStringLiteral("16") });
    auto *page = named(new QWidget, "onetonGroup");
    rowOf({ new QLabel(QStringLiteral("每页张数：")), m_pieces }, page);
    return page;
}

QWidget *KWAbstractPrintDialog::newSeveralPage()
{
    m_perSheet = named(new QComboBox, "pagenumber");
    m_perSheet->addItems({ QStringLiteral("2"), QStringLiteral("4"), QStringLiteral("6"), QStringLiteral("9"),
        QStringLiteral("16") });
    m_rows = named(new QSpinBox, "rows");
    m_columns = named(new QSpinBox, "cols");
    for (QSpinBox *box : { m_rows, m_columns }) { // they follow from the number of pages
        box->setMinimum(1);
        box->setEnabled(false);
        box->setButtonSymbols(QSpinBox::NoButtons);
    }
    m_withMargin = named(new QCheckBox(QStringLiteral("打印边距")), "printmargin");
    m_withMargin->setChecked(true);
    m_margin = named(new QSpinBox, "margin");
    m_margin->setSuffix(QStringLiteral(" 毫米"));
    auto *page = named(new QWidget, "ntooneGroup");
    auto *row = rowOf(
        { new QLabel(QStringLiteral("每张页数：")), m_perSheet, m_rows, new QLabel(QStringLiteral("行")),
            m_columns, new QLabel(QStringLiteral("列")), m_withMargin, m_margin },
        page);
    row->setSpacing(dpiScaled(7));
    return page;
}

// The current page counts from 1, as it is put into a range text just as a user would type it.
void KWAbstractPrintDialog::setPageInfo(int currentPage, int pageCount)
{
    m_currentPage = currentPage;
    m_pageCount = pageCount;
    onChanged();
}

// The box holds the value within its range, so 0 becomes 1. Whether it may be edited is only noted
// here, because onChanged also shuts the box for printers that write files.
void KWAbstractPrintDialog::setCopies(int copies, bool editable)
{
    m_copies->setValue(copies);
    m_copiesEditable = editable;
    onChanged();
}

// A limit below 1 counts as 1 and one above 99 as 99. A larger number already in the box is
// lowered by Qt.
void KWAbstractPrintDialog::setMostCopies(int copies) { m_copies->setMaximum(qBound(1, copies, 99)); }

// Offers only those of the given names that are printers, and returns false with the list
// untouched if none is left.
bool KWAbstractPrintDialog::setPrinters(const QStringList &names, bool editable)
{
    QStringList offered;
    // Going through printerNames() first gives its order; the given names follow for those it
    // lacks. With A, B, C installed and C, A asked for, the list becomes A, C. The second sight of
    // a name is dropped by the check against offered.
    for (const QString &name : printerNames() + names) { // in the usual order
        if (names.contains(name) && isPrinter(name) && !offered.contains(name)
            && (m_writesFiles || !writesPdfFile(name)))
            offered.append(name);
    }
    if (offered.isEmpty())
        return false;
    const QString usual = usualPrinter();
    m_printer->clear();
    m_printer->addItems(offered);
    m_printer->setCurrentText(offered.contains(usual) ? usual : offered.first());
    m_printerEditable = editable;
    onChanged();
    return true;
}

void KWAbstractPrintDialog::leaveOutFiles()
{
    // Remembered so that a later setPrinters does not bring them back.
    m_writesFiles = false;
    // Backwards, because removing an entry moves the ones after it up by one.
    for (int i = m_printer->count() - 1; i >= 0; --i)
        if (writesPdfFile(m_printer->itemText(i)))
            m_printer->removeItem(i);
    onChanged();
}

void KWAbstractPrintDialog::setPageRange(const QString &pages)
{
    // An empty range leaves the choice of pages as it was. Otherwise the signals of the two
    // controls below lead to onChanged.
    if (pages.isEmpty())
        return;
    m_somePages->setChecked(true);
    m_range->setText(pages);
}

void KWAbstractPrintDialog::setDoublePrint(bool on, bool editable)
{
    m_double->setChecked(on);
    m_doubleEditable = editable;
    // Called directly too, since setChecked sends no signal when the state stays the same, and the
    // editable flag must still take effect.
    onChanged();
}

void KWAbstractPrintDialog::setGrayPrint(bool on, bool editable)
{
    m_grey->setChecked(on);
    // Set here at once, as onChanged never touches this box.
    m_grey->setEnabled(editable);
}

void KWAbstractPrintDialog::onMethodChanged()
{
    const int method = m_method->currentIndex();
    m_methodPages->setCurrentIndex(method);
    methodChanged(method);
    onChanged();
}

void KWAbstractPrintDialog::onPagesPerSheetChanged()
{
    // The index is -1 while a box has no current entry; the first grid stands in then.
    const auto &grid = grids[qMax(0, m_perSheet->currentIndex())];
    // Only the grid for 2 pages has a single column: upright it is 2 rows by 1 column, on a wide
    // sheet 1 row by 2 columns. The other grids stay as they are, so 6 pages are 2 by 3 either
    // way.
    const bool besides = grid.columns == 1 && m_landscape->isChecked(); // two upright pages on a wide sheet
    m_rows->setValue(besides ? grid.columns : grid.rows);
    m_columns->setValue(besides ? grid.rows : grid.columns);
    // Needed because a change of m_rows or m_columns is not connected to anything.
    onChanged();
}

// Works out every state anew from the controls instead of following single changes, so it can be
// called at any time and more than once.
void KWAbstractPrintDialog::onChanged()
{
    const bool toFile = writesPdfFile(m_printer->currentText());
    const bool pageOnSheet = m_method->currentIndex() == PrintLayout::PageOnSheet;
    m_printer->setEnabled(m_printerEditable);
    m_properties->setEnabled(!toFile && m_printer->count() > 0);
    m_copies->setEnabled(m_copiesEditable && !toFile);
    m_double->setEnabled(m_doubleEditable && !toFile);
    m_turns->setEnabled(pageOnSheet);
    m_centred->setEnabled(pageOnSheet);
    m_scale->setEnabled(m_byScale->isChecked());
    m_margin->setEnabled(m_withMargin->isChecked());
    updatePages();
    // Later: whoever asks the printer may not come back here.
    QMetaObject::invokeMethod(this, &KWAbstractPrintDialog::updatePreview, Qt::QueuedConnection);
}

void KWAbstractPrintDialog::updatePages()
{
    const QString range = m_somePages->isChecked() ? m_range->text()
        : m_thisPage->isChecked()                  ? QString::number(m_currentPage)
                                                   : QStringLiteral("1-%1").arg(m_pageCount);
    QVector<int> pages = pagesOfRange(range, m_scope->currentIndex(), m_pageCount);
    // On paper printed on both sides, a reversed list 4, 3, 2, 1 would put page 4 on a front with
    // page 3 behind it. The list then keeps its order and the layout is told to put the last paper
    // first.
    if (m_reverse->isChecked() && !printsLastPaperFirst())
        std::reverse(pages.begin(), pages.end());
    // Other pages start the preview afresh. The sizes are gathered only here, as that asks the
    // document about each page in the list.
    if (pages != m_pages) {
        m_position = 0;
        // Largest width and largest height in points, taken separately: pages of 595 x 842 and 842
        // x 595 give 842 x 842. A page 1240 pixels wide at 150 pixels per inch counts as 1240 * 72
        // / 150 = 595.2 points.
        m_largest = QSizeF();
        for (int i = 0; m_document && i < pages.size(); ++i)
            m_largest = m_largest.expandedTo(
                QSizeF(m_document->pageSize(pages[i])) * 72 / m_document->pixelsPerInch(pages[i]));
    }
    m_pages = pages;
    // Back to the first page of its sheet after step() has changed: position 7 at 4 to a sheet
    // becomes 4.
    m_position -= m_position % step();
    updateNavigation();
}

// Pages that one sheet takes up in the list. It is never below 1, since both boxes have a minimum
// of 1, so callers may divide by it.
int KWAbstractPrintDialog::step() const
{
    return m_method->currentIndex() == PrintLayout::PagesOnSheet ? m_rows->value() * m_columns->value() : 1;
}

// A printer that writes files has no paper to turn, so there the list itself is reversed in
// updatePages.
bool KWAbstractPrintDialog::printsLastPaperFirst() const
{
    return m_reverse->isChecked() && m_double->isChecked() && !writesPdfFile(m_printer->currentText());
}

bool KWAbstractPrintDialog::turnsOnShortEdge() const
{
    const auto sizeOf = [this](
                            int page) { return m_document ? QSizeF(m_document->pageSize(page)) : QSizeF(); };
    // A choice made in the printer's properties wins; until then the layout decides from the page
    // sizes. layoutOfSheets must therefore not call this method, or the two would call each other
    // without end.
    return m_shortEdge ? *m_shortEdge : layoutOfSheets().readsAcross(sizeOf);
}

int KWAbstractPrintDialog::previewCount() const
{
    // Rounded up: 10 pages at 4 to a sheet give (10 + 3) / 4 = 3.
    const int filled = (m_pages.size() + step() - 1) / step();
    // Each paper has two sides, so 3 filled sides count as 4, and the empty back can be turned to
    // as well.
    return printsLastPaperFirst() ? filled + filled % 2 : filled;
}

void KWAbstractPrintDialog::turnTo(int position)
{
    // With no pages the upper bound would be negative; qMax makes it 0.
    m_position = qBound(0, position, qMax(0, (previewCount() - 1) * step()));
    updateNavigation();
    updatePreview();
}

void KWAbstractPrintDialog::updateNavigation()
{
    const int each = step(), count = previewCount();
    // Position 4 at 4 to a sheet shows as sheet 2; an empty list reads 0 / 0.
    m_pageDesc->setText(QStringLiteral("%1 / %2").arg(count ? m_position / each + 1 : 0).arg(count));
    m_first->setEnabled(m_position > 0);
    m_previous->setEnabled(m_position > 0);
    m_next->setEnabled(m_position + each < count * each);
    m_last->setEnabled(m_position + each < count * each);
}

void KWAbstractPrintDialog::showProperties()
{
    PrinterFacts printer = m_facts;
    printer.name = m_printer->currentText();
    PrinterProperties dialog(printer, this);
    // Taken before the dialog opens, to tell below whether the user really changed it.
    const bool shortEdge = turnsOnShortEdge();
    dialog.setChoices(m_landscape->isChecked(), m_double->isChecked(), shortEdge);
    if (!dialog.exec())
        return;
    (dialog.isLandscape() ? m_landscape : m_portrait)->setChecked(true);
    m_double->setChecked(dialog.isTwoSided());
    // Stored only when it differs from what was offered. Just confirming the dialog leaves the
    // edge to follow the pages and the layout as before.
    if (dialog.isTwoSided() && dialog.turnsOnShortEdge() != shortEdge)
        m_shortEdge = dialog.turnsOnShortEdge();
}

QPageLayout KWAbstractPrintDialog::paper() const
{
    // The sizes are in millimetres; the orientation turns them, and the margins are left at zero.
    const PaperSize &size = paperSizes()[qMax(0, m_paper->currentIndex())];
    return QPageLayout(QPageSize(QSizeF(size.width, size.height), QPageSize::Millimeter),
        m_landscape->isChecked() ? QPageLayout::Landscape : QPageLayout::Portrait, QMarginsF());
}

void KWAbstractPrintDialog::askPrinter()
{
    const QString name = m_printer->currentText();
    // The facts are kept for the last printer asked, so the same name is not asked twice in a row.
    // m_asking stops a second question while the first is still waiting.
    if (m_asking || name == m_facts.name || name.isEmpty() || writesPdfFile(name))
        return;
    const QPointer<KWAbstractPrintDialog> self(this);
    m_asking = true;
    const PrinterFacts facts = ::askPrinter(name, this);
    // The dialog may be deleted while the printer is being asked, so no member may be touched
    // before this check.
    if (!self)
        return;
    m_asking = false;
    m_facts = facts;
}

PrinterSheet KWAbstractPrintDialog::sheet() const
{
    // Until the user picks a paper, it follows the largest page, but only where one page goes on
    // one sheet.
    const bool follows = !m_paperChosen && m_method->currentIndex() == PrintLayout::PageOnSheet;
    // Facts of another printer are not used: after a switch, empty ones stand in until askPrinter
    // has the new ones.
    return sheetOf(m_facts.name == m_printer->currentText() ? m_facts : PrinterFacts(), paper(),
        { follows ? m_largest : QSizeF(), m_fit->isChecked() });
}

PrintLayout KWAbstractPrintDialog::layoutOfSheets() const
{
    PrintLayout layout;
    layout.pages = m_pages;
    layout.lastPaperFirst = printsLastPaperFirst();
    layout.sheet = sheet().size;
    layout.printable = sheet().printable;
    layout.method = m_method->currentIndex();
    // 0 stands for fitting the page to the paper; the other values are factors.
    layout.scale = m_fit->isChecked() ? 0 : scales[qMax(0, m_scale->currentIndex())];
    if (m_document)
        layout.pixelsPerInch = [document = m_document](int page) { return document->pixelsPerInch(page); };
    layout.turns = m_turns->isChecked();
    layout.centred = m_centred->isChecked();
    layout.sheetsAcross = piecesAcross[qMax(0, m_pieces->currentIndex())];
    layout.rows = m_rows->value();
    layout.columns = m_columns->value();
    // From millimetres to points: 10 becomes 10 * 72 / 25.4, about 28.3.
    layout.margin = m_withMargin->isChecked() ? m_margin->value() * 72 / 25.4 : 0;
    if (printsAreas() && m_document)
        layout.areas = m_document->annotManager()->allPrintAreas();
    return layout;
}

PrinterJob KWAbstractPrintDialog::printerJob() const
{
    PrinterJob job;
    job.printer = m_printer->currentText();
    // A file is written once, whatever the shut box still shows.
    job.copies = writesPdfFile(job.printer) ? 1 : m_copies->value();
    job.twoSided = m_double->isChecked();
    job.shortEdge = turnsOnShortEdge();
    job.grey = m_grey->isChecked();
    job.paper = sheet().paper;
    return job;
}

quint32 KWAbstractPrintDialog::printFlags() const
{
    return contentFlags() | (m_grey->isChecked() ? quint32(PrintGrey) : 0);
}

int KWAbstractPrintDialog::dpi() const { return m_quality->currentIndex() == 1 ? 600 : 300; }

// Each return before the last line leaves the dialog open with its settings, so that the user can
// correct them.
void KWAbstractPrintDialog::accept()
{
    if (m_pages.isEmpty()) {
        KWMessageBox::tell(this, QStringLiteral("请选择有效的页面！"));
        return;
    }
    const QString printer = m_printer->currentText();
    if (printer.isEmpty()) {
        KWMessageBox::tell(this, QStringLiteral("没有可用的打印机，当前文档不允许导出到文件"));
        return;
    }
    if (printer == pdfFilePrinter()) {
        const QPointer<QObject> self(this);
        const QString path = getSaveFileNameWithSuffix(
            this, QStringLiteral("保存文件"), pdfFileFor(m_document), QStringLiteral("PDF版式文档(*.pdf)"));
        // The file dialog runs its own event loop, in which this dialog may be deleted; an empty
        // path means the user cancelled.
        if (!self || path.isEmpty())
            return;
        if (isOpenDocument(path)) {
            KWMessageBox::showMessage(this, QStringLiteral("提示"),
                QStringLiteral("该文件正在窗口中打开，不能被打印结果覆盖。\n%1").arg(path), KWMessageBox::Ok,
                KWMessageBox::Warning);
            return;
        }
        const bool mayNote = m_document->grants(KWRight::Annotates);
        if (!acceptsFreePages(this, mayNote ? QString() : QStringLiteral("批注"),
                m_document->validPeriod().last, QStringLiteral("打印出的 PDF 文件"))
            || !self)
            return;
        // Set only after every question has been passed, so a refusal leaves no new path behind.
        m_pdfFile = path;
    }
    // A printer the host has fixed was not the user's choice and is not remembered.
    if (m_printerEditable)
        rememberPrinter(printer);
    KWDialog::accept();
}

void KWAbstractPrintDialog::showEvent(QShowEvent *event)
{
    KWDialog::showEvent(event);
    QMetaObject::invokeMethod(
        this, &KWAbstractPrintDialog::updatePreview, Qt::QueuedConnection); // has its size then
}

void KWAbstractPrintDialog::updatePreview()
{
    // A call that comes while the printer is being asked can be dropped: the waiting one reads the
    // controls only after the answer and so sees the newest settings.
    if (!isVisible() || !m_document || m_asking)
        return;
    const QPointer<KWAbstractPrintDialog> self(this);
    askPrinter();
    // Checked again, because the dialog may have been deleted or hidden, or the document closed,
    // during the question.
    if (!self || !isVisible() || !m_document)
        return;
    PreviewPicture picture;
    picture.document = m_document;
    picture.layout = layoutOfSheets();
    picture.position = m_position;
    picture.flags = printFlags();
    picture.size = m_preview->size();
    picture.pixelRatio = devicePixelRatioF();
    // Each drawing gets a higher number, by which showPreview knows the newest.
    const int request = ++m_request;
    if (!m_drawing)
        m_drawing = std::make_shared<PreviewThread>();
    m_drawing->draw(picture, [this, request](const QImage &image) {
        // Queued on the dialog, so that showPreview runs in the dialog's own thread, where a
        // QPixmap may be made, whichever thread delivers the image.
        QMetaObject::invokeMethod(
            this, [this, image, request] { showPreview(image, request); }, Qt::QueuedConnection);
    });
}

void KWAbstractPrintDialog::showPreview(const QImage &image, int request)
{
    // A late picture is dropped: if number 5 arrives after 6 was asked for, the label waits for 6.
    if (request == m_request)
        m_preview->setPixmap(QPixmap::fromImage(image));
}
