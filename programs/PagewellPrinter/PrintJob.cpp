/*
 * Turns the Base64 document of a request into a file in memory, opens it through a document
 * manager and prints it, through the dialog or silently from a preset. printForParent drives the
 * steps in order: writeDocument yields a path, openPrintDocument a document, print the outcome. A
 * step that fails hands on an empty path, a null document or false, so nothing is printed and the
 * result is NotPrinted.
 */
#include "programs/PagewellPrinter/PrintJob.h"

#include <sys/mman.h>

#include <QFile>

#include "base/IKWGlobalManager.h"
#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "programs/PagewellPrinter/PrintPreset.h"
#include "programs/PagewellPrinter/PrintRequest.h"
#include "ui/print/KWAbstractPrintDialog.h"
#include "ui/print/KWPrintSet.h"
#include "ui/signing/OpenProtection.h"
#include "ui/widgets/KWMessageBox.h"

static void tell(const char *title, const char *text)
{
    KWMessageBox::showMessage(nullptr, QString::fromUtf8(title), QString::fromUtf8(text), KWMessageBox::Ok,
        KWMessageBox::Information);
}

// A file in memory: nothing of the document stays behind, however this program ends.
static QString writeDocument(QFile *file, const QByteArray &content)
{
    // The QFile owns the descriptor and the path leads through it, so the path is good only while
    // the QFile stays open: descriptor 7 gives "/proc/self/fd/7". The flush is needed because the
    // document is read through that path, past the QFile's own buffer.
    const bool written = file->open(memfd_create("document", MFD_CLOEXEC), QIODevice::ReadWrite,
                             QFileDevice::AutoCloseHandle)
        && file->write(content) == content.size() && file->flush();
    return written ? QStringLiteral("/proc/self/fd/%1").arg(file->handle()) : QString();
}

// It has none: for questions, print queues and new files.
static void nameDocument(IKWDocument *document)
{
    document->setTemporaryName(QStringLiteral("打印文档"), QString());
}

static IKWDocument *openPrintDocument(IKWDocManager *documents, const QString &path)
{
    // Serves an empty path too, which is not opened at all and ends in the message for a missing
    // file.
    int result = IKWDocManager::NoSuchFile;
    IKWDocument *document = path.isEmpty() ? nullptr : documents->open(path, &result);
    if (document)
        nameDocument(document);
    // The protection has to be opened before the file is loaded again by its path. If that is
    // refused, the job ends here without a further message.
    if (result == IKWDocManager::Encrypted) {
        if (!openProtection(nullptr, document))
            return nullptr;
        result = document->openLocalFile(path) ? IKWDocManager::Opened : IKWDocManager::CannotLoad;
        nameDocument(document);
    }
    if (result == IKWDocManager::Opened)
        return document;
    tell("错误",
        result == IKWDocManager::CannotLoad       ? "文件格式被破坏!"
            : result == IKWDocManager::NoSuchFile ? "文件不存在!"
                                                  : "不支持打开该格式的文件!");
    return nullptr;
}

// False when there is none of the wanted printers.
static bool applySettings(KWAbstractPrintDialog *dialog, const QList<stPrintSetItem> &settings)
{
    const auto is = [](const stPrintSetItem &item, const char *name) {
        return item.name.compare(QLatin1String(name), Qt::CaseInsensitive) == 0;
    };
    for (const stPrintSetItem &item : settings) {
        // Names match in any case and unknown ones are skipped. "A|:|B" offers the dialog two
        // printers; a refusal ends the loop at once, with the settings before it already applied.
        if (is(item, "copy"))
            dialog->setCopies(item.value.toInt(), item.enable);
        else if (is(item, "name")
            && !dialog->setPrinters(item.value.split(QStringLiteral("|:|")), item.enable))
            return false;
    }
    return true;
}

static bool print(IKWDocument *document, const QList<stPrintSetItem> &settings)
{
    KWAbstractPrintDialog *dialog = newPrintDialog(document, nullptr);
    dialog->setWindowFlag(Qt::Tool); // it belongs to the caller's window: no place of its own in the task bar
    KWPrintSet set(dialog, document, nullptr, nullptr);
    if (!set.mayPrint())
        return false;
    if (!applySettings(dialog, settings)) {
        tell("打印失败", "打印机不存在");
        return false;
    }
    // Taken only after the checks above, since taking it removes its file: a job refused there
    // leaves the preset for the next one.
    const std::optional<PrintPreset> preset = takePrintPreset();
    if (!preset)
        return set.printAfterDialog();
    set.setPrinterName(preset->printer);
    set.setCopies(preset->copies);
    const bool printed = set.printDocument();
    if (printed && !document->damage().isEmpty()) // in silence
        tell("打印", (QStringLiteral("已打印，但原文件已损坏：") + document->damage()).toUtf8().constData());
    return printed;
}

PrintResult printForParent(PrintRequest request)
{
    if (request.file.isEmpty()) {
        tell("打印失败", "文档内容不能为空");
        return NoDocument;
    }
    void *manager = nullptr;
    KW_CreateDocInstane(&manager, kwGlobal());
    QFile file;
    const QString path = writeDocument(&file, QByteArray::fromBase64(request.file));
    request.file.clear(); // it may be large
    IKWDocument *document = openPrintDocument(static_cast<IKWDocManager *>(manager), path);
    const bool printed = document && print(document, request.settings);
    KW_DestroyDocInstane(nullptr);
    return printed ? Printed : NotPrinted;
}
