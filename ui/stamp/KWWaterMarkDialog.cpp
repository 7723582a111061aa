#include "ui/stamp/KWWaterMarkDialog.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFileInfo>
#include <QFormLayout>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>
#include <QSlider>

#include "base/IKWGlobalManager.h"
#include "base/PictureFile.h"
#include "ui/stamp/ColorBox.h"
#include "ui/stamp/MarkForm.h"
#include "ui/stamp/StampShelf.h"
#include "ui/view/IKWDocViewScene.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

KWWaterMarkDialog::KWWaterMarkDialog(IKWDocViewScene *view)
    : KWDialog(view)
    , m_view(view)
    , m_preview(new MarkPreview(view->document()))
{
    setWindowTitle(QStringLiteral("水印"));
    auto *options = new QVBoxLayout;
    options->setSpacing(dpiScaled(8));
    addTextOptions(options);
    options->addSpacing(dpiScaled(8));
    addPictureOptions(options);
    options->addStretch(1);

    auto *content = new QWidget;
    auto *row = new QHBoxLayout(content);
    row->setContentsMargins(dpiScaled(30), 0, dpiScaled(30), dpiScaled(20));
    row->setSpacing(dpiScaled(30));
    row->addLayout(options);
    row->addLayout(newPreviewColumn(), 1);
    setContentWidget(content);
    setFixedSize(dpiScaled(740), dpiScaled(640));
    m_text.chosen->setChecked(true); // draws the preview
}

QFormLayout *KWWaterMarkDialog::addPanel(QVBoxLayout *column, Panel *panel, const QString &name)
{
    *panel = { new QRadioButton(name), new QCheckBox(QStringLiteral("平铺")), new QWidget, nullptr };
    auto *head = new QHBoxLayout;
    head->addWidget(panel->chosen);
    head->addSpacing(dpiScaled(20));
    head->addWidget(panel->tiled);
    head->addStretch(1);
    column->addLayout(head);
    column->addWidget(panel->options);
    connect(panel->chosen, &QRadioButton::toggled, this, &KWWaterMarkDialog::redraw);
    connect(panel->tiled, &QCheckBox::toggled, this, &KWWaterMarkDialog::redraw);
    QFormLayout *form = newMarkForm();
    form->setContentsMargins(0, 0, 0, 0);
    panel->options->setLayout(form);
    return form;
}

void KWWaterMarkDialog::addTextOptions(QVBoxLayout *column)
{
    QFormLayout *form = addPanel(column, &m_text, QStringLiteral("文字水印"));
    m_words = new MarkTextRows(form, this);
    const QColor automatic(155, 155, 155);
    m_color = new ColorBox(
        { { QStringLiteral("自动"), automatic }, { QStringLiteral("白色"), Qt::white } }, automatic);
    form->addRow(QStringLiteral("颜色"), m_color);
    m_text.place = new MarkPlaceRows(form, MarkPlaceRows::Rising, this);

    m_transparency = addTransparencyRow(form);

    connect(m_color, &ColorBox::colorChosen, this, &KWWaterMarkDialog::redraw);
    connect(m_transparency, &QSlider::valueChanged, this, &KWWaterMarkDialog::redraw);
    connect(m_words, &MarkRows::changed, this, &KWWaterMarkDialog::redraw);
    connect(m_text.place, &MarkRows::changed, this, &KWWaterMarkDialog::redraw);
}

void KWWaterMarkDialog::addPictureOptions(QVBoxLayout *column)
{
    QFormLayout *form = addPanel(column, &m_image, QStringLiteral("图片水印"));
    auto *load = new QPushButton(QStringLiteral("选择图片"));
    load->setAutoDefault(false);
    connect(load, &QPushButton::clicked, this, &KWWaterMarkDialog::slotLoadBtnClicked);
    m_scale = new QComboBox;
    m_scale->addItem(QStringLiteral("自动"), 100);
    for (int percent = 10; percent <= 100; percent += 10)
        m_scale->addItem(QStringLiteral("%1%").arg(percent), percent);
    form->addRow(QStringLiteral("图片"), load);
    form->addRow(QStringLiteral("缩放"), m_scale);
    m_image.place = new MarkPlaceRows(form, MarkPlaceRows::Level, this);
    connect(m_scale, &QComboBox::currentTextChanged, this, &KWWaterMarkDialog::redraw);
    connect(m_image.place, &MarkRows::changed, this, &KWWaterMarkDialog::redraw);
}

QVBoxLayout *KWWaterMarkDialog::newPreviewColumn()
{
    auto *caption = new QLabel(QStringLiteral("预览"));
    caption->setAlignment(Qt::AlignCenter);
    m_position = new QComboBox;
    m_position->addItems({ QStringLiteral("文字上方"), QStringLiteral("文字下方") });
    m_type = new QComboBox;
    m_type->addItems(
        { QStringLiteral("文档水印"), QStringLiteral("运行时水印"), QStringLiteral("打印时水印") });
    connect(m_type, &QComboBox::currentTextChanged, this, &KWWaterMarkDialog::redraw);
    QFormLayout *form = newMarkForm();
    form->addRow(QStringLiteral("水印位置"), m_position);
    form->addRow(QStringLiteral("水印类型"), m_type);
    m_pages = new MarkPagesRows(form, this);
    auto *column = new QVBoxLayout;
    column->setSpacing(dpiScaled(12));
    column->addWidget(caption);
    column->addWidget(m_preview, 1);
    column->addLayout(form);
    column->addLayout(newDialogButtons(this, true, "添加水印"));
    return column;
}

void KWWaterMarkDialog::slotLoadBtnClicked()
{
    IKWGlobalManager *global = kwGlobal();
    const QString file = getOpenFileName(this, QStringLiteral("加载图片"),
        QFileInfo(global->lastImagePath()).path(), QStringLiteral("图片(*.png *.gif *.jpg *.jpeg)"));
    if (file.isEmpty())
        return;
    const QPixmap picture = QPixmap::fromImage(pictureInFile(file));
    if (picture.isNull())
        return KWMessageBox::tell(this, pictureFileProblem(file));
    global->setLastImagePath(file);
    m_picture = picture;
    redraw();
}

KWWatermarkParam KWWaterMarkDialog::mark() const
{
    const Panel &panel = m_image.chosen->isChecked() ? m_image : m_text;
    KWWatermarkParam mark;
    mark.type = &panel == &m_image ? PictureMark : TextMark;
    panel.place->fill(&mark);
    m_pages->fill(&mark);
    mark.opacity = mark.scale = 1;
    if (mark.type == PictureMark) {
        mark.scale = float(m_scale->currentData().toInt()) / 100;
        mark.image = m_picture;
    } else {
        m_words->fill(&mark);
        mark.opacity = float(100 - m_transparency->value()) / 100;
        mark.color = m_color->color();
    }
    mark.aboveContent = m_position->currentIndex() == 0;
    mark.tiled = panel.tiled->isChecked() && m_type->currentIndex() == WrittenMark;
    return mark;
}

void KWWaterMarkDialog::redraw()
{
    for (const Panel *panel : { &m_text, &m_image }) {
        panel->options->setEnabled(panel->chosen->isChecked());
        panel->tiled->setEnabled(panel->chosen->isChecked() && m_type->currentIndex() == WrittenMark);
    }
    m_preview->setMark(mark());
}

void KWWaterMarkDialog::accept()
{
    const KWWatermarkParam mark = this->mark();
    if (mark.type == PictureMark && mark.image.isNull())
        return KWMessageBox::tell(this, QStringLiteral("请选择图片！"));
    if (addMark(this, m_view, mark, m_type->currentIndex()))
        KWDialog::accept();
}
