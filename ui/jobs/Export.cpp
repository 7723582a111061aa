/*
 * Runs an export from a dialog. The base class collects pages and folder, checks them and gets
 * from newJob() a function, which it runs on a thread while a busy mark lies over the dialog.
 * Subclasses ask their questions in newJob(), still in the dialog's thread, and return null to
 * give up. Cancelling goes through the export feature, never by killing the thread; when that has
 * ended, onFinished() reads the feature's status, lets the subclass tidy up, shows the outcome and
 * closes the dialog.
 */
#include "ui/jobs/Export.h"

#include <QComboBox>
#include <QFormLayout>
#include <QLineEdit>
#include <QPushButton>
#include <QThread>

#include "base/IKWGlobalManager.h"
#include "base/KWFile.h"
#include "document/CopyName.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/frame/UnsealedCopy.h"
#include "ui/widgets/DialogButtons.h"
#include "ui/widgets/KWBusyMark.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/PageChoice.h"

KWExportDlg::KWExportDlg(IKWFixedChildFrame *window, const QString &title)
    : KWJobDialog(window)
    , m_window(window)
    , m_exports(window->feature<KWExportFeature>())
    , m_pages(new PageChoice(window->getPageCount(), window->getCurPageNo()))
    , m_folder(new QLineEdit)
{
    setWindowTitle(title);
    m_folder->setObjectName(QStringLiteral("savePath"));
    m_folder->setText(
        QDir::toNativeSeparators(startFolder(kwGlobal() ? kwGlobal()->lastSaveFilePath() : QString())));
    auto *choose = new QPushButton(QStringLiteral("浏览"));
    choose->setObjectName(QStringLiteral("selectSavePath"));
    // Otherwise Enter could press this button instead of the one that exports.
    choose->setAutoDefault(false);

    auto *content = new QWidget;
    m_form = new QFormLayout(content);
    m_form->setContentsMargins(dpiScaled(30), 0, dpiScaled(30), dpiScaled(16));
    m_form->setVerticalSpacing(dpiScaled(10));
    m_form->addRow(QStringLiteral("页面范围："), m_pages);
    auto *folder = new QHBoxLayout;
    folder->setSpacing(dpiScaled(8));
    folder->addWidget(m_folder, 1);
    folder->addWidget(choose);
    m_form->addRow(QStringLiteral("保存路径："), folder);
    m_form->addRow(newDialogButtons(this, true));
    setContentWidget(content);
    // Found by its object name, which works only now that the rows have become children of the
    // content.
    content->findChild<QPushButton *>(QStringLiteral("dlgOK"))->setText(QStringLiteral("导出"));
    setFixedWidth(dpiScaled(480));

    connect(choose, &QPushButton::clicked, this, &KWExportDlg::chooseFolder);
}

// Whoever closes the document cancels and awaits what is written of it; the thread then ends at once.
KWExportDlg::~KWExportDlg()
{
    if (!m_thread)
        return;
    if (m_exports)
        m_exports->onCancelExport();
    // No finished signal may start onFinished() while the dialog is being taken down, and the
    // thread must have ended before its object is deleted: Qt aborts the program when a running
    // QThread is destroyed.
    m_thread->disconnect(this);
    m_thread->wait();
}

void KWExportDlg::setPageRange(const QString &range) { m_pages->setPages(range); }

void KWExportDlg::chooseFolder()
{
    const QString folder = getFolder(this, QStringLiteral("保存路径"), m_folder->text());
    if (!folder.isEmpty())
        m_folder->setText(folder);
}

void KWExportDlg::accept()
{
    const QString folder = m_folder->text().trimmed();
    IKWDocument *document = m_window ? m_window->getDoc() : nullptr;
    // Another OK while the thread works does nothing.
    if (m_thread)
        return;
    if (folder.isEmpty() || !QDir(folder).exists()) {
        KWMessageBox::showMessage(this, QStringLiteral("错误"),
            folder.isEmpty() ? QStringLiteral("保存路径不能为空！") : QStringLiteral("保存路径不存在！"),
            KWMessageBox::Ok, KWMessageBox::Information);
        return;
    }
    // The window can have lost its document, or be gone itself, since the dialog was made.
    if (!document)
        return KWDialog::reject();
    const QString pages = m_pages->pages();
    if (document->parsePageDesc(pages).isEmpty())
        return showStatusTip(QStringLiteral("文档中没有所选的页面"), this);
    const std::function<void()> job = newJob(folder, pages);
    // Null leaves the dialog open, so the user can choose something else.
    if (!job)
        return;
    if (kwGlobal())
        kwGlobal()->setLastSaveFilePath(folder);

    m_busy = new KWBusyMark(QStringLiteral("正在导出中，请耐心等待"), this);
    m_busy->setGeometry(rect());
    connect(m_busy, &KWBusyMark::cancelBtnClicked, m_exports, &KWExportFeature::onCancelExport);
    m_busy->show();
    m_thread.reset(QThread::create(job));
    // Connected before the start, so that the end of a very short job is not missed.
    connect(m_thread.get(), &QThread::finished, this, &KWExportDlg::onFinished);
    m_thread->start();
}

void KWExportDlg::onFinished()
{
    // The signal comes shortly before the thread has really ended, so wait before deleting it. The
    // reset also makes isWorking() false again.
    m_thread->wait();
    m_thread.reset();
    delete m_busy;
    const int status = m_exports ? m_exports->getExportStatus() : NoExport;
    // Tidied up before the message is shown and the dialog closes.
    if (status == ExportCancelled)
        cancelled();
    const QString reason = m_exports ? m_exports->failure() : QString();
    if (status > ExportRuns)
        showStatusTip(status == ExportDone  ? success()
                : status == ExportCancelled ? QStringLiteral("导出取消")
                : reason.isEmpty()          ? QStringLiteral("导出失败")
                                            : reason,
            m_window);
    // Names the base class on purpose: with m_thread null again, accept() of this class would
    // start another export.
    KWDialog::accept();
}

// Only asks the feature to stop; the thread then ends by itself and onFinished() does the rest.
void KWExportDlg::stopWork()
{
    if (m_exports)
        m_exports->onCancelExport();
}

// Export

static const struct ExportType {
    const char *name, *suffix;
    bool isPicture;
} types[] = { { "OFD", "ofd", false }, { "PDF", "pdf", false }, { "TXT", "txt", false },
    { "JPG", "jpg", true }, { "PNG", "png", true }, { "BMP", "bmp", true }, { "TIFF", "tiff", true } };

Export::Export(IKWFixedChildFrame *window)
    : KWExportDlg(window, QStringLiteral("导出"))
    , m_type(new QComboBox)
    , m_dpi(new QComboBox)
{
    IKWDocument *document = window->getDoc();
    // A document that cannot be exported as itself loses its own format from the list; an empty
    // text matches no row and leaves all of them in.
    const char *left = document && !document->can(KWDocAbility::ExportAsItself) ? document->format().suffix
                                                                                : "";
    for (int i = 0; i < int(sizeof types / sizeof *types); ++i) {
        // The index into types goes along as item data, because a format that is left out shifts
        // the positions in the box.
        if (qstrcmp(types[i].suffix, left) != 0)
            m_type->addItem(QLatin1String(types[i].name), i);
    }
    m_type->setObjectName(QStringLiteral("typeCombo"));
    m_dpi->setObjectName(QStringLiteral("DPICombo"));
    m_dpi->addItems({ QStringLiteral("72"), QStringLiteral("96"), QStringLiteral("144"),
        QStringLiteral("200"), QStringLiteral("300") });
    m_dpi->setCurrentText(QStringLiteral("200")); // small print can be read
    m_dpi->setEnabled(false);
    // Both go in at row 0, so the type, inserted last, stands above the resolution.
    form()->insertRow(0, QStringLiteral("DPI："), m_dpi);
    form()->insertRow(0, QStringLiteral("导出类型："), m_type);
    setTabOrder(m_type, m_dpi);
    setTabOrder(m_dpi, findChild<PageChoice *>());
    connect(m_type, QOverload<int>::of(&QComboBox::currentIndexChanged), this,
        [this] { m_dpi->setEnabled(types[m_type->currentData().toInt()].isPicture); });
}

// A part must not pass for the whole.
QString Export::nameOf(IKWDocument *document, const QString &pages) const
{
    // Pages "2-4" add " 第2-4页" to the name; an empty text means the whole document and adds
    // nothing.
    const QString name = copyName(document, QFileInfo(frame()->infoText(BareFileName)).baseName());
    return pages.isEmpty() ? name : name + QStringLiteral(" 第%1页").arg(pages);
}

std::function<void()> Export::newJob(const QString &folder, const QString &pages)
{
    const ExportType &type = types[m_type->currentData().toInt()];
    const QString suffix = QLatin1String(type.suffix);
    KWExportFeature *exports = this->exports();
    // Stays empty for pictures, so that cancelled() removes nothing then.
    m_target.clear();
    if (type.isPicture) { // named by the window
        const auto name = [&](int number) { return KWExportFeature::pictureName(folder, number, suffix); };
        // Counts down from the number of chosen pages to a picture that would be overwritten. With
        // 5 pages and only picture 3 in the folder it stops at 3 and asks; at 0 there is none.
        int taken = frame()->getDoc()->parsePageDesc(pages).size();
        while (taken > 0 && !QFile::exists(name(taken)))
            --taken;
        if (taken > 0 && !KWMessageBox::ask(this, QStringLiteral("文件夹中已有导出的图片，是否覆盖？")))
            return nullptr;
        const QString first = name(1);
        const int dpi = m_dpi->currentText().toInt();
        // Captured by value, since the job runs on the thread after this call has returned.
        return [=] { exports->exportFile(first, dpi, pages); };
    }
    IKWDocument *document = frame()->getDoc();
    // Choosing every page one by one counts as the whole document, so the name gets no page
    // numbers.
    const bool isPart = document->parsePageDesc(pages).size() < document->pageCount();
    m_target = freeFile(
        QStringLiteral("%1/%2.%3").arg(folder, nameOf(document, isPart ? pages : QString()), suffix));
    // A local copy: capturing the member would capture this, and the thread would read the
    // dialog's field.
    const QString target = m_target;
    // Pages extracted into the same format lose the signatures, too, but changesFormat() sees no
    // change there. The text passed on makes acceptsUnsealedCopy() count them all the same.
    const bool partly = isPart && target.endsWith(document->format().suffix);
    if (!acceptsUnsealedCopy(this, document, target, partly ? QStringLiteral("提取出的页面") : QString()))
        return nullptr;
    return [=] { exports->exportFile(target, 0, pages); };
}

void Export::cancelled()
{
    // freeFile() picked a name not in use, so this does not hit a file that was there before the
    // export.
    if (!m_target.isEmpty())
        QFile::remove(m_target); // it may have been finished by then
}

ExportImg::ExportImg(IKWFixedChildFrame *window)
    : KWExportDlg(window, QStringLiteral("导出图片资源"))
{
}

std::function<void()> ExportImg::newJob(const QString &folder, const QString &pages)
{
    KWExportFeature *exports = this->exports();
    m_target.setPath(folder);
    // Counted before the thread starts; success() compares with it to see whether pictures were
    // written.
    m_before = m_target.count();
    return [=] { exports->exportImgResource(folder, pages); };
}

QString ExportImg::success() const
{
    // A new QDir, since m_target keeps the list it read for the first count and would give the old
    // number again.
    return QDir(m_target.path()).count() > m_before ? KWExportDlg::success()
                                                    : QStringLiteral("所选页面中没有图片");
}
