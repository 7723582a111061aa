#include "ui/stamp/MarkForm.h"

#include <QComboBox>
#include <QFontDatabase>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPainter>
#include <QSlider>
#include <QSpinBox>

#include "document/IKWDocWatermarkManager.h"
#include "document/KWWatermarkPainter.h"
#include "ui/frame/EditGate.h"
#include "ui/stamp/StampShelf.h"
#include "ui/view/IKWDocViewScene.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

static const int smallestSize = 12, automaticSize = 70;
static const int slants[] = { -45, 0, 45, 0 };

// ---- rows ----

QFormLayout *newMarkForm()
{
    auto *form = new QFormLayout;
    form->setHorizontalSpacing(dpiScaled(12));
    form->setVerticalSpacing(dpiScaled(6));
    form->setLabelAlignment(Qt::AlignRight | Qt::AlignVCenter);
    return form;
}

QSlider *addTransparencyRow(QFormLayout *form)
{
    auto *slider = new QSlider(Qt::Horizontal);
    slider->setRange(0, 100);
    slider->setSingleStep(10);
    slider->setValue(50);
    auto *percent = new QLabel(QStringLiteral("50%"));
    percent->setMinimumWidth(dpiScaled(40));
    QObject::connect(slider, &QSlider::valueChanged, percent,
        [percent](int value) { percent->setText(QStringLiteral("%1%").arg(value)); });
    auto *row = new QHBoxLayout;
    row->addWidget(slider, 1);
    row->addWidget(percent);
    form->addRow(QStringLiteral("透明度"), row);
    return slider;
}

QComboBox *MarkRows::newBox(const QStringList &texts, int current)
{
    auto *box = new QComboBox;
    box->addItems(texts);
    box->setCurrentIndex(current);
    connect(box, &QComboBox::currentTextChanged, this, &MarkRows::changed);
    return box;
}

QSpinBox *MarkRows::newSpin(int most, const QString &unit)
{
    auto *spin = new QSpinBox;
    spin->setRange(-most, most);
    spin->setSuffix(unit);
    connect(spin, QOverload<int>::of(&QSpinBox::valueChanged), this, &MarkRows::changed);
    return spin;
}

void MarkRows::addRow(const QString &name, QWidget *first, QWidget *second)
{
    auto *row = new QHBoxLayout;
    row->setSpacing(dpiScaled(8));
    row->addWidget(first, 1);
    if (second) {
        second->setFixedWidth(dpiScaled(92));
        row->addWidget(second);
    }
    m_form->addRow(name, row);
}

MarkTextRows::MarkTextRows(QFormLayout *form, QObject *parent)
    : MarkRows(form, parent)
    , m_text(newBox({ QStringLiteral("严禁复制"), QStringLiteral("违者必究") }))
{
    m_text->setEditable(true);
    QStringList families = QFontDatabase().families(QFontDatabase::SimplifiedChinese);
    const QString usual = QStringLiteral("宋体");
    if (!families.contains(usual))
        families.prepend(usual); // every system has something in its place
    m_font = newBox(families, families.indexOf(usual));
    m_font->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    m_font->setMinimumContentsLength(12);
    QStringList sizes = { QStringLiteral("自动") };
    for (int size = smallestSize; size < 100; ++size)
        sizes += QString::number(size);
    m_size = newBox(sizes);
    addRow(QStringLiteral("内容"), m_text);
    addRow(QStringLiteral("字体"), m_font);
    addRow(QStringLiteral("字号"), m_size);
}

void MarkTextRows::fill(KWWatermarkParam *mark) const
{
    mark->text = m_text->currentText();
    mark->fontName = m_font->currentText();
    mark->fontSize = m_size->currentIndex() ? m_size->currentText().toInt() : automaticSize;
}

MarkPlaceRows::MarkPlaceRows(QFormLayout *form, Slant slant, QObject *parent)
    : MarkRows(form, parent)
    , m_slant(newBox({ QStringLiteral("倾斜"), QStringLiteral("水平"), QStringLiteral("反向"),
                         QStringLiteral("自定义") },
          slant))
    , m_across(newBox({ QStringLiteral("左对齐"), QStringLiteral("居中"), QStringLiteral("右对齐") }, 1))
    , m_down(newBox({ QStringLiteral("上对齐"), QStringLiteral("居中"), QStringLiteral("下对齐") }, 1))
    , m_angle(newSpin(360, QStringLiteral("°")))
    , m_x(newSpin(1000, QStringLiteral(" 像素")))
    , m_y(newSpin(1000, QStringLiteral(" 像素")))
{
    addRow(QStringLiteral("版式"), m_slant, m_angle);
    addRow(QStringLiteral("水平对齐"), m_across, m_x);
    addRow(QStringLiteral("垂直对齐"), m_down, m_y);
}

void MarkPlaceRows::fill(KWWatermarkParam *mark) const
{
    static const int alignments[3][3] = { { 5, 2, 7 }, { 1, 0, 3 }, { 6, 4, 8 } };
    mark->alignment = alignments[m_down->currentIndex()][m_across->currentIndex()];
    mark->offsetX = m_x->value();
    mark->offsetY = m_y->value();
    mark->rotation = float(slants[m_slant->currentIndex()] + m_angle->value());
}

MarkPagesRows::MarkPagesRows(QFormLayout *form, QObject *parent)
    : MarkRows(form, parent)
    , m_range(newBox({ QStringLiteral("整篇文档"), QStringLiteral("奇数页"), QStringLiteral("偶数页"),
          QStringLiteral("指定页面") }))
    , m_pages(new QLineEdit(QStringLiteral("1,3,5-12")))
{
    m_pages->setPlaceholderText(QStringLiteral("如:1,3,5-12"));
    QSizePolicy policy = m_pages->sizePolicy();
    policy.setRetainSizeWhenHidden(true);
    m_pages->setSizePolicy(policy);
    m_pages->hide();
    connect(m_range, QOverload<int>::of(&QComboBox::currentIndexChanged), m_pages,
        [this](int index) { m_pages->setVisible(index == 3); });
    addRow(QStringLiteral("应用于"), m_range);
    addRow(QString(), m_pages);
}

void MarkPagesRows::fill(KWWatermarkParam *mark) const
{
    static const char *ranges[] = { "all", "odd", "even" };
    const int range = m_range->currentIndex();
    mark->pages = range < 3 ? QString::fromLatin1(ranges[range]) : m_pages->text();
}

// ---- preview ----

MarkPreview::MarkPreview(IKWDocument *document)
    : m_document(document)
{
    connect(this, &KWPageView::pixResize, this, &MarkPreview::fetchPage);
}

// Marks are turned with their page: both are drawn upright, and shown as the window shows the page.
void MarkPreview::fetchPage()
{
    const QTransform turned = QTransform().rotate(m_document ? m_document->rotation() : 0);
    const QSizeF page = m_document ? turned.mapRect(QRectF(QPointF(), m_document->pageSize(1))).size()
                                   : QSizeF();
    if (page.isEmpty())
        return;
    const QSizeF room = QSizeF(size() - QSize(16, 16)) * devicePixelRatioF();
    const double zoom = qMin(room.width() / page.width(), room.height() / page.height());
    m_page = QPixmap::fromImage(m_document->getThumbnail(1, float(zoom)).transformed(turned.inverted()));
    draw();
}

void MarkPreview::setMark(const KWWatermarkParam &mark)
{
    m_mark = mark;
    draw();
}

void MarkPreview::draw()
{
    if (m_page.isNull() || !m_document)
        return;
    QPixmap preview = m_page;
    const QSizeF page = m_document->pageSize(1);
    QPainter painter(&preview);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    painter.scale(preview.width() / page.width(), preview.height() / page.height());
    drawWatermark(&painter, m_mark, page);
    painter.end();
    setPixmap(preview.transformed(QTransform().rotate(m_document->rotation())));
}

// ---- adding ----

bool addMark(QWidget *dialog, IKWDocViewScene *view, const KWWatermarkParam &mark, int kind)
{
    const QPointer<QWidget> alive(dialog);
    const QPointer<IKWDocument> document(view->document());
    IKWDocWatermarkManager *manager = document ? document->watermarkManager() : nullptr;
    if (mark.type == TextMark && mark.text.trimmed().isEmpty()) {
        KWMessageBox::tell(dialog, QStringLiteral("请输入内容！"));
        return false;
    }
    if (!manager || document->parsePageDesc(mark.pages).isEmpty()) {
        KWMessageBox::tell(dialog, QStringLiteral("文档中没有这些页面：%1").arg(mark.pages));
        return false;
    }
    if (kind == WrittenMark
        && (!mayEdit(view->mainWindow(), document, KWRight::Marks) || !alive || !document))
        return false;
    if (!manager->addWatermark(mark, kind)) {
        KWMessageBox::tell(dialog, QStringLiteral("添加失败，文档没有改变。"));
        return false;
    }
    if (kind != PrintedMark)
        view->reloadPages(-1);
    return true;
}
