/*
 * Writes the sheets of an order into a PDF file on a thread, then hands that file to the printer
 * or puts it in the place of the wanted one. start() leads through run() to writeSheets(), which
 * asks the layout for the parts of each sheet. The stop flag is atomic and may be set from
 * outside; the results are plain members, to be read after finished().
 */
#include "ui/print/PrintRun.h"

#include <QFile>
#include <QFileInfo>
#include <QTemporaryDir>
#include <QUuid>

#include "base/KWFile.h"
#include "base/KWLog.h"
#include "base/ProcessFolder.h"
#include "document/IKWDocument.h"
#include "document/KWSheetFile.h"

int PrintOrder::sheetCount() const
{
    // The copies in a file are written out one after another, at least one.
    return layout.sheetCount() * (pdfFile.isEmpty() ? 1 : qMax(1, job.copies));
}

PrintRun::PrintRun(IKWDocument *document, const PrintOrder &order, QObject *parent)
    : QObject(parent)
    , m_document(document)
    , m_order(order)
{
}

PrintRun::~PrintRun()
{
    // A std::thread that is destroyed while it can still be joined ends the program. The flag
    // keeps the wait short, as it is looked at before each sheet and part.
    m_stopped = true;
    if (m_thread.joinable())
        m_thread.join();
}

void PrintRun::start()
{
    // To be called once: giving m_thread a second thread while the first can still be joined would
    // end the program.
    m_thread = std::thread([this] {
        run();
        emit finished();
    });
}

// Another print may have taken a free name meanwhile.
bool PrintRun::keepFile(const QString &path)
{
    if (!m_order.isNewFile)
        return replaceFileBy(m_order.pdfFile, path);
    // The lock covers both the look at the name and the replacement, so that a name found free is
    // still free when it is taken.
    const KWFolderLock lock(QFileInfo(path).path());
    return replaceFileBy(QFileInfo::exists(m_order.pdfFile) ? pdfFileFor(m_document) : m_order.pdfFile, path);
}

void PrintRun::run()
{
    KW_INFO(KWLogPrint, QStringLiteral("drawPages print start"));
    if (m_order.pdfFile.isEmpty()) {
        // Removed with all it holds on leaving this block, so the file has to be handed over
        // before that.
        const QTemporaryDir folder(processPath()); // that nobody else can read
        const QString path = folder.filePath(QStringLiteral("print.pdf"));
        const QString refused = writeSheets(path) ? sendToPrinter(path, m_order.job, m_stopped)
                                                  : QStringLiteral("无法生成打印数据");
        m_complete = refused.isEmpty();
        // A message from writeSheets() names the pages and goes before this general one. A run
        // that was stopped leaves no message here.
        if (!m_complete && !m_stopped && m_error.isEmpty())
            m_error = QStringLiteral("打印机“%1”无法打印：%2").arg(m_order.job.printer, refused);
        return;
    }
    // Beside the old file, which stays until the new one is whole.
    const QString path = m_order.pdfFile + QLatin1Char('.') + QUuid::createUuid().toString(QUuid::Id128);
    m_complete = writeSheets(path) && keepFile(path);
    if (m_complete)
        return;
    QFile::remove(path);
    if (!m_stopped && m_error.isEmpty())
        m_error = QStringLiteral("无法写入文件“%1”").arg(m_order.pdfFile);
}

bool PrintRun::writeSheets(const QString &path)
{
    KWSheetFile file(m_document, path);
    if (!file.isOpen())
        return false;
    KWPrintPageParams params;
    params.dpiX = params.dpiY = float(m_order.dpi);
    const PrintLayout &layout = m_order.layout;
    QStringList failed;
    for (int number = 0; number < m_order.sheetCount(); ++number) {
        // Copies repeat the whole layout: with three sheets and two copies, number 4 is sheet 1
        // again. Without sheets the loop does not start, so there is no division by zero.
        const int sheet = number % layout.sheetCount();
        if (m_stopped || !file.beginSheet(layout.sheet))
            return false;
        const auto sizeOf = [this](int page) { return QSizeF(m_document->pageSize(page)); };
        for (const PrintedPart &part : layout.partsOf(sheet, sizeOf)) {
            params.clip = part.clip;
            params.rotation = part.turned ? 90 : 0;
            params.flags = m_order.flags | (layout.areas.contains(part.page) ? PrintAsPicture : 0);
            const QString page = QString::number(part.page);
            // Goes on after a page that failed, so that the message can name the others too.
            // Copies and pieces bring a page back, hence the check for its number.
            if (!m_stopped && !file.addPage(part.page, params, part.place) && !failed.contains(page))
                failed.append(page);
        }
        emit progress(number + 1);
    }
    if (!failed.isEmpty()) // nobody may take an empty sheet for an empty page
        m_error = QStringLiteral("第%1页的内容无法打印").arg(failed.join(QStringLiteral("、")));
    // The order counts: the file is finished only if nothing failed and nobody stopped the run.
    const bool finished = !m_stopped && failed.isEmpty() && file.finish();
    m_damage = file.damage();
    return finished;
}
