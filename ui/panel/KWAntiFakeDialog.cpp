/*
 * Lets the user design a pale text mark, previews it on the first page and adds it to the
 * document. The widgets hold the whole state: mark() reads them into one parameter record, which
 * both the preview and accept() use, so what is shown is what gets added. The preview works in two
 * stages, with renderPage() producing the bare page for the current size and redrawPreview()
 * painting the mark over a copy of it. Several boxes are read by index, so the order of their
 * entries must match the tables and the enum that interpret them.
 */
#include "ui/panel/KWAntiFakeDialog.h"

#include <QComboBox>
#include <QFontDatabase>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPainter>
#include <QPointer>
#include <QPushButton>
#include <QRadioButton>
#include <QSlider>
#include <QSpinBox>
#include <QSysInfo>

#include "document/IKWDocWatermarkManager.h"
#include "document/IKWDocument.h"
#include "document/KWWatermarkPainter.h"
#include "ui/stamp/KWPageView.h"
#include "ui/view/IKWDocViewScene.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"
#include "ui/window/EditGate.h"

// smallestSize is the first number offered in the size box; automaticSize is the size used when
// its first entry, automatic, is chosen.
static const int smallestSize = 12, automaticSize = 70;
// By index of the slant box. The last entry, custom, adds nothing, so that the angle field alone
// decides.
static const int slants[] = { -45, 0, 45, 0 };

// The blue part tells the level; red and green are always the same.
static QColor levelColour(int level) // from 0
{
    static const int strongest[] = { 0xE0, 0xD2 };
    // Levels 0 to 15 step down by one, from 0xFF to 0xF0. Levels 16 and 17 take 0xE0 and 0xD2 from
    // the table, which is the end of it: the level box must not offer more than 18 entries.
    return QColor(0xFD, 0xFE, level < 16 ? 0xFF - level : strongest[level - 16]);
}

KWAntiFakeDialog::KWAntiFakeDialog(IKWDocViewScene *view)
    : KWDialog(view)
    , m_view(view)
    , m_document(view->document())
    , m_preview(new KWPageView)
{
    setWindowTitle(QStringLiteral("防伪溯源"));
    auto *kind = new QRadioButton(QStringLiteral("文字防伪"));
    kind->setChecked(true);
    auto *form = new QFormLayout;
    form->setHorizontalSpacing(dpiScaled(12));
    form->setVerticalSpacing(dpiScaled(8));
    form->setLabelAlignment(Qt::AlignRight | Qt::AlignVCenter);
    addTextRows(form);
    addOpacityRow(form);
    addTargetRows(form);
    auto *settings = new QVBoxLayout;
    settings->addWidget(kind);
    settings->addLayout(form);
    settings->addStretch();

    auto *test = new QPushButton(QStringLiteral("打开测试文档"));
    test->setAutoDefault(false);
    connect(test, &QPushButton::clicked, this, [this] {
        // Closes this dialog before the signal goes out, so the receiver opens its document with
        // the dialog out of the way and no mark added.
        reject();
        emit openTestFileClicked();
    });
    auto *add = new QPushButton(QStringLiteral("添加防伪"));
    add->setObjectName(QStringLiteral("dlgOK"));
    add->setDefault(true);
    connect(add, &QPushButton::clicked, this, &KWAntiFakeDialog::accept);
    auto *buttons = new QHBoxLayout;
    buttons->addStretch();
    buttons->addWidget(test);
    buttons->addWidget(add);
    auto *right = new QVBoxLayout;
    auto *caption = new QLabel(QStringLiteral("预览"));
    caption->setAlignment(Qt::AlignCenter);
    right->addWidget(caption);
    right->addWidget(m_preview, 1);
    right->addSpacing(dpiScaled(16));
    right->addLayout(buttons);

    auto *content = new QWidget;
    auto *row = new QHBoxLayout(content);
    row->setContentsMargins(dpiScaled(30), 0, dpiScaled(30), dpiScaled(20));
    row->setSpacing(dpiScaled(30));
    row->addLayout(settings);
    row->addLayout(right, 1);
    setContentWidget(content);
    setFixedSize(dpiScaled(700), dpiScaled(540));
    // The page is first rendered when the preview reports its size, and again after each change of
    // size. Until then m_page is null and redrawPreview() does nothing.
    connect(m_preview, &KWPageView::pixResize, this, &KWAntiFakeDialog::renderPage);
}

// The index is set before the connection is made, so that the initial choice triggers no redraw.
// currentTextChanged also covers text typed into an editable box, which an index signal would
// miss.
QComboBox *KWAntiFakeDialog::newBox(const QStringList &texts, int current)
{
    auto *box = new QComboBox;
    box->addItems(texts);
    box->setCurrentIndex(current);
    connect(box, &QComboBox::currentTextChanged, this, &KWAntiFakeDialog::redrawPreview);
    return box;
}

// The range runs from -most to most, so newSpin(360) allows a full turn either way and
// newSpin(1000) a shift in both directions.
QSpinBox *KWAntiFakeDialog::newSpin(int most)
{
    auto *spin = new QSpinBox;
    spin->setRange(-most, most);
    connect(spin, QOverload<int>::of(&QSpinBox::valueChanged), this, &KWAntiFakeDialog::redrawPreview);
    return spin;
}

void KWAntiFakeDialog::addTextRows(QFormLayout *form)
{
    m_text = newBox({ QStringLiteral("严禁复制"), QStringLiteral("违者必究") });
    m_text->setEditable(true);
    form->addRow(QStringLiteral("内容"), m_text);
    QStringList families = QFontDatabase().families(QFontDatabase::SimplifiedChinese);
    const QString usual = QStringLiteral("宋体");
    // The usual font must be in the list, because indexOf() below would otherwise give -1 and
    // leave the box without a choice.
    if (!families.contains(usual))
        families.prepend(usual); // every system has something in its place
    m_font = newBox(families, families.indexOf(usual));
    m_font->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    m_font->setMinimumContentsLength(12);
    form->addRow(QStringLiteral("字体"), m_font);
    QStringList sizes = { QStringLiteral("自动") };
    // Gives 12 to 99 after the automatic entry. mark() tests for index 0 and otherwise reads the
    // number from the text.
    for (int size = smallestSize; size < 100; ++size)
        sizes.append(QString::number(size));
    m_size = newBox(sizes);
    form->addRow(QStringLiteral("字号"), m_size);

    m_slant = newBox(
        { QStringLiteral("倾斜"), QStringLiteral("水平"), QStringLiteral("反向"), QStringLiteral("自定义") });
    m_angle = newSpin(360);
    m_angle->setSuffix(QStringLiteral("°"));
    auto *row = new QHBoxLayout;
    row->addWidget(m_slant, 1);
    row->addWidget(m_angle);
    form->addRow(QStringLiteral("版式"), row);
    m_x = addPlaceRow(form, QStringLiteral("水平对齐"),
        { QStringLiteral("左对齐"), QStringLiteral("居中"), QStringLiteral("右对齐") });
    m_y = addPlaceRow(form, QStringLiteral("垂直对齐"),
        { QStringLiteral("上对齐"), QStringLiteral("居中"), QStringLiteral("下对齐") });
}

// The sides must be given as near, middle, far, that is left or top first, since mark() looks up
// the alignment by index. Index 1 makes the middle the default.
KWAntiFakeDialog::Place KWAntiFakeDialog::addPlaceRow(
    QFormLayout *form, const QString &name, const QStringList &sides)
{
    const Place place = { newBox(sides, 1), newSpin(1000) };
    place.offset->setSuffix(QStringLiteral(" 像素"));
    auto *row = new QHBoxLayout;
    row->addWidget(place.side, 1);
    row->addWidget(place.offset);
    form->addRow(name, row);
    return place;
}

void KWAntiFakeDialog::addOpacityRow(QFormLayout *form)
{
    QStringList levels;
    for (int level = 1; level <= 18; ++level)
        levels.append(QString::number(level));
    m_level = newBox(levels);
    form->addRow(QStringLiteral("等级"), m_level);
    m_transparency = new QSlider(Qt::Horizontal);
    m_transparency->setRange(0, 100);
    m_transparency->setSingleStep(10);
    m_transparency->setValue(50);
    auto *percent = new QLabel(QStringLiteral("50%"));
    percent->setMinimumWidth(dpiScaled(40));
    // Connected after the initial value is set, which is why the label gets its matching 50% by
    // hand.
    connect(m_transparency, &QSlider::valueChanged, this, [this, percent](int value) {
        percent->setText(QStringLiteral("%1%").arg(value));
        redrawPreview();
    });
    auto *row = new QHBoxLayout;
    row->addWidget(m_transparency, 1);
    row->addWidget(percent);
    form->addRow(QStringLiteral("透明度"), row);
}

void KWAntiFakeDialog::addTargetRows(QFormLayout *form)
{
    // The order must match the enum in accept(), and the index is also passed to the watermark
    // manager as the kind.
    m_kind = newBox(
        { QStringLiteral("文档防伪"), QStringLiteral("运行时防伪"), QStringLiteral("打印时防伪") });
    form->addRow(QStringLiteral("防伪类型"), m_kind);
    m_range = newBox({ QStringLiteral("整篇文档"), QStringLiteral("奇数页"), QStringLiteral("偶数页"),
        QStringLiteral("指定页面") });
    form->addRow(QStringLiteral("应用于"), m_range);
    m_pages = new QLineEdit(QStringLiteral("1,3,5-12"));
    m_pages->setPlaceholderText(QStringLiteral("如:1,3,5-12"));
    QSizePolicy policy = m_pages->sizePolicy();
    // Keeps the place of the hidden field, so that the form does not jump when the user switches
    // to chosen pages.
    policy.setRetainSizeWhenHidden(true);
    m_pages->setSizePolicy(policy);
    m_pages->hide();
    form->addRow(QString(), m_pages);
    // Index 3 is the entry for chosen pages, the only one for which mark() reads this field.
    connect(m_range, QOverload<int>::of(&QComboBox::currentIndexChanged), m_pages,
        [this](int index) { m_pages->setVisible(index == 3); });
}

KWWatermarkParam KWAntiFakeDialog::mark() const
{
    // Rows go by the vertical choice, columns by the horizontal one. Top left is alignments[0][0],
    // 5; the default, middle of both, is alignments[1][1], 0.
    static const int alignments[3][3] = { { 5, 2, 7 }, { 1, 0, 3 }, { 6, 4, 8 } };
    static const char *ranges[] = { "all", "odd", "even" };
    KWWatermarkParam mark;
    mark.alignment = alignments[m_y.side->currentIndex()][m_x.side->currentIndex()];
    mark.offsetX = m_x.offset->value();
    mark.offsetY = m_y.offset->value();
    // The slider states transparency, the mark wants opacity: 30 on the slider gives 0.7.
    mark.opacity = float(100 - m_transparency->value()) / 100;
    mark.scale = 1;
    // The angle field adds to the chosen slant: -45 with 10 in the field gives -35.
    mark.rotation = float(slants[m_slant->currentIndex()] + m_angle->value());
    mark.color = levelColour(m_level->currentIndex());
    const int range = m_range->currentIndex();
    // Only the first three entries have a keyword. The fourth passes on the typed text unchecked;
    // accept() checks it against the document.
    mark.pages = range < 3 ? QLatin1String(ranges[range]) : m_pages->text();
    mark.creator = QSysInfo::machineHostName();
    mark.text = m_text->currentText();
    mark.fontName = m_font->currentText();
    mark.fontSize = m_size->currentIndex() ? m_size->currentText().toInt() : automaticSize;
    return mark;
}

void KWAntiFakeDialog::renderPage()
{
    // Without a document the size is empty, so the function ends before m_document is used.
    const QSizeF page = m_document ? m_document->pageSize(1) : QSize();
    if (page.isEmpty())
        return;
    const double ratio = devicePixelRatioF();
    // The smaller ratio makes the whole page fit, with 16 pixels kept free each way. With a ratio
    // of 1, a preview of 416 by 616 and a page of 500 by 1000, it is min(0.8, 0.6), so 0.6. The
    // device ratio gives dense screens more pixels.
    const double scale = qMin(
        (m_preview->width() - 16) * ratio / page.width(), (m_preview->height() - 16) * ratio / page.height());
    m_page = QPixmap::fromImage(m_document->getThumbnail(1, float(scale)));
    redrawPreview();
}

void KWAntiFakeDialog::redrawPreview()
{
    if (m_page.isNull())
        return;
    // Paints on a copy and leaves m_page bare; otherwise the marks of earlier settings would pile
    // up.
    QPixmap preview = m_page;
    const QSizeF page = m_document->pageSize(1);
    QPainter painter(&preview);
    painter.setRenderHint(QPainter::Antialiasing);
    // From here on the painter works in page units, so the font size and offsets keep their
    // proportion to the page at any preview size.
    painter.scale(preview.width() / page.width(), preview.height() / page.height());
    drawWatermark(&painter, mark(), page);
    painter.end();
    m_preview->setPixmap(preview);
}

// Checks the text, then the pages, then the permission, and adds the mark last. A fault is
// reported and leaves the dialog open with its settings, and so does a refused permission, without
// a further message.
void KWAntiFakeDialog::accept()
{
    enum { Written, Shown, Printed };
    const QPointer<KWAntiFakeDialog> alive(this);
    const QPointer<IKWDocument> document(m_document);
    // Taken once at the start, so that what was checked is also what gets added, even if mayEdit()
    // lets events through in between.
    const KWWatermarkParam mark = this->mark();
    const int kind = m_kind->currentIndex();
    QString fault;
    if (mark.text.trimmed().isEmpty())
        fault = QStringLiteral("请输入防伪内容");
    else if (!document || document->parsePageDesc(mark.pages).isEmpty())
        fault = QStringLiteral("文档中没有这些页面：%1").arg(mark.pages);
    else if (kind == Written
        && (!mayEdit(m_view->mainWindow(), document, "PermsWatermark") || !alive || !document))
        return;
    else if (!document->watermarkManager() || !document->watermarkManager()->addWatermark(mark, kind))
        fault = QStringLiteral("添加防伪失败");
    if (!fault.isEmpty()) {
        KWMessageBox::showMessage(
            this, QStringLiteral("提示"), fault, KWMessageBox::Ok, KWMessageBox::Information);
        return;
    }
    // A mark meant only for printing changes nothing on the screen, so the view need not reload.
    if (kind != Printed)
        m_view->reloadPages(-1);
    KWDialog::accept();
}
