/*
 * Asks the print system for its printers and their facts, picks the paper and the printable area
 * for a page, and sends finished files to CUPS. Questions run on threads of their own with a time
 * limit, since the server may not reply; callers then get an empty answer. Facts from askPrinter()
 * go into sheetOf(), whose sheet and area a layout can be built on. The PDF entry is listed beside
 * the real printers, so a list of names is not empty even without an answer.
 */
#include "ui/print/Printers.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <functional>
#include <future>
#include <map>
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
#include "document/CopyName.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "ui/widgets/KWLongWork.h"
#include "ui/widgets/PaperSizes.h"

QString pdfFilePrinter() { return QStringLiteral("打印到PDF文件"); }

namespace {

struct PrintSystem {
    QStringList printers;
    QString usual;
    // Tells a system without printers from one that has not replied, which leaves the default
    // value.
    bool answers = false;
};

// Its server may take the question and say nothing. So a thread asks that nobody has to wait for, and as long
// as it has no answer nobody asks again.
template <class Answer> class Question {
public:
    explicit Question(std::function<Answer()> ask)
        : m_ask(std::move(ask))
    {
    }
    Answer answer(QWidget *window)
    {
        const auto patience = std::chrono::seconds(4);
        std::unique_lock<std::mutex> held(m_lock);
        // An answered question is put afresh at the next call, so printers that come and go are
        // noticed. One still open is shared by later callers.
        if (!m_answer.valid() || isReady(m_answer, {}))
            ask();
        const std::shared_future<Answer> answer = m_answer;
        // Counted from the time of asking, not of this call: a caller who comes 3 seconds later
        // waits one more second, and one who comes after 10 does not wait.
        const auto end = m_asked + patience;
        // Waiting with the lock held would keep other callers out; the copy of the shared future
        // is enough from here on.
        held.unlock();
        const auto wait = [&] { answer.wait_until(end); };
        const bool isWindow = qApp && QThread::currentThread() == qApp->thread();
        if (!isWindow)
            wait();
        else if (!isReady(answer, std::chrono::milliseconds(20)) && std::chrono::steady_clock::now() < end)
            doLongWork(window, QStringLiteral("正在查询打印机"), wait);
        return isReady(answer, {}) ? answer.get() : Answer();
    }

private:
    static bool isReady(const std::shared_future<Answer> &answer, std::chrono::milliseconds within)
    {
        return answer.wait_for(within) == std::future_status::ready;
    }
    void ask()
    {
        std::promise<Answer> promise;
        m_answer = promise.get_future().share();
        m_asked = std::chrono::steady_clock::now();
        // The thread owns the promise and a copy of the question, so it touches nothing of this
        // object and may end long after callers gave up. A future from std::async would make its
        // last owner wait.
        std::thread([promise = std::move(promise), ask = m_ask]() mutable {
            promise.set_value(ask());
        }).detach();
    }

    const std::function<Answer()> m_ask;
    std::mutex m_lock; // the next two
    std::shared_future<Answer> m_answer;
    std::chrono::steady_clock::time_point m_asked;
};

PrintSystem askPrintSystem(QWidget *window = nullptr)
{
    static Question<PrintSystem> question([] {
        return PrintSystem{ QPrinterInfo::availablePrinterNames(), QPrinterInfo::defaultPrinterName(), true };
    });
    return question.answer(window);
}

PrinterFacts factsOf(const QString &name)
{
    const QPrinterInfo info = QPrinterInfo::printerInfo(name);
    QPrinter device(info, QPrinter::HighResolution);
    const auto marginsOf = [&device](const QPageSize &paper) {
        // The device is set to the paper first, since the smallest margins may differ from one
        // size to the next.
        device.setPageSize(paper);
        QPageLayout layout = device.pageLayout(); // its own margins are a wish, wider than a label bears
        layout.setUnits(QPageLayout::Point);
        return layout.minimumMargins();
    };
    PrinterFacts facts;
    facts.name = name;
    facts.model = info.makeAndModel();
    facts.location = info.location();
    const QList<QPrinter::DuplexMode> modes = info.supportedDuplexModes();
    // A printer that reports nothing about two sides is offered both ways.
    facts.turnsLongEdge = modes.isEmpty() || modes.contains(QPrinter::DuplexLongSide);
    facts.turnsShortEdge = modes.isEmpty() || modes.contains(QPrinter::DuplexShortSide);
    const QList<QPageSize> papers = info.supportedPageSizes();
    for (const QPageSize &paper : papers)
        facts.papers.append({ paper, marginsOf(paper) });
    facts.usual = info.defaultPageSize();
    if (info.supportsCustomPageSizes()) {
        facts.least = info.minimumPhysicalPageSize().size(QPageSize::Point);
        facts.most = info.maximumPhysicalPageSize().size(QPageSize::Point);
    }
    // The general margins are read for a size halfway between the smallest and the largest, which
    // the printer should accept; A4 stands in where that is empty.
    const QSizeF between = (facts.least + facts.most) / 2;
    facts.margins = marginsOf(
        between.isEmpty() ? QPageSize(QPageSize::A4) : QPageSize(between, QPageSize::Point));
    return facts;
}

struct Waiting {
    // Refers to the caller's flag, so it must not outlive the call that sends the file.
    const std::atomic<bool> &stopped;
    bool gaveUp = false;
};
const int patience = 30; // seconds without a word

int waitsOn(http_t *server, void *data) // asked each second
{
    auto *waiting = static_cast<Waiting *>(data);
    // Returning 0 makes CUPS drop the request. gaveUp keeps the reason for sendToPrinter(), which
    // otherwise could not tell silence from a refusal.
    waiting->gaveUp = waiting->stopped || time(nullptr) - httpGetActivity(server) >= patience;
    return !waiting->gaveUp;
}

} // namespace

bool findPrinters(QWidget *window) { return askPrintSystem(window).answers; }

PrinterFacts askPrinter(const QString &name, QWidget *window)
{
    static std::map<QString, Question<PrinterFacts>> questions; // the window's thread asks
    // Built in place, as a question holds a mutex and cannot be moved. Each printer has its own,
    // so a silent one does not hold up questions about others.
    return questions.try_emplace(name, [name] { return factsOf(name); }).first->second.answer(window);
}

QStringList printerNames() { return askPrintSystem().printers << pdfFilePrinter(); }

QString systemPrinter() { return askPrintSystem().usual; }

bool isPrinter(const QString &name)
{
    // The name of a printer may also be the full path of a PDF file to write.
    return printerNames().contains(name) || (writesPdfFile(name) && QDir::isAbsolutePath(name));
}

QString pdfFileFor(IKWDocument *document)
{
    const QString name = document ? document->isCloudFile() ? document->cloudFileName() : document->filePath()
                                  : QString();
    QString folder = QFileInfo(name).path(); // beside the document, where it has a place
    // Without a document the name is empty and therefore relative, which ends this test before the
    // document is used.
    if (QFileInfo(name).isRelative() || document->isCloudFile() || document->isTemporary()
        || !QFileInfo(folder).isWritable()) {
        folder = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
        QDir().mkpath(folder);
    }
    return freeFile(
        QStringLiteral("%1/%2.pdf").arg(folder, copyName(document, QFileInfo(name).completeBaseName(), true)),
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
    // The user's own choice goes before that of the system, but either counts only while the
    // printer is still there. The last resort is the first name, which exists because the PDF
    // entry is part of the list.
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
    // The same codec as in usualPrinter(), or names beyond ASCII would not be found again.
    settings.setIniCodec("UTF-8");
    settings.setValue(chosenPrinter, name);
}

static bool isAlike(const QSizeF &a, const QSizeF &b) // points; as printers and lists round them
{
    // Less than 6 points, about 2 mm: 595 x 842 matches 595.3 x 841.9, while Letter with its 612 x
    // 792 stays apart from A4.
    return qAbs(a.width() - b.width()) < 6 && qAbs(a.height() - b.height()) < 6;
}

static bool isListed(const QSizeF &size)
{
    return std::any_of(paperSizes().begin(), paperSizes().end(), [&size](const PaperSize &paper) {
        return isAlike(QSizeF(paper.width, paper.height) * 72 / 25.4, size);
    });
}

// A roll is as long as the page that was made for it.
static PrinterPaper asLongAs(const PrintedPage &page, const PrinterFacts &printer, const PrinterPaper &usual)
{
    const QSizeF size = usual.size.size(QPageSize::Point);
    const QMarginsF &margins = printer.margins;
    const double width = size.width() - margins.left() - margins.right(), nearly = 0.15;
    // A page whose width is more than 15 percent off was not made for this roll, and the usual
    // paper stays.
    if (page.size.isEmpty() || qAbs(page.size.width() - size.width()) > size.width() * nearly)
        return usual;
    // For a roll 226 points wide with margins of 8 at the sides and 10 at the ends, a page of 226
    // x 600 that shrinks has 210 points of width: 600 * 210 / 226 + 20 = 577.5, rounded up to 578.
    const double length = page.size.height() * (page.shrinks ? width / page.size.width() : 1)
        + margins.top() + margins.bottom();
    const QSizeF roll(size.width(), std::ceil(length));
    // Bounding and expanding leave a size unchanged when it lies within the limits. A page that
    // fits the usual length needs no longer paper.
    if (length <= size.height() || roll.boundedTo(printer.most) != roll
        || roll.expandedTo(printer.least) != roll)
        return usual;
    return { QPageSize(roll, QPageSize::Point), margins };
}

static PrinterPaper takenPaper(const PrinterFacts &printer, const QPageSize &wanted, const PrintedPage &page)
{
    const auto find = [&printer](const auto &is) {
        const auto found = std::find_if(printer.papers.begin(), printer.papers.end(), is);
        return found == printer.papers.end() ? nullptr : &*found;
    };
    const QSizeF size = wanted.size(QPageSize::Point);
    const auto isLabel = [&page](const PrinterPaper &paper) {
        const QSizeF label = paper.size.size(QPageSize::Point);
        // Also on its side, since the page may have been drawn across the label.
        return isAlike(label, page.size) || isAlike(label, page.size.transposed());
    };
    const PrinterPaper *usual
        = find([&](const PrinterPaper &paper) { return paper.size.isEquivalentTo(printer.usual); });
    // Nobody can choose a label, which the list of papers lacks: it is the one that the page was made for.
    if (usual && !isListed(usual->size.size(QPageSize::Point)))
        if (const PrinterPaper *label = isLabel(*usual) ? usual : find(isLabel))
            return *label;
    // A paper of the printer's own goes before a free size because it brings the margins measured
    // for it.
    if (const PrinterPaper *listed = find(
            [&](const PrinterPaper &paper) { return isAlike(paper.size.size(QPageSize::Point), size); }))
        return *listed;
    // Both width and height have to lie within the printer's limits. The wanted size is also kept
    // where the printer names no usual paper to fall back on.
    const bool any = size.boundedTo(printer.most) == size && size.expandedTo(printer.least) == size;
    return any || !usual ? PrinterPaper{ wanted, printer.margins } : asLongAs(page, printer, *usual);
}

// Which way round the print system turns a sheet that lies on its side depends on the printer.
QRectF printableArea(QSizeF sheet, QPageLayout::Orientation lies, const QMarginsF &margins)
{
    // The larger of two opposite margins holds on both sides, so either turn fits. Left 10, right
    // 14, top 12 and bottom 40 become 40 at the left and right and 14 at the top and bottom.
    const double ends = qMax(margins.top(), margins.bottom()), sides = qMax(margins.left(), margins.right());
    const QRectF whole(QPointF(), sheet);
    const QRectF reached = whole.marginsRemoved(
        lies == QPageLayout::Landscape ? QMarginsF(ends, sides, ends, sides) : margins);
    // Margins that eat up a small sheet are ignored instead of leaving no area.
    return reached.isEmpty() ? whole : reached;
}

PrinterSheet sheetOf(const PrinterFacts &printer, const QPageLayout &chosen, const PrintedPage &page)
{
    const PrinterPaper paper = takenPaper(printer, chosen.pageSize(), page);
    // The layout swaps the sides for landscape: A4 gives 842 x 595 points. The paper itself is
    // returned upright beside it.
    const QSizeF size = QPageLayout(paper.size, chosen.orientation(), QMarginsF())
                            .fullRect(QPageLayout::Point)
                            .size();
    return { paper.size, size, printableArea(size, chosen.orientation(), paper.margins) };
}

// What CUPS has refused last; it tells rare reasons in its own words.
static QString refusal()
{
    // CUPS keeps the last error for each thread, so this has to run on the thread that sent the
    // file and before another call replaces the error.
    switch (cupsLastError()) {
    case IPP_STATUS_ERROR_NOT_ACCEPTING_JOBS:
        return QStringLiteral("它暂不接收新的任务");
    case IPP_STATUS_ERROR_NOT_FOUND:
    case IPP_STATUS_ERROR_GONE:
        return QStringLiteral("它已被移除");
    case IPP_STATUS_ERROR_FORBIDDEN:
    case IPP_STATUS_ERROR_NOT_AUTHENTICATED:
    case IPP_STATUS_ERROR_NOT_AUTHORIZED:
        return QStringLiteral("您没有使用它的权限");
    case IPP_STATUS_ERROR_INTERNAL: // also of a printer that has just been removed
        return QStringLiteral("找不到它，或者打印服务出错");
    default:
        return QString::fromUtf8(cupsLastErrorString());
    }
}

QString sendToPrinter(const QString &file, const PrinterJob &job, const std::atomic<bool> &stopped)
{
    cups_option_t *options = nullptr;
    int count = 0;
    const auto add = [&](const char *name, const QString &value) {
        // CUPS copies name and value, so the temporary text may go. It may also move the array,
        // hence both count and pointer are renewed.
        count = cupsAddOption(name, value.toUtf8().constData(), count, &options);
    };
    add(CUPS_COPIES, QString::number(job.copies));
    add("collate", QStringLiteral("true"));
    add(CUPS_SIDES,
        !job.twoSided       ? QStringLiteral(CUPS_SIDES_ONE_SIDED)
            : job.shortEdge ? QStringLiteral(CUPS_SIDES_TWO_SIDED_LANDSCAPE)
                            : QStringLiteral(CUPS_SIDES_TWO_SIDED_PORTRAIT));
    const QSizeF size = job.paper.size(QPageSize::Millimeter);
    // The size is asked for in hundredths of a millimetre, A4 being 21000 x 29700. Without a match
    // no paper is named in the job.
    if (const pwg_media_t *media = pwgMediaForSize(qRound(size.width() * 100), qRound(size.height() * 100)))
        add(CUPS_MEDIA, QString::fromLatin1(media->pwg));
    add("print-scaling", QStringLiteral("none")); // the sheets are as large as the paper
    if (job.grey)
        add(CUPS_PRINT_COLOR_MODE, QStringLiteral(CUPS_PRINT_COLOR_MODE_MONOCHROME));
    // Connecting has a limit of its own, 30 seconds, and no flag to cancel it; waitsOn() watches
    // over what comes after.
    http_t *server = httpConnect2(
        cupsServer(), ippPort(), nullptr, AF_UNSPEC, cupsEncryption(), 1, patience * 1000, nullptr);
    Waiting waiting = { stopped };
    httpSetTimeout(server, 1, waitsOn, &waiting);
    // A short question first: past it, CUPS waits in ways of its own, minutes long.
    if (server)
        cupsGetDefault2(server);
    const bool answers = server && !waiting.gaveUp;
    // cupsPrintFile2() returns the number of the job, or 0 if it was refused.
    const int number = !answers
        ? 0
        : cupsPrintFile2(server, job.printer.toUtf8().constData(), QFile::encodeName(file).constData(),
            job.title.toUtf8().constData(), count, options);
    // Read before the connection is closed, as that could change the last error. After a success
    // the text is not used.
    const QString reason = answers ? refusal() : QStringLiteral("打印服务没有应答");
    httpClose(server);
    cupsFreeOptions(count, options);
    // An empty string means success to the caller, so a refusal without words gets a general text.
    return number > 0 ? QString() : reason.isEmpty() ? QStringLiteral("打印系统没有接受任务") : reason;
}
