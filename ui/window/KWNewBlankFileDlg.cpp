/*
 * Asks for the kind, size and orientation of a new blank document. Choosing a paper size only
 * fills in the width and height fields, which stay editable and are what the result is read from.
 * Orientation is applied when the size is read, and the dialog closes with OK only if that size is
 * usable.
 */
#include "ui/window/KWNewBlankFileDlg.h"

#include <QComboBox>
#include <QDoubleValidator>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QRadioButton>

#include "document/DocumentRecords.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"

// Upright sizes in millimetres. The combo box is filled in this order and its index is used to
// look up the row, so the two must stay in step.
static const struct {
    const char *name;
    int width, height;
} sizes[] = { { "A1", 594, 841 }, { "A2", 420, 594 }, { "A3", 297, 420 }, { "A4", 210, 297 },
    { "A5", 148, 210 }, { "A6", 105, 148 }, { "B1", 707, 1000 }, { "B2", 500, 707 }, { "B3", 353, 500 },
    { "B4", 250, 353 }, { "B5", 176, 250 }, { "B6", 125, 176 } };

KWNewBlankFileDlg::KWNewBlankFileDlg(QWidget *parent, int documentKind)
    : KWDialog(parent)
    , m_size(new QComboBox)
    , m_kind(new QComboBox)
    , m_width(new QLineEdit)
    , m_height(new QLineEdit)
    , m_landscape(new QRadioButton(QStringLiteral("横向")))
{
    setWindowTitle(QStringLiteral("新建"));
    for (const auto &size : sizes)
        m_size->addItem(QStringLiteral("%1 (%2x%3毫米)").arg(size.name).arg(size.width).arg(size.height));
    m_kind->addItems({ QStringLiteral("OFD文档"), QStringLiteral("PDF文档") });
    // The comparison serves as the index: 1, the PDF entry, for PdfDocument and 0, the OFD entry,
    // for any other kind.
    m_kind->setCurrentIndex(documentKind == PdfDocument);

    auto *content = new QWidget;
    auto *form = new QFormLayout(content);
    form->setContentsMargins(dpiScaled(50), 0, dpiScaled(50), dpiScaled(20));
    form->setVerticalSpacing(dpiScaled(10));
    form->setHorizontalSpacing(dpiScaled(16));
    const auto withUnit = [](QLineEdit *edit) {
        // The validator limits typing but lets a field be left empty, hence the check in accept.
        edit->setValidator(new QDoubleValidator(0, 9999, 2, edit));
        auto *row = new QHBoxLayout;
        row->addWidget(edit, 1);
        row->addWidget(new QLabel(QStringLiteral("毫米")));
        return row;
    };
    form->addRow(QStringLiteral("文档类型"), m_kind);
    form->addRow(QStringLiteral("页面大小"), m_size);
    form->addRow(QStringLiteral("页面宽度"), withUnit(m_width));
    form->addRow(QStringLiteral("页面高度"), withUnit(m_height));
    auto *orientation = new QHBoxLayout;
    auto *portrait = new QRadioButton(QStringLiteral("纵向"));
    portrait->setChecked(true);
    orientation->addWidget(portrait);
    orientation->addWidget(m_landscape);
    orientation->addStretch();
    form->addRow(QStringLiteral("页面方向"), orientation);
    form->addRow(newDialogButtons(this, false));
    setContentWidget(content);
    setFixedWidth(dpiScaled(400));

    connect(m_size, QOverload<int>::of(&QComboBox::currentIndexChanged), this, [this](int index) {
        if (index < 0)
            return;
        m_width->setText(QString::number(sizes[index].width));
        m_height->setText(QString::number(sizes[index].height));
    });
    // Must follow the connect: this change of index is what first fills the fields, with 210 and
    // 297.
    m_size->setCurrentIndex(3); // A4
}

// Landscape swaps the typed values without touching the fields: 210 x 297 becomes 297 x 210. Text
// that is no number counts as 0.
QSizeF KWNewBlankFileDlg::pageSize() const
{
    const QSizeF size(m_width->text().toDouble(), m_height->text().toDouble());
    return m_landscape->isChecked() ? size.transposed() : size;
}

int KWNewBlankFileDlg::docKind() const { return m_kind->currentIndex(); }

// Either side below 1 mm, which includes an empty field, keeps the dialog open and shows a hint.
void KWNewBlankFileDlg::accept()
{
    if (pageSize().width() >= 1 && pageSize().height() >= 1)
        KWDialog::accept();
    else
        showStatusTip(QStringLiteral("请输入页面的宽度和高度"), this);
}
