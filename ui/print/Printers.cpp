#include "ui/print/Printers.h"

#include <chrono>
#include <future>
#include <mutex>
#include <thread>

#include <QApplication>
#include <QDir>
#include <QFile>
#include <QPrinter>
#include <QPrinterInfo>
#include <QSettings>
#include <QStandardPaths>
#include <QThread>
#include <cups/cups.h>
#include <cups/pwg.h>

#include "base/IKWGlobalManager.h"
#include "base/KWFile.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "ui/widgets/KWLongWork.h"

QString pdfFilePrinter() { return QStringLiteral("打印到PDF文件"); }

namespace {

struct PrintSystem {
    QStringList printers;
    QString usual;
    bool answers = false;
};

// Its server may take the question and say nothing. So a thread asks that nobody has to wait for, and as long
// as it has no answer nobody asks again.
class Question {
public:
    PrintSystem answer(QWidget *window)
    {
        const auto patience = std::chrono::seconds(4);
        std::unique_lock<std::mutex> held(m_lock);
        if (!m_answer.valid() || isReady(m_answer, {}))
            ask();
        const std::shared_future<PrintSystem> answer = m_answer;
        const auto end = m_asked + patience;
        held.unlock();
        const auto wait = [&] { answer.wait_until(end); };
        const bool isWindow = qApp && QThread::currentThread() == qApp->thread();
        if (!isWindow)
            wait();
        else if (!isReady(answer, std::chrono::milliseconds(20)) && std::chrono::steady_clock::now() < end)
            doLongWork(window, QStringLiteral("正在查询打印机"), wait);
        return isReady(answer, {}) ? answer.get() : PrintSystem();
    }

private:
    static bool isReady(const std::shared_future<PrintSystem> &answer, std::chrono::milliseconds within)
    {
        return answer.wait_for(within) == std::future_status::ready;
    }
    void ask()
    {
        std::promise<PrintSystem> promise;
        m_answer = promise.get_future().share();
        m_asked = std::chrono::steady_clock::now();
        std::thread([promise = std::move(promise)]() mutable {
            promise.set_value(
                { QPrinterInfo::availablePrinterNames(), QPrinterInfo::defaultPrinterName(), true });
        }).detach();
    }

    std::mutex m_lock; // the next two
    std::shared_future<PrintSystem> m_answer;
    std::chrono::steady_clock::time_point m_asked;
};

PrintSystem askPrintSystem(QWidget *window = nullptr)
{
    static Question question;
    return question.answer(window);
}

int giveUp(http_t *, void *) { return 0; }

} // namespace

bool findPrinters(QWidget *window) { return askPrintSystem(window).answers; }

QStringList printerNames() { return askPrintSystem().printers << pdfFilePrinter(); }

QString systemPrinter() { return askPrintSystem().usual; }

bool isPrinter(const QString &name)
{
    return printerNames().contains(name) || (writesPdfFile(name) && QDir::isAbsolutePath(name));
}

QString pdfFileFor(IKWDocument *document)
{
    const QString name = document ? document->isCloudFile() ? document->cloudFileName() : document->filePath()
                                  : QString();
    QString folder = QFileInfo(name).path(); // beside the document, where it has a place
    if (QFileInfo(name).isRelative() || document->isCloudFile() || document->isTemporary()
        || !QFileInfo(folder).isWritable()) {
        folder = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
        QDir().mkpath(folder);
    }
    return freeFile(QStringLiteral("%1/%2.pdf").arg(folder, QFileInfo(name).completeBaseName()),
        QStringLiteral("(%1)"), 2);
}

bool isOpenDocument(const QString &path)
{
    IKWDocManager *documents = kwGlobal() ? kwGlobal()->docManager() : nullptr;
    return !path.isEmpty() && documents && documents->documentIn(path);
}

static const QString chosenPrinter = QStringLiteral("DefSysCfg/defaultPrinter");
static QString settingsFile()
{
    return kwGlobal() ? kwGlobal()->userConfigFile(QStringLiteral("deflautCfg.ini")) : QString();
}

QString usualPrinter()
{
    const QStringList names = printerNames();
    QSettings settings(settingsFile(), QSettings::IniFormat);
    settings.setIniCodec("UTF-8");
    for (const QString &name : { settings.value(chosenPrinter).toString(), systemPrinter() }) {
        if (names.contains(name))
            return name;
    }
    return names.first();
}

void rememberPrinter(const QString &name)
{
    if (settingsFile().isEmpty())
        return;
    QSettings settings(settingsFile(), QSettings::IniFormat);
    settings.setIniCodec("UTF-8");
    settings.setValue(chosenPrinter, name);
}

static bool isAlike(const QSizeF &a, const QSizeF &b) // points; as printers and lists round them
{
    return qAbs(a.width() - b.width()) < 6 && qAbs(a.height() - b.height()) < 6;
}

static QPageSize takenPaper(const QPrinterInfo &printer, const QPageSize &wanted)
{
    const QSizeF size = wanted.size(QPageSize::Point);
    const QList<QPageSize> papers = printer.supportedPageSizes();
    for (const QPageSize &paper : papers)
        if (isAlike(paper.size(QPageSize::Point), size))
            return paper;
    const QSizeF least = printer.minimumPhysicalPageSize().size(QPageSize::Point),
                 most = printer.maximumPhysicalPageSize().size(QPageSize::Point);
    const bool any = printer.supportsCustomPageSizes() && size.boundedTo(most) == size
        && size.expandedTo(least) == size;
    const QPageSize usual = printer.defaultPageSize();
    return papers.isEmpty() || any || !usual.isValid() ? wanted : usual;
}

// Which way round the print system turns a sheet that lies on its side depends on the printer.
QRectF printableArea(QSizeF sheet, QPageLayout::Orientation lies, const QMarginsF &margins)
{
    const double ends = qMax(margins.top(), margins.bottom()), sides = qMax(margins.left(), margins.right());
    const QRectF whole(QPointF(), sheet);
    const QRectF reached = whole.marginsRemoved(
        lies == QPageLayout::Landscape ? QMarginsF(ends, sides, ends, sides) : margins);
    return reached.isEmpty() ? whole : reached;
}

PrinterSheet sheetOf(const QString &printer, const QPageLayout &chosen)
{
    PrinterSheet sheet = { chosen.pageSize(), chosen.fullRect(QPageLayout::Point).size(), {} };
    QMarginsF margins;
    if (!writesPdfFile(printer)) {
        const QPrinterInfo info = QPrinterInfo::printerInfo(printer);
        QPrinter device(info, QPrinter::HighResolution);
        sheet.paper = takenPaper(info, sheet.paper);
        device.setPageSize(sheet.paper);
        margins = device.pageLayout().margins(QPageLayout::Point);
        sheet.size = QPageLayout(sheet.paper, chosen.orientation(), QMarginsF())
                         .fullRect(QPageLayout::Point)
                         .size();
    }
    sheet.printable = printableArea(sheet.size, chosen.orientation(), margins);
    return sheet;
}

QString sendToPrinter(const QString &file, const PrinterJob &job)
{
    cups_option_t *options = nullptr;
    int count = 0;
    const auto add = [&](const char *name, const QString &value) {
        count = cupsAddOption(name, value.toUtf8().constData(), count, &options);
    };
    add(CUPS_COPIES, QString::number(job.copies));
    add("collate", QStringLiteral("true"));
    add(CUPS_SIDES,
        !job.twoSided       ? QStringLiteral(CUPS_SIDES_ONE_SIDED)
            : job.shortEdge ? QStringLiteral(CUPS_SIDES_TWO_SIDED_LANDSCAPE)
                            : QStringLiteral(CUPS_SIDES_TWO_SIDED_PORTRAIT));
    const QSizeF size = job.paper.size(QPageSize::Millimeter);
    if (const pwg_media_t *media = pwgMediaForSize(qRound(size.width() * 100), qRound(size.height() * 100)))
        add(CUPS_MEDIA, QString::fromLatin1(media->pwg));
    add("print-scaling", QStringLiteral("none")); // the sheets are as large as the paper
    if (job.grey)
        add(CUPS_PRINT_COLOR_MODE, QStringLiteral(CUPS_PRINT_COLOR_MODE_MONOCHROME));
    const int patience = 30; // seconds without a word
    http_t *server = httpConnect2(
        cupsServer(), ippPort(), nullptr, AF_UNSPEC, cupsEncryption(), 1, patience * 1000, nullptr);
    httpSetTimeout(server, patience, giveUp, nullptr);
    const int number = !server
        ? 0
        : cupsPrintFile2(server, job.printer.toUtf8().constData(), QFile::encodeName(file).constData(),
            job.title.toUtf8().constData(), count, options);
    const QString reason = server ? QString::fromUtf8(cupsLastErrorString())
                                  : QStringLiteral("打印服务没有应答");
    httpClose(server);
    cupsFreeOptions(count, options);
    return number > 0 ? QString() : reason.isEmpty() ? QStringLiteral("打印系统没有接受任务") : reason;
}
