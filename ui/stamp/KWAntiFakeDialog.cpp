/*
 * Collects the settings for a very pale text mark, previews them and adds the mark to the viewed
 * document. The groups of rows each fill their part of one KWWatermarkParam in mark(), which
 * serves the preview and accept() alike. Because mark() asks every group, all rows must exist
 * before anything calls redrawPreview().
 */
#include "ui/stamp/KWAntiFakeDialog.h"

#include <QComboBox>
#include <QFormLayout>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>
#include <QSlider>

#include "ui/stamp/MarkForm.h"
#include "ui/view/IKWDocViewScene.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"

// The blue part tells the level; red and green are always the same.
static QColor levelColour(int level) // from 0
{
    // The level is the index in the box, one less than the number shown. Indexes 0 to 15 take blue
    // from 255 down to 240, then 16 and 17 jump to 224 and 210. The box has 18 entries, so 17 is
    // the highest index and the last in this array.
    static const int strongest[] = { 0xE0, 0xD2 };
    return QColor(0xFD, 0xFE, level < 16 ? 0xFF - level : strongest[level - 16]);
}

KWAntiFakeDialog::KWAntiFakeDialog(IKWDocViewScene *view)
    : KWDialog(view)
    , m_view(view)
    , m_preview(new MarkPreview(view->document()))
{
    setWindowTitle(QStringLiteral("防伪溯源"));
    auto *kind = new QRadioButton(QStringLiteral("文字防伪"));
    kind->setChecked(true);
    QFormLayout *form = newMarkForm();
    m_text = new MarkTextRows(form, this);
    m_place = new MarkPlaceRows(form, MarkPlaceRows::Rising, this);
    addOpacityRow(form);
    m_kind = new QComboBox;
    // The index goes to addMark() as the kind of mark, so the order of these entries must stay.
    m_kind->addItems(
        { QStringLiteral("文档防伪"), QStringLiteral("运行时防伪"), QStringLiteral("打印时防伪") });
    form->addRow(QStringLiteral("防伪类型"), m_kind);
    m_pages = new MarkPagesRows(form, this);
    auto *settings = new QVBoxLayout;
    settings->addWidget(kind);
    settings->addLayout(form);
    settings->addStretch();

    auto *test = new QPushButton(QStringLiteral("打开测试文档"));
    // Keeps the Enter key in a field from pressing this button.
    test->setAutoDefault(false);
    connect(test, &QPushButton::clicked, this, [this] {
        // Ends the dialog's event loop, but exec() returns only after this handler, so slots
        // called directly by the signal still run with the dialog in existence.
        reject();
        emit openTestFileClicked();
    });
    QHBoxLayout *buttons = newDialogButtons(this, true, "添加防伪");
    buttons->insertWidget(1, test);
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
    connect(m_text, &MarkRows::changed, this, &KWAntiFakeDialog::redrawPreview);
    connect(m_place, &MarkRows::changed, this, &KWAntiFakeDialog::redrawPreview);
    redrawPreview();
}

void KWAntiFakeDialog::addOpacityRow(QFormLayout *form)
{
    m_level = new QComboBox;
    for (int level = 1; level <= 18; ++level)
        m_level->addItem(QString::number(level));
    form->addRow(QStringLiteral("等级"), m_level);
    m_transparency = addTransparencyRow(form);
    // Connected after the items are added: the first one becomes current and would send a change
    // while m_pages is not yet made.
    connect(m_level, &QComboBox::currentTextChanged, this, &KWAntiFakeDialog::redrawPreview);
    connect(m_transparency, &QSlider::valueChanged, this, &KWAntiFakeDialog::redrawPreview);
}

KWWatermarkParam KWAntiFakeDialog::mark() const
{
    KWWatermarkParam mark;
    m_text->fill(&mark);
    m_place->fill(&mark);
    m_pages->fill(&mark);
    // A transparency of 30 gives an opacity of 0.7.
    mark.opacity = float(100 - m_transparency->value()) / 100;
    mark.scale = 1;
    mark.color = levelColour(m_level->currentIndex());
    return mark;
}

void KWAntiFakeDialog::redrawPreview() { m_preview->setMark(mark()); }

void KWAntiFakeDialog::accept()
{
    // The dialog stays open when the mark could not be added.
    if (addMark(this, m_view, mark(), m_kind->currentIndex()))
        KWDialog::accept();
}
