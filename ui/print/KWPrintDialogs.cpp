/*
 * Lets the user pick what of a page is printed and turns that choice into flags. Two tables pair a
 * label with the number a host passes to setContent() and the flags that contentFlags() gives
 * back. The widgets are filled in table order, so a widget's index is also its table row. A
 * changed choice runs updatePreview() of the base class. newPrintDialog() picks the subclass by
 * what the document can do.
 */
#include "ui/print/KWPrintDialogs.h"

#include <QCheckBox>
#include <QComboBox>
#include <QGridLayout>

#include "document/IKWDocAnnotManager.h"
#include "document/IKWDocument.h"
#include "ui/widgets/KWTools.h"

// setContent() tests these numbers as bits, so a new row needs a bit of its own. Its box is made
// by the constructor's loop.
static const struct {
    const char *name;
    int content;   // for hosts
    quint32 flags; // for the document
} parts[] = {
    { "正文", 0x1, PrintBody },
    { "批注", 0x2, PrintAnnotations },
    { "印章", 0x4, PrintSeals },
    { "掩膜", 0x10, PrintMasks },
    { "背景模板", 0x20, PrintTemplates },
};

// These numbers are compared whole, not bit by bit: 10 is one entry, not 8 and 2 together.
static const struct {
    const char *name;
    int content;
    quint32 flags;
} scopes[] = {
    // where seals are form fields
    { "正文", 1, PrintBody },
    { "正文和批注", 3, PrintBody | PrintAnnotations | PrintFormFields | PrintSeals },
    { "仅表单域", 8, PrintFormFields | PrintSeals },
    { "表单域和批注", 10, PrintAnnotations | PrintFormFields | PrintSeals },
};

KWPrintPartsDialog::KWPrintPartsDialog(IKWDocument *document, QWidget *parent)
    : KWAbstractPrintDialog(document, parent)
    , m_areas(new QCheckBox(QStringLiteral("区域")))
{
    auto *grid = new QGridLayout(contentArea());
    grid->setContentsMargins(0, 0, 0, 0);
    grid->setHorizontalSpacing(dpiScaled(18));
    grid->setVerticalSpacing(dpiScaled(8));
    // count() is read before the box is added, which puts three in a row: the sixth, with 5 before
    // it, lands in row 5 / 3 = 1, column 5 % 3 = 2.
    const auto add = [&](QCheckBox *box) {
        grid->addWidget(box, grid->count() / 3, grid->count() % 3);
        connect(box, &QCheckBox::toggled, this, &KWAbstractPrintDialog::updatePreview);
    };
    for (const auto &part : parts) {
        m_boxes.append(new QCheckBox(QString::fromUtf8(part.name)));
        // Ticked before add() connects it, so this tick asks for no preview.
        m_boxes.last()->setChecked(true);
        add(m_boxes.last());
    }
    IKWDocAnnotManager *annots = document ? document->annotManager() : nullptr;
    m_hasAreas = annots && !annots->allPrintAreas().isEmpty();
    m_areas->setEnabled(m_hasAreas);
    m_areas->setToolTip(QStringLiteral("使用打印区域功能设置"));
    add(m_areas);
}

void KWPrintPartsDialog::setContent(int content)
{
    // 5 ticks body and seals and unticks the others; -1 has all bits set and ticks every box.
    for (int i = 0; content && i < m_boxes.size(); ++i)
        m_boxes[i]->setChecked(content & parts[i].content);
}

quint32 KWPrintPartsDialog::contentFlags() const
{
    quint32 flags = 0;
    for (int i = 0; i < m_boxes.size(); ++i)
        flags |= m_boxes[i]->isChecked() ? parts[i].flags : 0;
    return flags;
}

bool KWPrintPartsDialog::printsAreas() const { return m_areas->isChecked(); }

void KWPrintPartsDialog::methodChanged(int method)
{
    // The tick does not come back when another method enables the box again.
    m_areas->setEnabled(m_hasAreas && method != PrintLayout::PageOnSheets);
    if (!m_areas->isEnabled())
        m_areas->setChecked(false);
}

KWPrintFieldsDialog::KWPrintFieldsDialog(IKWDocument *document, QWidget *parent)
    : KWAbstractPrintDialog(document, parent)
    , m_what(new QComboBox)
{
    for (const auto &scope : scopes)
        m_what->addItem(QString::fromUtf8(scope.name));
    m_what->setCurrentIndex(1);
    auto *row = new QHBoxLayout(contentArea());
    row->setContentsMargins(0, 0, 0, 0);
    row->addWidget(m_what);
    connect(m_what, QOverload<int>::of(&QComboBox::currentIndexChanged), this,
        &KWAbstractPrintDialog::updatePreview);
}

void KWPrintFieldsDialog::setContent(int content)
{
    // -1, the default in stPrintOptions, matches no row and leaves the choice as it is.
    for (int i = 0; i < m_what->count(); ++i) {
        if (scopes[i].content == content)
            m_what->setCurrentIndex(i);
    }
}

// A combo box without a choice has index -1, which counts here as the first row.
quint32 KWPrintFieldsDialog::contentFlags() const { return scopes[qMax(0, m_what->currentIndex())].flags; }

KWPrintPictureDialog::KWPrintPictureDialog(IKWDocument *document, QWidget *parent)
    : KWAbstractPrintDialog(document, parent)
{
    // The base class must already have made a widget of this name below the content area's parent.
    contentArea()->parentWidget()->findChild<QWidget *>(QStringLiteral("printcontentlabel"))->hide();
    contentArea()->hide();
}

KWAbstractPrintDialog *newPrintDialog(IKWDocument *document, QWidget *parent)
{
    // Tested first, so a document with both abilities gets this dialog, as does a missing
    // document.
    if (!document || document->can(KWDocAbility::PrintAnyPart))
        return new KWPrintPartsDialog(document, parent);
    if (document->can(KWDocAbility::PrintFieldsAlone))
        return new KWPrintFieldsDialog(document, parent);
    return new KWPrintPictureDialog(document, parent);
}
