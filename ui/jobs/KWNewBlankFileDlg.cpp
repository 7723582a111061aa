/*
 * Collects what a blank document needs: its kind, its page size and the orientation. Choosing a
 * paper size fills in width and height, and only these two fields count in the end. accept() keeps
 * the dialog open until both are acceptable; after that the caller reads docKind() and pageSize().
 */
#include "ui/jobs/KWNewBlankFileDlg.h"

#include <QComboBox>
#include <QFormLayout>
#include <QLineEdit>
#include <QRadioButton>

#include "document/KWDocKinds.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/PaperSizes.h"

KWNewBlankFileDlg::KWNewBlankFileDlg(QWidget *parent, int documentKind)
    : KWDialog(parent)
    , m_size(new QComboBox)
    , m_kind(new QComboBox)
    , m_width(new QLineEdit)
    , m_height(new QLineEdit)
    , m_landscape(new QRadioButton(QStringLiteral("横向")))
{
    setWindowTitle(QStringLiteral("新建"));
    // The entries of the box stand in the same order as `sizes`, so the handler below can use the
    // index of one for the other. It keeps a copy of the list.
    const QVector<PaperSize> sizes = documentSizes();
    for (const PaperSize &size : sizes)
        m_size->addItem(sizeEntry(QLatin1String(size.name) + QLatin1Char(' '), { size.width, size.height }));
    // Pictures are left out. The kind travels as the entry's data, so docKind() does not depend on
    // the order.
    for (const KWDocFormat &format : docFormats())
        if (!isPictureKind(format.kind))
            m_kind->addItem(QLatin1String(format.name) + QStringLiteral("文档"), format.kind);
    // findData() gives -1 for a kind that is not offered, such as a picture; the first entry is
    // taken then.
    m_kind->setCurrentIndex(qMax(0, m_kind->findData(docFormat(documentKind).kind)));

    auto *content = new QWidget;
    auto *form = new QFormLayout(content);
    form->setContentsMargins(dpiScaled(50), 0, dpiScaled(50), dpiScaled(20));
    form->setVerticalSpacing(dpiScaled(10));
    form->setHorizontalSpacing(dpiScaled(16));
    form->addRow(QStringLiteral("文档类型"), m_kind);
    form->addRow(QStringLiteral("页面大小"), m_size);
    form->addRow(QStringLiteral("页面宽度"), pageSideRow(m_width));
    form->addRow(QStringLiteral("页面高度"), pageSideRow(m_height));
    auto *orientation = new QHBoxLayout;
    orientation->setSpacing(dpiScaled(16));
    auto *portrait = new QRadioButton(QStringLiteral("纵向"));
    portrait->setChecked(true);
    orientation->addWidget(portrait);
    orientation->addWidget(m_landscape);
    orientation->addStretch();
    form->addRow(QStringLiteral("页面方向"), orientation);
    form->addRow(newDialogButtons(this, true));
    setContentWidget(content);
    setFixedWidth(dpiScaled(400));

    connect(m_size, QOverload<int>::of(&QComboBox::currentIndexChanged), this, [this, sizes](int index) {
        if (index < 0)
            return;
        m_width->setText(QString::number(sizes[index].width));
        m_height->setText(QString::number(sizes[index].height));
    });
    // Must come after the connection, which fills the two fields. The box already stands at 0 once
    // it has entries, so only a change to another index emits the signal.
    m_size->setCurrentIndex(3); // A4
}

// The fields hold the upright size: 210 and 297 give 210 x 297, and 297 x 210 in landscape.
QSizeF KWNewBlankFileDlg::pageSize() const
{
    const QSizeF size(m_width->text().toDouble(), m_height->text().toDouble());
    return m_landscape->isChecked() ? size.transposed() : size;
}

int KWNewBlankFileDlg::docKind() const { return m_kind->currentData().toInt(); }

void KWNewBlankFileDlg::accept()
{
    if (m_width->hasAcceptableInput() && m_height->hasAcceptableInput())
        KWDialog::accept();
    else
        showStatusTip(QStringLiteral("请输入页面的宽度和高度"), this);
}
