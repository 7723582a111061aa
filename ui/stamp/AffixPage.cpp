#include "ui/stamp/AffixPage.h"

#include <QButtonGroup>
#include <QColorDialog>
#include <QComboBox>
#include <QEvent>
#include <QFontDatabase>
#include <QFormLayout>
#include <QFrame>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QSpinBox>
#include <QTimer>

#include "ui/stamp/StampShelf.h"
#include "ui/widgets/KWDrawPicCtrl.h"
#include "ui/widgets/KWTools.h"

static const QString none = QStringLiteral("无");

// ---- what all kinds have ----

AffixPage::AffixPage(int affixType)
    : m_type(affixType)
    , m_top(new QVBoxLayout)
    , m_form(new QFormLayout)
    , m_preview(new QLabel)
{
    auto *column = new QVBoxLayout(this);
    column->setContentsMargins(0, dpiScaled(14), 0, 0);
    column->setSpacing(dpiScaled(14));
    m_form->setHorizontalSpacing(dpiScaled(12));
    m_form->setVerticalSpacing(dpiScaled(12));
    m_form->setLabelAlignment(Qt::AlignRight | Qt::AlignVCenter);
    m_preview->setAlignment(Qt::AlignCenter);
    m_preview->setStyleSheet(QStringLiteral("QLabel { background: #f5f5f5; }"));
    m_preview->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored); // not that of the picture
    column->addLayout(m_top);
    column->addLayout(m_form);
    column->addWidget(new QLabel(QStringLiteral("预览")));
    column->addWidget(m_preview, 1);
}

QComboBox *AffixPage::newBox(const QStringList &texts, const QString &chosen)
{
    auto *box = new QComboBox;
    box->addItems(texts);
    box->setCurrentIndex(qMax(0, texts.indexOf(chosen)));
    connect(box, &QComboBox::currentTextChanged, this, &AffixPage::updateImage);
    return box;
}

QButtonGroup *AffixPage::addChoice(QHBoxLayout *row, const QStringList &texts)
{
    auto *group = new QButtonGroup(this);
    for (const QString &text : texts) {
        auto *button = new QRadioButton(text);
        group->addButton(button, group->buttons().size());
        row->addWidget(button);
        row->addSpacing(dpiScaled(10));
    }
    group->button(0)->setChecked(true);
    connect(group, &QButtonGroup::idClicked, this, &AffixPage::updateImage);
    return group;
}

void AffixPage::addLetterRows()
{
    const QString usual = QStringLiteral("宋体");
    QStringList families = QFontDatabase().families(QFontDatabase::SimplifiedChinese), sizes;
    if (!families.contains(usual))
        families.prepend(usual); // every system has something in its place
    for (int size : QFontDatabase::standardSizes())
        sizes += QString::number(size);
    m_font = newBox(families, usual);
    m_font->setMinimumContentsLength(10);
    m_font->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    m_size = newBox(sizes, QStringLiteral("12"));
    const auto newButton = [this](const QString &text, const QString &tip) {
        auto *button = new QPushButton(text);
        button->setToolTip(tip);
        button->setAutoDefault(false);
        button->setStyleSheet(QStringLiteral("QPushButton { min-width: %1px; padding: 0; }"
                                             "QPushButton:checked { background: #D6E6FF; }")
                                  .arg(dpiScaled(28)));
        return button;
    };
    m_bold = newButton(QStringLiteral("B"), QStringLiteral("加粗"));
    m_italic = newButton(QStringLiteral("I"), QStringLiteral("倾斜"));
    for (QPushButton *button : { m_bold, m_italic }) {
        button->setCheckable(true);
        connect(button, &QPushButton::toggled, this, &AffixPage::updateImage);
    }
    m_colorButton = newButton(QString(), QStringLiteral("颜色"));
    connect(m_colorButton, &QPushButton::clicked, this, &AffixPage::chooseColor);
    showColor();

    auto *letters = new QHBoxLayout, *moment = new QHBoxLayout;
    letters->setSpacing(dpiScaled(8));
    moment->setSpacing(dpiScaled(8));
    letters->addWidget(m_font);
    letters->addSpacing(dpiScaled(10));
    letters->addWidget(new QLabel(QStringLiteral("字号")));
    letters->addWidget(m_size);
    letters->addSpacing(dpiScaled(10));
    for (QWidget *button : { m_bold, m_italic, m_colorButton })
        letters->addWidget(button);
    letters->addStretch(1);
    m_date = newBox(dateTimeSamples(false));
    m_time = newBox(dateTimeSamples(true));
    m_date->setMinimumWidth(dpiScaled(150)); // the longest form
    moment->addWidget(m_date);
    moment->addSpacing(dpiScaled(10));
    moment->addWidget(new QLabel(QStringLiteral("时间格式")));
    moment->addWidget(m_time);
    moment->addStretch(1);
    m_form->addRow(QStringLiteral("字体"), letters);
    m_form->addRow(QStringLiteral("日期格式"), moment);
}

void AffixPage::addPlaceRow()
{
    auto *row = new QHBoxLayout;
    m_place = addChoice(row, { QStringLiteral("居左"), QStringLiteral("居中"), QStringLiteral("居右") });
    row->addStretch(1);
    m_form->addRow(QStringLiteral("对齐"), row);
}

void AffixPage::chooseColor()
{
    const QColor color = QColorDialog::getColor(m_color, this, QStringLiteral("颜色"));
    if (!color.isValid())
        return;
    m_color = color;
    showColor();
    emit colorChosen(color);
    updateImage();
}

void AffixPage::showColor()
{
    QPixmap colour(dpiScaled(16), dpiScaled(16));
    colour.fill(m_color);
    m_colorButton->setIcon(colour);
}

AffixEntry AffixPage::entry() const
{
    const auto sample = [](const QComboBox *box) {
        return box->currentText() == none ? QString() : box->currentText();
    };
    AffixEntry entry;
    entry.affixtype = m_type;
    entry.fontfamily = m_font->currentText();
    entry.fontsize = m_size->currentText().toInt();
    entry.fontcolor = m_color;
    entry.fontbold = m_bold->isChecked();
    entry.fontitalic = m_italic->isChecked();
    entry.postype = m_place ? m_place->checkedId() : 0;
    entry.date = sample(m_date);
    entry.time = sample(m_time);
    return entry;
}

void AffixPage::updateImage()
{
    m_preview->setPixmap(
        fittedStamp(composeAffixPicture(entry()), m_preview->size() - QSize(10, 10), devicePixelRatioF()));
}

void AffixPage::resizeEvent(QResizeEvent *)
{
    layout()->activate(); // the preview has its size now
    updateImage();
}

// ---- texts ----

AffixTextPage::AffixTextPage()
    : AffixPage(AffixText)
    , m_name(new QLineEdit)
    , m_department(new QLineEdit)
    , m_lineSpace(new QSpinBox)
    , m_fieldSpace(new QSpinBox)
{
    for (QLineEdit *edit : { m_name, m_department }) {
        edit->setMaxLength(100);
        connect(edit, &QLineEdit::textChanged, this, &AffixTextPage::updateImage);
    }
    for (QSpinBox *space : { m_lineSpace, m_fieldSpace }) {
        space->setRange(1, 72);
        space->setValue(5);
        space->setSuffix(QStringLiteral(" 磅"));
        connect(space, QOverload<int>::of(&QSpinBox::valueChanged), this, &AffixTextPage::updateImage);
    }
    m_fieldSpace->setEnabled(false);
    form()->addRow(QStringLiteral("输入签名"), m_name);
    form()->addRow(QStringLiteral("输入部门"), m_department);
    addLetterRows();
    auto *lines = new QHBoxLayout, *spaces = new QHBoxLayout;
    m_lines = addChoice(lines, { QStringLiteral("签名与日期不同行"), QStringLiteral("签名与日期同行") });
    connect(m_lines, &QButtonGroup::idToggled, this, [this] {
        m_lineSpace->setEnabled(m_lines->checkedId() == 0);
        m_fieldSpace->setEnabled(m_lines->checkedId() == 1);
    });
    lines->addStretch(1);
    spaces->addWidget(m_lineSpace);
    spaces->addSpacing(dpiScaled(10));
    spaces->addWidget(new QLabel(QStringLiteral("字段间距")));
    spaces->addWidget(m_fieldSpace);
    spaces->addStretch(1);
    form()->addRow(QStringLiteral("排列"), lines);
    form()->addRow(QStringLiteral("行间距"), spaces);
    setFocusProxy(m_name);
    updateImage();
}

AffixEntry AffixTextPage::entry() const
{
    AffixEntry entry = AffixPage::entry();
    entry.name = m_name->text();
    entry.department = m_department->text();
    entry.boneline = m_lines->checkedId() == 0;
    entry.linespace = m_lineSpace->value();
    entry.fieldspace = m_fieldSpace->value();
    return entry;
}

QString AffixTextPage::objection() const
{
    const AffixEntry made = entry();
    return (made.name + made.department + made.date + made.time).trimmed().isEmpty()
        ? QStringLiteral("请输入签名！")
        : QString();
}

// ---- a picture file ----

AffixPicturePage::AffixPicturePage()
    : AffixPage(AffixPicture)
{
    auto *path = new QLineEdit;
    path->setReadOnly(true);
    auto *browse = new QPushButton(QStringLiteral("浏览"));
    browse->setAutoDefault(false);
    connect(browse, &QPushButton::clicked, this, [this, path] {
        QString file;
        const QPixmap picture = choosePicture(this, &file);
        if (picture.isNull())
            return;
        m_picture = picture;
        path->setText(file);
        updateImage();
    });
    auto *row = new QHBoxLayout;
    row->addWidget(path, 1);
    row->addWidget(browse);
    form()->addRow(QStringLiteral("图片"), row);
    addLetterRows();
    addPlaceRow();
    updateImage();
}

AffixEntry AffixPicturePage::entry() const
{
    AffixEntry entry = AffixPage::entry();
    entry.picture = m_picture;
    return entry;
}

QString AffixPicturePage::objection() const
{
    return m_picture.isNull() ? QStringLiteral("请选择图片！") : QString();
}

// ---- drawn by hand ----

AffixDrawingPage::AffixDrawingPage()
    : AffixPage(AffixDrawing)
    , m_pad(new KWDrawPicCtrl)
{
    m_pad->setFixedHeight(dpiScaled(180));
    m_pad->installEventFilter(this);
    auto *again = new QPushButton(QStringLiteral("重新绘制"));
    again->setAutoDefault(false);
    connect(again, &QPushButton::clicked, this, [this] {
        m_pad->clearStrokes();
        updateImage();
    });
    connect(this, &AffixPage::colorChosen, m_pad, &KWDrawPicCtrl::setPenColor);
    auto *frame = new QFrame;
    frame->setObjectName(QStringLiteral("pad"));
    frame->setStyleSheet(QStringLiteral("#pad { background: white; border: 1px solid #CBD1DB; }"));
    auto *inFrame = new QVBoxLayout(frame);
    inFrame->setContentsMargins(1, 1, 1, 1);
    inFrame->addWidget(m_pad);
    auto *row = new QHBoxLayout;
    row->addWidget(frame, 1);
    row->addWidget(again, 0, Qt::AlignBottom);
    top()->addLayout(row);
    addLetterRows();
    addPlaceRow();
    updateImage();
}

bool AffixDrawingPage::eventFilter(QObject *watched, QEvent *event)
{
    if (event->type() == QEvent::MouseButtonRelease || event->type() == QEvent::TabletRelease)
        QTimer::singleShot(0, this, &AffixDrawingPage::updateImage); // the pad takes the event first
    return AffixPage::eventFilter(watched, event);
}

AffixEntry AffixDrawingPage::entry() const
{
    AffixEntry entry = AffixPage::entry();
    const QRect drawn = m_pad->drawnRect() & m_pad->picture().rect();
    if (!drawn.isEmpty())
        entry.picture = m_pad->picture().copy(drawn);
    return entry;
}

QString AffixDrawingPage::objection() const
{
    return m_pad->drawnRect().isEmpty() ? QStringLiteral("请绘制签名！") : QString();
}
