/*
 * Starts prints for one window, from its buttons, from Ctrl+P or from a host's commands. Each way
 * goes through newSet(), which makes a dialog and the KWPrintSet that owns it, and refuses while
 * another set exists. The set then shows the dialog or prints without it, and its done() clears
 * m_set for the next print. KWPrintFeature ties this to a document window and supplies the current
 * page.
 */
#include "ui/print/KWPrintFeature.h"

#include <QJsonDocument>
#include <QJsonObject>
#include <QPointer>
#include <QTimer>

#include "base/KWLog.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/print/KWAbstractPrintDialog.h"
#include "ui/print/KWPrintSet.h"
#include "ui/print/Printers.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/widgets/KWTools.h"

KWWindowPrinter::KWWindowPrinter(IKWMainWindow *window, IKWChildFrame *frame)
    : QObject(frame)
    , m_window(window)
    , m_frame(frame)
{
}

void KWWindowPrinter::setDocument(IKWDocument *document)
{
    // The old set goes first: its destructor ends a running print while the old document is still
    // there.
    delete m_set;
    m_document = document;
}

KWControlTable KWWindowPrinter::controls()
{
    const KWControl prints = control(this, &KWWindowPrinter::showPrintDialog).switchedBy("PrintEnable");
    return {
        { "ribb_menu_print", prints.byKeys("Ctrl+P") },
        { "quick_access_print", prints },
        { "ribb_btn_print", prints },
    };
}

KWCommandTable KWWindowPrinter::commands()
{
    // No right is asked for here because KWPrintSet checks the document's rights itself before it
    // prints.
    return {
        { "WebPrint", command(KWRight::None, this, &KWWindowPrinter::WebPrint) },
        { "Print", command(KWRight::None, this, &KWWindowPrinter::WebPrint) },
        { "PrintOut", command(KWRight::None, this, &KWWindowPrinter::PrintOut) },
    };
}

KWPrintSet *KWWindowPrinter::newSet()
{
    if (!m_document || m_set)
        return nullptr;
    // The search for printers may let events through. This object, its document and m_set are
    // therefore tested again before anything is made.
    const QPointer<KWWindowPrinter> alive(this);
    const bool found = findPrinters(m_frame);
    if (!alive || !m_document || m_set)
        return nullptr;
    KWAbstractPrintDialog *dialog = newPrintDialog(m_document, m_frame);
    // The dialog is the timer's context, so nothing runs if it is gone by then. When printing
    // without the dialog it is not visible, and no tip appears.
    if (!found)
        QTimer::singleShot(300, dialog, [dialog] { // once it is seen
            if (dialog->isVisible())
                showStatusTip(QStringLiteral("打印服务没有应答，暂时只能打印到PDF文件"), dialog);
        });
    m_set = new KWPrintSet(dialog, m_document, m_window, m_frame);
    // done() is emitted from inside the set's own methods, so it may not be deleted on the spot.
    // m_set is cleared at once all the same, and a new print can start.
    connect(m_set, &KWPrintSet::done, this, [this] {
        m_set->deleteLater();
        m_set = nullptr;
    });
    if (m_currentPage)
        m_set->setCurrentPage(m_currentPage());
    return m_set;
}

bool KWWindowPrinter::showPrintDialog()
{
    KWPrintSet *set = newSet();
    if (!set)
        return false;
    bool cancelled = false; // where the dialog waits; else it has only opened
    // The connection ends with this object. A dialog that stays open sends done() after the
    // return, when `cancelled` no longer exists.
    QObject scope;
    connect(set, &KWPrintSet::done, &scope, [&cancelled](bool printed) { cancelled = !printed; });
    return set->showPrintDialog() && !cancelled;
}

bool KWWindowPrinter::print(const stPrintOptions &options, bool dialog)
{
    KWPrintSet *set = newSet();
    if (!set)
        return false;
    if (dialog || options.printer.isEmpty())
        return set->printWithOptions(options);
    // The answer of setPrinterName() may be ignored: the set keeps the reason, and printDocument()
    // reports it and prints nothing.
    set->setCopies(options.copies);
    set->setPrinterName(options.printer);
    set->setPageRange(options.pages);
    set->setPrintOptions(options.content);
    set->setSignPrintStatus(options.signStatus);
    set->setDoublePrint(options.duplex);
    return set->printDocument();
}

bool KWWindowPrinter::WebPrint(
    int copies, const QString &printer, const QString &pages, bool dialog, int signStatus, bool duplex)
{
    KW_INFO(KWLogPrint, QStringLiteral("WebPrint: printerName(%1) pageArea(%2)").arg(printer, pages));
    return print({ copies, printer, pages, signStatus, duplex, -1 }, dialog);
}

bool KWWindowPrinter::PrintOut(
    const QString &printer, const QString &pages, int content, int copies, const QString &options)
{
    KW_INFO(KWLogPrint, QStringLiteral("PrintOut: printerName(%1) pageArea(%2)").arg(printer, pages));
    // Text that isn't a JSON object gives an empty map and so the defaults: seals printed, and two
    // sides if the document can do that. The key is read as "signsatus", spelled like this.
    const QVariantMap more = QJsonDocument::fromJson(options.toUtf8()).object().toVariantMap();
    const bool twoSided = m_document && m_document->can(KWDocAbility::PrintBothSides);
    return print({ copies, printer, pages, more.value(QStringLiteral("signsatus"), 1).toInt(),
                     more.value(QStringLiteral("doublesideprint"), int(twoSided)).toInt() != 0, content },
        false);
}

bool KWWindowPrinter::printAll(const QString &printer, bool grey)
{
    KWPrintSet *set = newSet();
    if (!set)
        return false;
    // Copies aren't set, so the set's initial single copy is printed.
    set->setPrinterName(printer);
    set->setGrayPrint(grey);
    return set->printDocument();
}

KWPrintFeature::KWPrintFeature(IKWFixedChildFrame *frame)
    : KWFrameFeature(frame)
    , m_printer(new KWWindowPrinter(frame->mainWindow(), frame))
{
    // newSet() calls this before the print starts, early enough for the finished annotation to be
    // included.
    m_printer->setCurrentPage([frame] {
        frame->getView()->finishAnnotDrawing(); // what is being typed is printed, too
        return frame->getCurPageNo();
    });
}
