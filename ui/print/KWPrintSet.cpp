/*
 * Takes one print from the permission checks through the choices to the finished run. openDialog()
 * prints when the dialog is accepted; printDocument() goes straight to startRun() and sends
 * refusals to the host instead of the user. startRun() turns the dialog's state into a PrintOrder
 * and starts a PrintRun, whose end comes back to onRunFinished(). The ways out meet in end(),
 * which restores the seals and emits done() once. Messages, signals and waiting loops can delete
 * this object or its document, hence the QPointer tests after them.
 */
#include "ui/print/KWPrintSet.h"

#include <QEventLoop>
#include <QFileInfo>
#include <QPushButton>
#include <QTimer>

#include "base/IKWSetting.h"
#include "base/KWLog.h"
#include "document/CopyName.h"
#include "document/IKWDocSignatureManager.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/print/KWAbstractPrintDialog.h"
#include "ui/print/PrintedCopies.h"
#include "ui/signing/KWVerifyingFeature.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/KWMessageBox.h"
#include "ui/widgets/KWProgressDialog.h"
#include "ui/widgets/KWTools.h"

static const int sealsPrinted = 1; // IKWDocSignatureManager::setSignPrintStatus

KWPrintSet::KWPrintSet(
    KWAbstractPrintDialog *dialog, IKWDocument *document, IKWMainWindow *window, IKWChildFrame *frame)
    : m_dialog(dialog)
    , m_document(document)
    , m_window(window)
    , m_frame(frame)
{
    // Done before a printer can be named, so that setPrinterName() finds no file printer where
    // exporting is forbidden.
    if (dialog && !mayWriteFiles())
        dialog->leaveOutFiles();
    if (frame) {
        connect(this, &KWPrintSet::startPrint, frame, &IKWChildFrame::OnPrintStart);
        connect(this, &KWPrintSet::endPrint, frame, &IKWChildFrame::OnPrintEnd);
    }
}

KWPrintSet::~KWPrintSet()
{
    // Remembered before the reset, since a startPrint() that was sent still needs its endPrint().
    // end() then sends done(false), unless done() was sent before.
    const bool running = m_run != nullptr;
    m_run.reset();
    if (running)
        emit endPrint();
    end(false);
    delete m_progress;
    delete m_dialog;
}

void KWPrintSet::end(bool printed)
{
    // The seal status lies in the document and would outlast this print. It is restored before
    // done(), whose receivers may go on to use the document or drop this object.
    if (std::exchange(m_withoutSeals, false))
        setSignPrintStatus(sealsPrinted);
    if (!std::exchange(m_done, true))
        emit done(printed);
}

QWidget *KWPrintSet::windowOf() const { return m_frame ? m_frame->window() : m_window.data(); }

// Printing to a file is exporting.
bool KWPrintSet::mayWriteFiles() const { return !m_document || m_document->grants(KWRight::Exports); }

// The document's own word, the host's, and how often it was printed already; empty when it may be printed.
QString KWPrintSet::refusal()
{
    // Null for other kinds of frames; then the document's own right decides.
    auto *frame = qobject_cast<IKWFixedChildFrame *>(m_frame.data());
    if (!m_document->grants(KWRight::Prints) || (frame && !frame->PrintRight()))
        return QStringLiteral("当前文档不允许打印");
    if (!m_document->isInPeriod())
        return QStringLiteral("当前文档不在有效期内");
    // 0 means used up. A negative number means no limit, as the test in startRun() shows.
    return copiesLeft(m_document) == 0 ? QStringLiteral("当前文档允许打印的份数已用完") : QString();
}

// A host sees the answer, and may ask for the reason.
bool KWPrintSet::refuseHost(const QString &reason)
{
    KW_INFO(KWLogPrint, reason);
    if (m_silent)
        tellHost(windowOf(), reason);
    return false;
}

bool KWPrintSet::mayPrint()
{
    // The document must still exist here; prepare() tests that before it calls this.
    const QString reason = refusal();
    if (!reason.isEmpty() && m_silent)
        return refuseHost(reason);
    if (!reason.isEmpty())
        KWMessageBox::showMessage(
            windowOf(), QStringLiteral("打印失败"), reason, KWMessageBox::Ok, KWMessageBox::Information);
    return reason.isEmpty();
}

bool KWPrintSet::prepare()
{
    if (!m_document || !m_dialog || !mayPrint())
        return false;
    m_dialog->setPageInfo(m_currentPage, m_document->pageCount());
    return true;
}

bool KWPrintSet::showPrintDialog()
{
    return openDialog([] {});
}

bool KWPrintSet::printWithOptions(const stPrintOptions &options)
{
    // Runs after the limits on copies and files are set. A printer that isn't found leaves the
    // dialog's list as it was, and the user can pick another: m_printerRefusal counts in
    // printDocument() alone.
    return openDialog([this, options] {
        setSignPrintStatus(options.signStatus);
        setCopies(options.copies);
        if (!options.printer.isEmpty())
            setPrinterName(options.printer);
        setPageRange(options.pages);
        setDoublePrint(options.duplex);
        setPrintOptions(options.content);
    });
}

bool KWPrintSet::openDialog(const std::function<void()> &choose)
{
    const QPointer<KWPrintSet> self(this); // its window may close while a message is open
    if (!prepare()) {
        if (self)
            end(false);
        return false;
    }
    auto *frame = qobject_cast<IKWFixedChildFrame *>(m_frame.data());
    if (frame && m_window
        && m_window->invoke(QStringLiteral("getSettingValue"), { QStringLiteral("CeckSignOnPrint") })
               .toBool())
        frame->feature<KWVerifyingFeature>()->autoVerifySign();
    if (!self || !m_dialog)
        return false;
    // 0 was already refused by prepare(), and a negative number sets no limit.
    if (const int left = copiesLeft(m_document); left > 0)
        m_dialog->setMostCopies(left);
    // A host may have taken that from the user alone.
    if (frame ? !frame->hasRight(KWRight::Exports)
              : m_window && !m_window->setting()->value(QStringLiteral("ExportEnable")).toBool())
        m_dialog->leaveOutFiles();
    choose();
    // A run that doesn't start must still lead to done(), or a caller in waitFor() would wait on.
    // If the set was deleted meanwhile, its destructor has sent it.
    connect(m_dialog, &QDialog::accepted, this, [this] {
        const QPointer<KWPrintSet> self(this);
        if (!startRun() && self)
            end(false);
    });
    connect(m_dialog, &QDialog::rejected, this, [this] { end(false); });
    // Here the answer tells whether the dialog was accepted. Below, true says that it was opened,
    // and the result comes with done().
    if (isUnattended(m_window))
        return m_dialog->exec() == QDialog::Accepted;
    // Without a window, or when the host gives a modal type other than 0, this blocks until the
    // dialog closes. Otherwise the dialog blocks its own window and this returns at once. No
    // member is used after exec(), as the set may be gone.
    if (!m_window || m_window->invoke(QStringLiteral("getModalType")).toInt()) {
        m_dialog->exec();
    } else {
        m_dialog->setWindowModality(Qt::WindowModal);
        m_dialog->show();
    }
    return true;
}

void KWPrintSet::setCopies(int copies)
{
    // Kept here too, because the dialog may allow fewer; a print without the dialog takes this
    // number.
    m_copies = copies;
    m_dialog->setCopies(copies, false);
}

bool KWPrintSet::setPrinterName(const QString &name)
{
    const bool known = m_dialog->setPrinters({ name }, false);
    // A file printer may be missing from the list because exporting is forbidden; the host then
    // gets that reason instead of "no such printer".
    m_printerRefusal = known                      ? QString()
        : writesPdfFile(name) && !mayWriteFiles() ? QStringLiteral("当前文档不允许导出，不能打印到文件")
                                                  : QStringLiteral("没有这台打印机");
    return known;
}

void KWPrintSet::setPageRange(const QString &pages) { m_dialog->setPageRange(pages); }

void KWPrintSet::setPrintOptions(int content) { m_dialog->setContent(content); }

void KWPrintSet::setSignPrintStatus(int status)
{
    // Notes whether end() has something to restore: 0 or 2 sets the flag, while 1 clears it.
    m_withoutSeals = status != sealsPrinted;
    if (IKWDocSignatureManager *signatures = m_document ? m_document->signatureManager() : nullptr)
        signatures->setSignPrintStatus(status);
}

void KWPrintSet::setDoublePrint(bool on) { m_dialog->setDoublePrint(on, true); }

void KWPrintSet::setGrayPrint(bool on) { m_dialog->setGrayPrint(on, true); }

bool KWPrintSet::printAfterDialog()
{
    return waitFor([this] { return showPrintDialog(); });
}

bool KWPrintSet::printDocument()
{
    // Set before prepare(), so that its refusals already go to the host and open no message box.
    m_silent = true;
    return waitFor([this] {
        return prepare() && (m_printerRefusal.isEmpty() || refuseHost(m_printerRefusal)) && startRun();
    });
}

bool KWPrintSet::waitFor(const std::function<bool()> &start)
{
    const QPointer<KWPrintSet> self(this);
    bool printed = false, ended = false;
    QEventLoop loop;
    // done() may come while start() still runs, as when a short print ends in the loop of
    // startRun(). quit() has no effect on a loop that hasn't begun, so `ended` keeps exec() from
    // waiting forever. A set serves for one print: m_done is not reset, and a second wait would
    // get no signal.
    connect(this, &KWPrintSet::done, &loop, [&](bool complete) {
        printed = complete;
        ended = true;
        loop.quit();
    });
    if (!start() && self)
        end(false);
    if (!ended)
        loop.exec();
    // Reads a local, since the set may be deleted by now.
    return printed;
}

bool KWPrintSet::startRun()
{
    const QPointer<KWPrintSet> self(this); // a host may close the document meanwhile
    const QString file = m_document->isCloudFile() ? m_document->cloudFileName() : m_document->filePath();
    const QString title = copyName(m_document, QFileInfo(file).fileName(), true);
    // Must come before the layout, job and resolution are read, as these depend on what the
    // printer takes.
    if (self && m_dialog)
        m_dialog->askPrinter();
    if (!self || !m_dialog || !m_document)
        return false;
    PrintOrder order;
    order.layout = m_dialog->layoutOfSheets();
    order.job = m_dialog->printerJob();
    order.flags = m_dialog->printFlags();
    order.dpi = m_dialog->dpi();
    order.job.title = title;
    if (order.job.printer.isEmpty())
        return refuseHost(QStringLiteral("没有可用的打印机"));
    if (writesPdfFile(order.job.printer)) {
        if (!mayWriteFiles())
            return refuseHost(QStringLiteral("当前文档不允许导出，不能打印到文件"));
        // A file chosen in the dialog wins. Without one, the general PDF printer gets a new name
        // from pdfFileFor(), and a different file printer's name is itself the path. isNewFile is
        // true in the second case alone.
        const QString chosen = m_dialog->pdfFile();
        order.isNewFile = chosen.isEmpty() && order.job.printer == pdfFilePrinter();
        order.pdfFile = order.isNewFile ? pdfFileFor(m_document)
            : chosen.isEmpty()          ? order.job.printer
                                        : chosen;
        if (!self || !m_document)
            return false;
    }
    // From here m_copies is the number that is checked against the limit and counted at the end,
    // whichever side it came from.
    if (!m_silent)
        m_copies = order.job.copies;
    else
        order.job.copies = m_copies; // also more than the dialog offers
    const int left = copiesLeft(m_document);
    if (order.layout.pages.isEmpty())
        return refuseHost(QStringLiteral("文档中没有要打印的页面"));
    // With 3 left, 3 copies pass and 4 are refused; -1 lets any number through.
    if (left >= 0 && m_copies > left)
        return refuseHost(QStringLiteral("当前文档还允许打印 %1 份").arg(left));
    if (isOpenDocument(order.pdfFile))
        return refuseHost(QStringLiteral("文件已经打开，不能覆盖\n%1").arg(order.pdfFile));

    // Made before startPrint(): if a receiver deletes this set, the destructor finds a run and
    // still sends endPrint().
    m_run = std::make_unique<PrintRun>(m_document, order, nullptr);
    emit startPrint();
    if (!self)
        return false;
    // Queued because onRunFinished() destroys the run, which must not happen inside the run's own
    // signal.
    connect(m_run.get(), &PrintRun::finished, this, &KWPrintSet::onRunFinished, Qt::QueuedConnection);
    m_progress = new KWProgressDialog(windowOf(), QStringLiteral("正在打印..."));
    m_progress->setWindowTitle(QStringLiteral("打印"));
    m_progress->setWindowModality(Qt::WindowModal);
    m_progress->setTotal(order.sheetCount());
    // The button merely rejects the window; stop() hangs on rejected(), so other ways of rejecting
    // it stop the run too.
    connect(m_progress->addStopButton(), &QPushButton::clicked, m_progress, &QDialog::reject);
    connect(
        m_run.get(), &PrintRun::progress, m_progress, &KWProgressDialog::setProgress, Qt::QueuedConnection);
    connect(m_progress, &QDialog::rejected, m_run.get(), &PrintRun::stop);
    m_run->start();
    // What the user does meanwhile waits: nobody closes a window on a print that he doesn't see yet.
    const int unnoticedMs = 300;
    // Ends after 300 ms, or sooner with endPrint(), which the destructor sends as well. A run that
    // is over by then has deleted m_progress, and no progress window flashes up.
    QEventLoop loop;
    connect(this, &KWPrintSet::endPrint, &loop, &QEventLoop::quit);
    QTimer::singleShot(unnoticedMs, &loop, &QEventLoop::quit);
    loop.exec(QEventLoop::ExcludeUserInputEvents);
    if (self && m_progress)
        m_progress->show();
    return true;
}

void KWPrintSet::onRunFinished()
{
    // Moved to a local for two reasons: the destructor then finds no run and sends no second
    // endPrint(), and the results below stay readable even if a receiver deletes this set.
    const std::unique_ptr<PrintRun> run = std::move(m_run);
    delete m_progress;
    // A stopped or failed run uses up none of the permitted copies.
    if (run->isComplete())
        countCopies(m_document, m_copies);
    const QString told = run->isComplete() && !run->damage().isEmpty()
        ? QStringLiteral("已打印，但") + run->damage()
        : run->error();
    // Called to log the text and, in a silent print, to tell the host; its answer doesn't matter
    // here.
    if (!told.isEmpty())
        refuseHost(told);
    const QPointer<KWPrintSet> self(this);
    // Sent before the message box, so the frame needn't wait for the user to close it. done()
    // follows last, and the set is tested again because it may vanish while the box is open.
    emit endPrint();
    if (self && !told.isEmpty() && !m_silent)
        KWMessageBox::showMessage(
            windowOf(), QStringLiteral("打印"), told, KWMessageBox::Ok, KWMessageBox::Warning);
    else if (self && run->isComplete() && !run->file().isEmpty() && !m_silent)
        showStatusTip(QStringLiteral("已打印到文件\n%1").arg(run->file()), windowOf());
    if (self)
        end(run->isComplete());
}
