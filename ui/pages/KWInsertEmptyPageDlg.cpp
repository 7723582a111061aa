/*
 * Offers a list of page sizes next to two fields for width and height, and keeps the two in step.
 * Choosing from the list fills the fields through takeSize(), and typing in the fields puts a
 * custom entry into the list through showCustomSize(). The fields have the last word: pageSize()
 * reads them and not the list. Nothing is inserted here; the caller takes position and size from
 * the dialog.
 */
#include "ui/pages/KWInsertEmptyPageDlg.h"

#include <QComboBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>

#include "document/IKWDocument.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/pages/PagePlace.h"
#include "ui/pages/PagesWindow.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/PaperSizes.h"

KWInsertEmptyPageDlg::KWInsertEmptyPageDlg(int position, IKWMainWindow *mainWindow)
    : KWDialog(mainWindow)
    , m_sizes(new QComboBox)
    , m_width(new QLineEdit)
    , m_height(new QLineEdit)
    , m_place(new PagePlace(position, shownPageCount(mainWindow), true))
{
    setWindowTitle(QStringLiteral("插入空白页"));
    m_sizes->setObjectName(QStringLiteral("sizeCombo"));
    m_width->setObjectName(QStringLiteral("width"));
    m_height->setObjectName(QStringLiteral("height"));

    auto *content = new QWidget;
    auto *form = new QFormLayout(content);
    form->setContentsMargins(dpiScaled(30), 0, dpiScaled(30), dpiScaled(16));
    form->setVerticalSpacing(dpiScaled(10));
    form->addRow(dialogHeading(QStringLiteral("页面设置")));
    form->addRow(QStringLiteral("页面大小："), m_sizes);
    form->addRow(QStringLiteral("页面宽度："), pageSideRow(m_width));
    form->addRow(QStringLiteral("页面高度："), pageSideRow(m_height));
    form->addRow(dialogHeading(QStringLiteral("插入到")));
    form->addRow(m_place);
    form->addRow(newDialogButtons(this, true));
    setContentWidget(content);
    setFixedWidth(dpiScaled(442));

    // With no document shown, the list simply begins with the paper sizes.
    if (IKWDocument *document = shownDocument(mainWindow)) {
        const QSize size = document->getDocPhysicalSize();
        const QSizeF mm(
            qRound(document->pxConvertToMM(size.width())), qRound(document->pxConvertToMM(size.height())));
        m_sizes->addItem(sizeEntry(QStringLiteral("默认页面大小"), mm), mm);
    }
    for (const PaperSize &size : documentSizes()) {
        const QSizeF mm(size.width, size.height);
        m_sizes->addItem(sizeEntry(QLatin1String(size.name) + QLatin1Char(' '), mm), mm);
    }
    // Has to be counted before a custom entry can come in, as it is also the index of that entry.
    m_listed = m_sizes->count();
    takeSize(0);
    connect(m_sizes, QOverload<int>::of(&QComboBox::activated), this, &KWInsertEmptyPageDlg::takeSize);
    // textEdited comes only from typing. The setText() in takeSize() does not raise it, so a
    // listed size does not turn into a custom one.
    for (QLineEdit *edit : { m_width, m_height })
        connect(edit, &QLineEdit::textEdited, this, &KWInsertEmptyPageDlg::showCustomSize);
}

void KWInsertEmptyPageDlg::takeSize(int index)
{
    const QSizeF size = m_sizes->itemData(index).toSizeF();
    m_width->setText(QString::number(size.width()));
    m_height->setText(QString::number(size.height()));
}

// With 10 sizes listed, the custom entry has index 10; it is taken out and added again with the
// new numbers, so there is never more than one. setCurrentIndex() does not raise activated, and
// takeSize() thus does not overwrite what is being typed.
void KWInsertEmptyPageDlg::showCustomSize()
{
    if (m_sizes->count() > m_listed)
        m_sizes->removeItem(m_listed);
    m_sizes->addItem(sizeEntry(QStringLiteral("自定义"), pageSize()), pageSize());
    m_sizes->setCurrentIndex(m_listed);
}

int KWInsertEmptyPageDlg::insertPosition() const { return m_place->position(); }

QSizeF KWInsertEmptyPageDlg::pageSize() const
{
    // Text that is no number counts as 0.
    return { m_width->text().toDouble(), m_height->text().toDouble() };
}

void KWInsertEmptyPageDlg::accept()
{
    // Both ways of refusing keep the dialog open; an incomplete place gets no tip from here.
    if (!m_width->hasAcceptableInput() || !m_height->hasAcceptableInput())
        showStatusTip(QStringLiteral("请输入页面的宽度和高度"), this);
    else if (m_place->isComplete())
        KWDialog::accept();
}
