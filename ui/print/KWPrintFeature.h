#ifndef UI_PRINT_KWPRINTFEATURE_H
#define UI_PRINT_KWPRINTFEATURE_H

#include <QPointer>

#include "ui/frame/KWFrameFeature.h"

class IKWChildFrame;
class KWPrintSet;

// Printing from the window of a document of any kind: one print at a time.
class KW_EXPORT KWWindowPrinter : public QObject {
    Q_OBJECT
public:
    KWWindowPrinter(IKWMainWindow *window, IKWChildFrame *frame);

    void setDocument(IKWDocument *document); // null stops what still prints
    void setCurrentPage(const std::function<int()> &page) { m_currentPage = page; }
    KWControlTable controls();
    KWCommandTable commands();

    bool showPrintDialog();
    // Without a printer's name or with `dialog` it asks; else the answer comes when it is printed.
    bool WebPrint(
        int copies, const QString &printer, const QString &pages, bool dialog, int signStatus, bool duplex);
    // options: JSON, "signsatus" and "doublesideprint"
    bool PrintOut(
        const QString &printer, const QString &pages, int content, int copies, const QString &options);
    bool printAll(const QString &printer, bool grey);

private:
    KWPrintSet *newSet();
    bool print(const struct stPrintOptions &options, bool dialog);

    IKWMainWindow *m_window;
    IKWChildFrame *m_frame;
    IKWDocument *m_document = nullptr;
    std::function<int()> m_currentPage;
    QPointer<KWPrintSet> m_set;
};

class KW_EXPORT KWPrintFeature : public KWFrameFeature { // of OFD and PDF windows
    Q_OBJECT
public:
    explicit KWPrintFeature(IKWFixedChildFrame *frame);

    KWCommandTable commands() override { return m_printer->commands(); }
    KWControlTable controls() override { return m_printer->controls(); }
    void partsMade() override { m_printer->setDocument(document()); }
    void documentEnds() override { m_printer->setDocument(nullptr); }

private:
    KWWindowPrinter *m_printer;
};

#endif
