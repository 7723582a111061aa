#include "ui/print/Printers.h"

#include <QDir>
#include <QFile>
#include <QPrinter>
#include <QPrinterInfo>
#include <QSettings>
#include <QStandardPaths>
#include <cups/cups.h>
#include <cups/pwg.h>

#include "base/IKWGlobalManager.h"
#include "base/KWFile.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"

QString pdfFilePrinter() { return QStringLiteral("打印到PDF文件"); }

QStringList printerNames() { return QPrinterInfo::availablePrinterNames() << pdfFilePrinter(); }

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
    for (const QString &name :
        { settings.value(chosenPrinter).toString(), QPrinterInfo::defaultPrinterName() }) {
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

QRectF printableArea(const QString &printer, const QPageLayout &paper)
{
    const QRectF whole(QPointF(), paper.fullRect(QPageLayout::Point).size());
    if (writesPdfFile(printer))
        return whole;
    QPrinter device(QPrinterInfo::printerInfo(printer), QPrinter::HighResolution);
    device.setPageSize(paper.pageSize());
    device.setPageOrientation(paper.orientation());
    const QRectF reached = device.pageLayout().paintRect(QPageLayout::Point) & whole;
    return reached.isEmpty() ? whole : reached;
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
    const int number = cupsPrintFile(job.printer.toUtf8().constData(), QFile::encodeName(file).constData(),
        job.title.toUtf8().constData(), count, options);
    const QString reason = QString::fromUtf8(cupsLastErrorString());
    cupsFreeOptions(count, options);
    return number > 0 ? QString() : reason.isEmpty() ? QStringLiteral("打印系统没有接受任务") : reason;
}
