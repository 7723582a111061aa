// One print of a document: with the dialog or without, by a user, a host or a program without windows.
#ifndef UI_PRINT_KWPRINTSET_H
#define UI_PRINT_KWPRINTSET_H

#include <memory>

#include <QPointer>

#include "ui/print/PrintRun.h"

class IKWChildFrame;
class IKWDocument;
class IKWMainWindow;
class KWAbstractPrintDialog;
class KWProgressDialog;

struct stPrintOptions {
    int copies = 1;
    QString printer, pages;
    int signStatus = 1; // 0: without signatures, 1: with them, 2: grey
    bool duplex = false;
    int content = -1; // as KWAbstractPrintDialog::setContent
};

// Owns the dialog, whose choices it prints. Window and frame may be null. It must live until done(), and end
// before the document closes: its destructor stops what still runs.
class KW_EXPORT KWPrintSet : public QObject {
    Q_OBJECT
public:
    KWPrintSet(
        KWAbstractPrintDialog *dialog, IKWDocument *document, IKWMainWindow *window, IKWChildFrame *frame);
    ~KWPrintSet() override;

    void setCurrentPage(int page) { m_currentPage = page; }

    bool mayPrint(); // else the user was told; the others ask it, too

    // The dialog. False when the document may not be printed.
    bool showPrintDialog();
    bool printAfterDialog();                              // the same; comes back when it is printed
    bool printWithOptions(const stPrintOptions &options); // the dialog, with these choices

    // Without the dialog.
    void setCopies(int copies);
    bool setPrinterName(const QString &name); // false: there is none, and nothing will be printed
    void setPageRange(const QString &pages);
    void setPrintOptions(int content);
    void setSignPrintStatus(int status);
    void setDoublePrint(bool on);
    void setGrayPrint(bool on);
    bool printDocument(); // comes back when it is printed; windows stay alive meanwhile

signals:
    void startPrint(); // always followed by the next
    void endPrint();
    void done(bool printed); // once; also when the dialog was cancelled

private:
    QWidget *windowOf() const;
    bool mayWriteFiles() const;
    QString refusal();
    bool refuseHost(const QString &reason); // always false
    bool prepare();
    bool waitFor(const std::function<bool()> &start);
    bool openDialog(const std::function<void()> &choose);
    bool startRun();
    void onRunFinished();
    void end(bool printed);

    QPointer<KWAbstractPrintDialog> m_dialog;
    QPointer<IKWDocument> m_document;
    QPointer<IKWMainWindow> m_window;
    QPointer<IKWChildFrame> m_frame;
    QPointer<KWProgressDialog> m_progress;
    std::unique_ptr<PrintRun> m_run;
    int m_currentPage = 1, m_copies = 1;
    bool m_silent = false, m_done = false;
    bool m_withoutSeals = false; // or with grey ones: the document prints them again afterwards
    QString m_printerRefusal;    // why the one that a host named takes nothing
};

#endif
