// What the user does with pages by the ribbon.
#include "ui/pages/PageEditScene.h"

#include <QGuiApplication>

#include "base/IKWGlobalManager.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/EditGate.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/frame/UnsealedCopy.h"
#include "ui/jobs/Export.h"
#include "ui/pages/ClipPageDlg.h"
#include "ui/pages/KWInsertEmptyPageDlg.h"
#include "ui/pages/KWSourceFileDlg.h"
#include "ui/pages/PageChanges.h"
#include "ui/pages/PagesWindow.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"

QList<int> PageEditScene::pagesMeant(const QList<int> &pages) const
{
    return pages.isEmpty() ? m_selected : pages;
}

int PageEditScene::placeMeant(int place) const
{
    return place != -1 ? place : m_selected.isEmpty() ? 0 : m_selected.last();
}

void PageEditScene::change(const QString &failed, const std::function<bool()> &steps)
{
    const QPointer<PageEditScene> self(this);
    if (!mayEdit(m_window, m_document) || !self || !m_document)
        return;
    QGuiApplication::setOverrideCursor(Qt::WaitCursor);
    const bool printed = m_document->grants(KWRight::Prints), noted = m_document->grants(KWRight::Annotates);
    const bool done = steps();
    QGuiApplication::restoreOverrideCursor();
    // Pages of other documents bring their bans along.
    const bool bansPrinting = done && self && m_document && printed && !m_document->grants(KWRight::Prints);
    const bool bansNotes = done && self && m_document && noted && !m_document->grants(KWRight::Annotates);
    if (bansPrinting || bansNotes)
        showStatusTip(QStringLiteral("加入的页面不允许%1，文档现在也不允许")
                          .arg(!bansNotes         ? QStringLiteral("打印")
                                  : !bansPrinting ? QStringLiteral("编辑和批注")
                                                  : QStringLiteral("打印、编辑和批注")),
            this);
    if (!done && self)
        showStatusTip(failed.isEmpty() && m_document ? m_document->lastError() : failed, this);
}

void PageEditScene::rotatePages(int angle)
{
    if (m_selected.isEmpty()) {
        KWMessageBox::tell(this, QStringLiteral("请先选择需要旋转的页面！"));
        return;
    }
    const QString pages = pageList(m_selected);
    change(QString(), [=] {
        m_document->setRotate(angle, pages);
        return true;
    });
}

// What a page is shown by besides goes on to have it: an older version that a seal speaks of, say.
static bool hasVersions(IKWDocument *document)
{
    bool any = false;
    for (int i = 0; i < document->documentCount() && !any; ++i)
        any = document->versionList(i).size() > 1;
    return any;
}

void PageEditScene::deletePages(QList<int> pages)
{
    pages = pagesMeant(pages);
    const QPointer<PageEditScene> self(this);
    if (pages.isEmpty()) {
        KWMessageBox::tell(this, QStringLiteral("请先选择需要删除的页面！"));
    } else if (pages.size() >= m_pageCount) {
        KWMessageBox::tell(this, QStringLiteral("不能删除全部页面！"));
    } else if (KWMessageBox::ask(this,
                   QStringLiteral("是否要删除页面 - 第%1页?\n删错了，可以不保存就关闭文档，再重新打开；%2")
                       .arg(pageList(pages, QStringLiteral("、")),
                           hasVersions(m_document) ? QStringLiteral(
                               "保存后，文件中较早的版本仍有原来的页面，可在“多文档”中打开。")
                                                   : QStringLiteral("保存后无法找回。")))
        && self && m_document) {
        change(QStringLiteral("有页面删除失败"),
            [=] { return ::deletePages(m_document, pages) == pages.size(); });
    }
}

template <class Dialog> static bool extract(IKWFixedChildFrame *frame, const QList<int> &pages)
{
    Dialog dialog(frame);
    dialog.setPageRange(pages.isEmpty() ? QStringLiteral("1") : pageList(pages));
    return dialog.exec() == QDialog::Accepted;
}

bool PageEditScene::extractPages(QList<int> pages)
{
    IKWFixedChildFrame *frame = shownFrame(m_window);
    return frame && m_document && extract<Export>(frame, pagesMeant(pages));
}

bool PageEditScene::extractPictures()
{
    IKWFixedChildFrame *frame = shownFrame(m_window);
    return frame && m_document && extract<ExportImg>(frame, m_selected);
}

bool PageEditScene::clipPages(QList<int> pages)
{
    IKWFixedChildFrame *frame = shownFrame(m_window);
    if (!frame || !m_document)
        return false;
    ClipPageDlg dialog(frame);
    dialog.setPageRange(pageList(pagesMeant(pages)));
    return dialog.exec() == QDialog::Accepted;
}

// False as well when the window or the document has gone meanwhile.
bool PageEditScene::isAccepted(QDialog *dialog)
{
    const QPointer<PageEditScene> self(this);
    return m_document && dialog->exec() == QDialog::Accepted && self && m_document;
}

QString PageEditScene::askForFile()
{
    const QPointer<PageEditScene> self(this);
    const QString file = m_document ? askForPageSource(m_window, this) : QString();
    IKWDocManager *const documents = kwGlobal() ? kwGlobal()->docManager() : nullptr;
    // Packages take the bans along.
    const bool accepted = !self || !m_document || file.isEmpty() || !documents
        || m_document->format().kind != PdfDocument
        || acceptsFreePages(this, documents->forbiddenIn(file), documents->lastDayOf(file),
            QStringLiteral("加入 PDF 文档的页面"));
    return self && m_document && accepted ? file : QString();
}

void PageEditScene::insertEmptyPages(int position)
{
    KWInsertEmptyPageDlg dialog(placeMeant(position), m_window);
    if (isAccepted(&dialog))
        change(QStringLiteral("插入页面失败"),
            [&] { return m_document->insertPage(dialog.insertPosition(), dialog.pageSize()); });
}

void PageEditScene::insertFile(int position)
{
    const QString file = askForFile();
    if (file.isEmpty())
        return;
    KWInsertFileDlg dialog(placeMeant(position), file, m_window);
    if (isAccepted(&dialog))
        change(QString(), [&] {
            return m_document->insertPage(
                dialog.insertPosition(), dialog.filePath(), dialog.pageRange(), QSizeF());
        });
}

void PageEditScene::replacePages(int page)
{
    const QString file = askForFile();
    if (file.isEmpty())
        return;
    KWReplacePageDlg dialog(qMax(1, placeMeant(page)), file, m_window);
    if (isAccepted(&dialog))
        change(QString(), [&] {
            return replacePage(m_document, dialog.replacedPage(), dialog.filePath(), dialog.pageRange());
        });
}

void PageEditScene::appendFile()
{
    const QString file = askForFile();
    if (file.isEmpty())
        return;
    KWAppendFileDlg dialog(file, m_window);
    if (isAccepted(&dialog))
        change(QString(), [&] { return m_document->appendDocument(dialog.filePath(), dialog.pageRange()); });
}
