/*
 * Lets the user crop a range of pages and place them on another size, shows the result in a
 * preview, and carries it out in the document on accept. showPage() picks a page of the range,
 * fills the fields the user has not touched and has refreshPreview() order a picture from the
 * renderer. Once that is there, redrawPreview() paints it with a frame for the margins; a change
 * in the fields goes straight to redrawPreview(), as the picture stays valid. accept() puts the
 * range through whyNot() before clipPage() runs. Fields hold millimetres, which marginsPx() and
 * targetSizePx() turn into the document's pixels.
 */
#include "ui/pages/ClipPageDlg.h"

#include <cmath>

#include <QCheckBox>
#include <QComboBox>
#include <QEvent>
#include <QGridLayout>
#include <QLabel>
#include <QPainter>
#include <QRadioButton>
#include <QToolButton>

#include "document/IKWDocument.h"
#include "ui/frame/EditGate.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/view/PageRenderer.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/PageChoice.h"
#include "ui/widgets/PaperSizes.h"
#include "ui/widgets/NumberField.h"

// The order is that of x, y, width and height in the QRectF that carries margins, and
// showMargins() counts through it from Left to Bottom, so it must not change.
enum Side { Left, Top, Right, Bottom };
static const int wholeBox = 2; // of getPageBox

ClipPageDlg::ClipPageDlg(IKWFixedChildFrame *frame)
    : KWDialog(frame)
    , m_frame(frame)
    , m_document(frame->getDoc())
{
    setWindowTitle(QStringLiteral("页面裁剪"));
    auto *content = new QWidget;
    auto *grid = new QGridLayout(content);
    grid->setContentsMargins(dpiScaled(20), 0, dpiScaled(20), dpiScaled(16));
    grid->setHorizontalSpacing(dpiScaled(24));
    grid->setVerticalSpacing(dpiScaled(12));
    grid->addWidget(newSettings(), 0, 0);
    grid->addWidget(newPreview(), 0, 1);
    grid->addLayout(newDialogButtons(this, true), 1, 0, 1, 2);
    grid->setColumnStretch(1, 1);
    setContentWidget(content);
    resize(dpiScaled(654), dpiScaled(560));

    // Without a document there is no renderer either: pages() is then empty, m_page stays 0, and
    // refreshPreview() asks for nothing.
    if (m_document) {
        m_renderer.reset(new PageRenderer(m_document));
        connect(m_renderer.get(), &PageRenderer::ready, this, [this] {
            for (const PageResult &result : m_renderer->take()) {
                // The user may have moved on before a picture arrives, so one of another page is
                // dropped. The picture was ordered in the document's rotation and is turned back
                // here: one made at 90 degrees is turned by -90, to match margins and sizes.
                if (result.wanted.page == m_page && !result.tiles.isEmpty())
                    m_picture = result.tiles.first().image.transformed(
                        QTransform().rotate(-result.wanted.rotation));
            }
            redrawPreview();
        });
        // The dialog has nothing to work on once its document is gone.
        connect(m_document, &QObject::destroyed, this, &QDialog::reject);
    }
    // Comes last, since it fills widgets from both halves and may need the renderer.
    showPage(0);
}

ClipPageDlg::~ClipPageDlg() = default;

QDoubleSpinBox *ClipPageDlg::newLength(const QString &name)
{
    auto *box = new NumberBox;
    box->setObjectName(name);
    box->setRange(0, 10000);
    box->setDecimals(2);
    box->setSuffix(QStringLiteral(" 毫米"));
    return box;
}

QWidget *ClipPageDlg::newSettings()
{
    auto *box = new QWidget;
    auto *grid = new QGridLayout(box);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->setVerticalSpacing(dpiScaled(8));
    int row = 0;
    // Column 0 stays empty in these rows, which sets them in below their check box. The row
    // counter moves on with the field.
    const auto indented = [&](QWidget *label, QWidget *field) {
        grid->addWidget(label, row, 1);
        grid->addWidget(field, row++, 2);
    };
    grid->setColumnMinimumWidth(0, dpiScaled(14));

    m_hasMargins = new QCheckBox(QStringLiteral("边距设置"));
    m_hasMargins->setObjectName(QStringLiteral("marginSetting"));
    m_hasMargins->setChecked(true);
    grid->addWidget(m_hasMargins, row++, 0, 1, 3);
    const struct {
        Side side;
        const char *text, *name;
    } margins[] = { { Top, "上边距：", "topMargin" }, { Bottom, "下边距：", "bottomMargin" },
        { Left, "左边距：", "leftMargin" }, { Right, "右边距：", "rightMargin" } };
    for (const auto &margin : margins) {
        m_margins[margin.side] = newLength(QLatin1String(margin.name));
        connect(m_hasMargins, &QCheckBox::toggled, m_margins[margin.side], &QWidget::setEnabled);
        // Any change that gets through here counts as typed by the user and from then on holds for
        // the whole range. showMargins() therefore has to block this signal.
        connect(m_margins[margin.side], QOverload<double>::of(&QDoubleSpinBox::valueChanged), this, [this] {
            m_marginsTyped = true;
            redrawPreview();
        });
        indented(new QLabel(QString::fromUtf8(margin.text)), m_margins[margin.side]);
    }

    m_hasSize = new QCheckBox(QStringLiteral("页面尺寸设置"));
    m_hasSize->setObjectName(QStringLiteral("pageSizeSetting"));
    grid->addWidget(m_hasSize, row++, 0, 1, 3);
    m_fixed = new QRadioButton(QStringLiteral("固定"));
    m_fixed->setObjectName(QStringLiteral("fixedSize"));
    m_fixed->setChecked(true);
    // Both radio buttons end up in the same parent and so exclude each other. That is why the
    // toggled signal of m_fixed alone is enough to notice a change between them.
    auto *custom = new QRadioButton(QStringLiteral("自定义"));
    custom->setObjectName(QStringLiteral("customSize"));
    m_sizes = new QComboBox;
    m_sizes->setObjectName(QStringLiteral("sizeComboBox"));
    for (const PaperSize &size : paperSizes())
        m_sizes->addItem(QLatin1String(size.name), QSizeF(size.width, size.height));
    m_width = newLength(QStringLiteral("customW"));
    m_height = newLength(QStringLiteral("customH"));
    for (QDoubleSpinBox *side : { m_width, m_height })
        connect(side, QOverload<double>::of(&QDoubleSpinBox::valueChanged), this, [this] {
            m_sizeTyped = true;
            redrawPreview();
        });
    indented(m_fixed, m_sizes);
    grid->addWidget(custom, row++, 1, 1, 2);
    indented(new QLabel(QStringLiteral("宽度：")), m_width);
    indented(new QLabel(QStringLiteral("高度：")), m_height);
    // Captures by value, because the connections below keep copies of it after this method and its
    // local pointer to the custom button are gone.
    const auto enableSizes = [=] {
        const bool on = m_hasSize->isChecked();
        m_fixed->setEnabled(on);
        custom->setEnabled(on);
        m_sizes->setEnabled(on && m_fixed->isChecked());
        m_width->setEnabled(on && custom->isChecked());
        m_height->setEnabled(on && custom->isChecked());
    };
    // The signals tell only of changes, so the first state has to be set by hand.
    enableSizes();

    m_range = new PageChoice(m_frame->getPageCount());
    grid->addWidget(m_range, row++, 0, 1, 3);
    grid->setRowStretch(row, 1);

    for (QAbstractButton *button : { static_cast<QAbstractButton *>(m_hasMargins),
             static_cast<QAbstractButton *>(m_hasSize), static_cast<QAbstractButton *>(m_fixed) })
        connect(button, &QAbstractButton::toggled, this, [=] {
            enableSizes();
            redrawPreview();
        });
    connect(m_sizes, QOverload<int>::of(&QComboBox::activated), this, &ClipPageDlg::redrawPreview);
    // Another range may not hold the page that was shown, so the preview starts again at its first
    // page.
    connect(m_range, &PageChoice::changed, this, [this] { showPage(0); });
    return box;
}

QWidget *ClipPageDlg::newPreview()
{
    auto *box = new QWidget;
    auto *column = new QVBoxLayout(box);
    column->setContentsMargins(0, 0, 0, 0);
    m_preview = new QLabel;
    m_preview->setObjectName(QStringLiteral("previewImg"));
    m_preview->setAlignment(Qt::AlignCenter);
    // The label must not take its size from the pixmap. Otherwise a new picture could resize the
    // label, and the resize would order a new picture.
    m_preview->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
    m_preview->setMinimumSize(dpiScaled(260), dpiScaled(320));
    m_preview->setStyleSheet(QStringLiteral("background: #E9ECF1;"));
    m_preview->installEventFilter(this);
    column->addWidget(m_preview, 1);

    auto *row = new QHBoxLayout;
    row->addStretch();
    const struct {
        const char *name, *picture, *tip;
        int step; // 0: to the end
    } buttons[] = { { "firstBtn", "diyiye", "第一页", 0 }, { "preBtn", "shangyiye", "上一页", -1 },
        { "nextBtn", "xiayiye", "下一页", 1 }, { "lastBtn", "zuihouyiye", "最后一页", 0 } };
    m_number = new QLabel;
    m_number->setObjectName(QStringLiteral("pageNoLabel"));
    for (int i = 0; i < 4; ++i) {
        m_buttons[i] = new QToolButton;
        m_buttons[i]->setObjectName(QLatin1String(buttons[i].name));
        m_buttons[i]->setIcon(QIcon(themeFile(QStringLiteral("ribbon/%1.svg").arg(buttons[i].picture))));
        m_buttons[i]->setToolTip(QString::fromUtf8(buttons[i].tip));
        m_buttons[i]->setStyleSheet(QStringLiteral(
            "QToolButton{background:transparent;border:none;}QToolButton:hover{background-color:#E6E6E6;}"));
        const int step = buttons[i].step;
        connect(m_buttons[i], &QToolButton::clicked, this, [this, i, step] {
            // A step of 0 means an end, and the button's index tells which: the first button goes
            // to 0, the last one to the end of the range as it is at the click. showPage() bounds
            // the result.
            showPage(step ? m_index + step : i == 0 ? 0 : pages().size() - 1);
        });
        // The page number stands between the previous and the next button.
        if (i == 2)
            row->addWidget(m_number);
        row->addWidget(m_buttons[i]);
    }
    row->addStretch();
    column->addLayout(row);
    m_size = new QLabel;
    m_size->setObjectName(QStringLiteral("curPageSize"));
    m_size->setAlignment(Qt::AlignCenter);
    column->addWidget(m_size);
    return box;
}

void ClipPageDlg::setPageRange(const QString &pages) { m_range->setPages(pages); }

// Empty when the document is gone as well as when the range gives no pages.
QVector<int> ClipPageDlg::pages() const
{
    return m_document ? m_document->parsePageDesc(m_range->pages()) : QVector<int>();
}

// The QRectF is no rectangle but four numbers: its width is the right margin and its height the
// bottom one. While nothing was typed, -1 is returned rather than the values in the fields, which
// are those of the page in the preview and would be wrong for the others.
QRectF ClipPageDlg::marginsPx() const
{
    if (!m_hasMargins->isChecked() || !m_marginsTyped)
        return { -1, -1, -1, -1 };
    const auto px = [this](Side side) { return m_document->mmConvertToPx(m_margins[side]->value()); };
    return { px(Left), px(Top), px(Right), px(Bottom) };
}

// With the size setting off, the result differs from page to page, so it has to be asked for each
// page anew. The document must be there.
QSizeF ClipPageDlg::targetSizePx(int page) const
{
    QSizeF size = m_document->pagePhysicalSize(page);
    if (m_hasSize->isChecked())
        size = m_fixed->isChecked() ? m_sizes->currentData().toSizeF()
                                    : QSizeF(m_width->value(), m_height->value());
    return { m_document->mmConvertToPx(size.width()), m_document->mmConvertToPx(size.height()) };
}

void ClipPageDlg::showPage(int index)
{
    const QVector<int> range = pages();
    // With pages 3, 4 and 5, an index of 7 becomes 2, which is page 5. An empty range gives index
    // 0 and, from value(), page 0, which stands for no page.
    m_index = qBound(0, index, qMax(0, range.size() - 1));
    m_page = range.value(m_index);
    // Otherwise the page before would be painted in the place of the new one until its picture
    // arrives.
    m_picture = QImage();
    for (int i = 0; i < 4; ++i)
        m_buttons[i]->setEnabled(i < 2 ? m_index > 0 : m_index < range.size() - 1);
    m_number->setText(
        range.isEmpty() ? QString() : QStringLiteral("%1/%2").arg(m_index + 1).arg(range.size()));
    m_size->clear();
    if (m_page > 0) {
        if (!m_marginsTyped)
            showMargins();
        if (!m_sizeTyped)
            showSize();
        // This is the present size of the whole page, not the one chosen in the fields.
        const QSize whole = m_document->getPageBox(m_page, wholeBox).size();
        m_size->setText(QStringLiteral("页面尺寸：%1 * %2 毫米")
                            .arg(qRound(m_document->pxConvertToMM(whole.width())))
                            .arg(qRound(m_document->pxConvertToMM(whole.height()))));
    }
    refreshPreview();
}

// Until the user types others, each page keeps its own: what was cut off does not come back unasked.
void ClipPageDlg::showMargins()
{
    const QRectF px = m_document->pageMargins(m_page);
    const double margins[] = { px.x(), px.y(), px.width(), px.height() };
    for (int side = Left; side <= Bottom; ++side) {
        // Without the blocker, setValue() would set m_marginsTyped, and the margins of this page
        // would be forced on the whole range.
        const QSignalBlocker quiet(m_margins[side]);
        m_margins[side]->setValue(m_document->pxConvertToMM(margins[side]));
    }
}

void ClipPageDlg::showSize()
{
    // Blocked for the same reason as in showMargins(): filling in a page's own size must not set
    // m_sizeTyped.
    const QSignalBlocker quietWidth(m_width), quietHeight(m_height);
    const QSizeF size = m_document->pagePhysicalSize(m_page);
    m_width->setValue(size.width());
    m_height->setValue(size.height());
}

// A picture of the page, as large as the preview may need it.
void ClipPageDlg::refreshPreview()
{
    const QSizeF size = m_page > 0 ? QSizeF(m_document->pageSize(m_page)) : QSizeF();
    // Guards the divisions below against a side of 0.
    if (!size.isEmpty()) {
        PagePicture picture;
        picture.kind = PagePicture::Preview;
        picture.page = m_page;
        picture.rotation = m_document->rotation();
        // The smaller ratio lets the whole page fit. A page of 800 x 1000 in a preview of 400 x
        // 500 gives 0.5, and 1.0 on a screen with a device pixel ratio of 2.
        picture.zoom = float(qMin(m_preview->width() / size.width(), m_preview->height() / size.height())
            * devicePixelRatioF());
        m_renderer->want({ picture });
    }
    // Frame and paper are painted at once, with whatever picture there is; the ready signal paints
    // them again.
    redrawPreview();
}

// The page in its place on the new size, and a frame around what will be seen of it.
void ClipPageDlg::redrawPreview()
{
    const QSizeF size = m_page > 0 ? targetSizePx(m_page) : QSizeF();
    if (size.isEmpty()) {
        m_preview->setPixmap(QPixmap());
        return;
    }
    const double ratio = devicePixelRatioF();
    // Leaves 8 pixels free in each direction. A size of 800 x 1000 in a label of 408 x 508 gives a
    // scale of 0.5 and, at ratio 1, a canvas of 400 x 500.
    const double scale = qMin((m_preview->width() - 8) / size.width(),
                             (m_preview->height() - 8) / size.height())
        * ratio;
    // A very narrow size could round to 0, and a null pixmap cannot be painted on.
    QPixmap canvas((size * scale).toSize().expandedTo(QSize(1, 1)));
    canvas.fill(Qt::white);
    QPainter painter(&canvas);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    // What was cut off before is not in the picture.
    const QRectF now = m_document->pageMargins(m_page), typed = marginsPx();
    // The picture begins where the present margins end: with 50 at the left, 40 at the top and a
    // scale of 0.5, at 25, 20. While m_picture is null, nothing is drawn here.
    painter.drawImage(QRectF(now.topLeft() * scale, QSizeF(m_document->pageSize(m_page)) * scale), m_picture);
    const QRectF margins = typed.x() < 0 ? now : typed;
    // Margins of 50, 40, 30 and 60 on a size of 800 x 1000 leave 720 x 900, beginning at 50, 40.
    const QRectF seen = QRectF(QPointF(), size)
                            .adjusted(margins.x(), margins.y(), -margins.width(), -margins.height());
    painter.setPen(QPen(Qt::blue, ratio));
    // Drawn a little inside, so that the pen is not cut off at the edge of the canvas.
    painter.drawRect(QRectF(seen.topLeft() * scale, seen.size() * scale).adjusted(1, 1, -2, -2));
    painter.end();
    // Set only after painting, which counts in device pixels; set before, the painter would apply
    // the ratio a second time.
    canvas.setDevicePixelRatio(ratio);
    m_preview->setPixmap(canvas);
}

bool ClipPageDlg::eventFilter(QObject *watched, QEvent *event)
{
    // The zoom depends on the size of the label, so a new size needs a new picture and not just a
    // repaint.
    if (watched == m_preview && event->type() == QEvent::Resize)
        refreshPreview();
    return KWDialog::eventFilter(watched, event);
}

QString ClipPageDlg::whyNot(const QVector<int> &pages) const
{
    // With a present width of 595, a new width of 593 still passes and 592 is refused.
    const int tolerance = 2; // px, for sizes that were rounded
    const QRectF margins = marginsPx();
    if (pages.isEmpty())
        return QStringLiteral("请输入页面范围");
    for (int page : pages) {
        const QSizeF size = targetSizePx(page);
        const QSize now = m_document->getPageBox(page, wholeBox).size();
        if (size.width() < now.width() - tolerance || size.height() < now.height() - tolerance)
            return QStringLiteral("页面尺寸不能小于原有尺寸！");
        // Margins that add up to the size itself are refused too, as nothing would be left to see.
        // The -1 of untouched margins never gets caught here.
        if (margins.x() + margins.width() >= size.width() || margins.y() + margins.height() >= size.height())
            return QStringLiteral("页边距不能大于页面尺寸！");
    }
    return {};
}

void ClipPageDlg::accept()
{
    const QVector<int> range = pages();
    // The whole range is checked before the first page is changed, so a refusal leaves the
    // document as it was.
    const QString refusal = m_document ? whyNot(range) : QString();
    if (!refusal.isEmpty())
        return showStatusTip(refusal, this);
    // The dialog or the document may be gone when mayEdit() returns. self has to be tested before
    // m_document, which is a member of the dialog.
    const QPointer<ClipPageDlg> self(this);
    if (!mayEdit(m_frame->mainWindow(), m_document) || !self || !m_document)
        return;
    // One page that fails does not stop the others; the failures are counted and told at the end.
    int failed = 0;
    for (int page : range)
        failed += !m_document->clipPage(page, marginsPx(), targetSizePx(page));
    // The dialog closes even if pages failed, so the tip goes to the frame instead.
    KWDialog::accept();
    if (failed > 0)
        showStatusTip(QStringLiteral("有%1个页面裁剪失败").arg(failed), m_frame);
}
