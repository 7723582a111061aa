/*
 * Builds the dialogs that collect a source file, a page range and, for inserting and replacing, a
 * place in the document. The base constructor lays out the shared form and adds the place section
 * only if the subclass hands one in. A new file name decides anew whether a part of the pages may
 * be chosen, and the entries are checked on acceptance. The document is not changed here; the
 * answers are read through the getters.
 */
#include "ui/pages/KWSourceFileDlg.h"

#include <QFileInfo>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

#include "ui/frame/IKWMainWindow.h"
#include "ui/jobs/SourceFiles.h"
#include "ui/pages/PagePlace.h"
#include "ui/pages/PagesWindow.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/PageChoice.h"

QString askForPageSource(IKWMainWindow *window, QWidget *parent)
{
    return askForSource(
        window, parent, QStringLiteral("文件(*.ofd *.pdf *.png *.jpg *.jpeg *.bmp *.tif *.tiff)"));
}

KWSourceFileDlg::KWSourceFileDlg(const QString &title, const QString &filePath, const QString &heading,
    PagePlace *place, IKWMainWindow *mainWindow)
    : KWDialog(mainWindow)
    , m_file(new QLineEdit(filePath))
    , m_pages(new PageChoice)
    , m_place(place)
{
    setWindowTitle(title);
    m_file->setObjectName(QStringLiteral("file"));
    // The user can change the path only through the button, whose handler keeps the old one when
    // no file was chosen.
    m_file->setReadOnly(true);
    auto *choose = new QPushButton(QStringLiteral("..."));
    choose->setObjectName(QStringLiteral("selFileBtn"));
    // Otherwise Enter in the dialog could press this button instead of the default one.
    choose->setAutoDefault(false);
    choose->setStyleSheet(QStringLiteral("min-width:%1px;").arg(dpiScaled(20)));

    auto *content = new QWidget;
    auto *form = new QFormLayout(content);
    form->setContentsMargins(dpiScaled(30), 0, dpiScaled(30), dpiScaled(16));
    form->setVerticalSpacing(dpiScaled(10));
    auto *file = new QHBoxLayout;
    file->setSpacing(dpiScaled(8));
    file->addWidget(m_file, 1);
    file->addWidget(choose);
    form->addRow(dialogHeading(QStringLiteral("来源")));
    form->addRow(QStringLiteral("文件位置："), file);
    form->addRow(dialogHeading(QStringLiteral("页面范围")));
    form->addRow(m_pages);
    // The place comes in without a parent and is adopted by the form's widget here. It is null for
    // appending, which then gets no heading either.
    if (place) {
        form->addRow(dialogHeading(heading));
        form->addRow(place);
    }
    form->addRow(newDialogButtons(this, true));
    setContentWidget(content);
    setFixedWidth(dpiScaled(451));

    connect(m_file, &QLineEdit::textChanged, this, &KWSourceFileDlg::allowParts);
    connect(choose, &QPushButton::clicked, this, [this, mainWindow] {
        const QString path = askForPageSource(mainWindow, this);
        if (!path.isEmpty())
            m_file->setText(path);
    });
    // The first path was set before the connection stood, so its state has to be worked out by a
    // call.
    allowParts();
}

// Other files than documents have no pages to choose from.
void KWSourceFileDlg::allowParts()
{
    // Lower case first, so that "A.PDF" counts as a document; "scan.tif" and an empty path do not.
    const QString suffix = QFileInfo(filePath()).suffix().toLower();
    m_pages->allowPart(suffix == QLatin1String("ofd") || suffix == QLatin1String("pdf"));
}

QString KWSourceFileDlg::filePath() const { return m_file->text(); }

QString KWSourceFileDlg::pageRange() const { return m_pages->pages(); }

// Only the last branch reaches the base, so an empty range or an incomplete place leaves the
// dialog open.
void KWSourceFileDlg::accept()
{
    if (pageRange().isEmpty()) // which would stand for all
        showStatusTip(QStringLiteral("请输入页面范围"), this);
    else if (!m_place || m_place->isComplete())
        KWDialog::accept();
}

KWInsertFileDlg::KWInsertFileDlg(int position, const QString &filePath, IKWMainWindow *mainWindow)
    : KWSourceFileDlg(QStringLiteral("插入文件"), filePath, QStringLiteral("插入到"),
        new PagePlace(position, shownPageCount(mainWindow), true), mainWindow)
{
}
// place() is not null here, since the constructor made one.
int KWInsertFileDlg::insertPosition() const { return place()->position(); }

// Passes false where the insert dialog passes true, in step with reading page() instead of
// position().
KWReplacePageDlg::KWReplacePageDlg(int page, const QString &filePath, IKWMainWindow *mainWindow)
    : KWSourceFileDlg(QStringLiteral("替换页"), filePath, QStringLiteral("替换到"),
        new PagePlace(page, shownPageCount(mainWindow), false), mainWindow)
{
}
int KWReplacePageDlg::replacedPage() const { return place()->page(); }

KWAppendFileDlg::KWAppendFileDlg(const QString &filePath, IKWMainWindow *mainWindow)
    : KWSourceFileDlg(QStringLiteral("追加文件"), filePath, QString(), nullptr, mainWindow)
{
}
