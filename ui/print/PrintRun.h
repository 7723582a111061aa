// One run to a printer or into a PDF file, on a thread of its own.
#ifndef UI_PRINT_PRINTRUN_H
#define UI_PRINT_PRINTRUN_H

#include <atomic>
#include <thread>

#include <QObject>

#include "ui/print/PrintLayout.h"
#include "ui/print/Printers.h"

class IKWDocument;

struct PrintOrder {
    PrintLayout layout;
    PrinterJob job;
    QString pdfFile;        // else it goes to the printer
    bool isNewFile = false; // pdfFile was free before; the user did not choose it
    quint32 flags = 0;      // of KWPrintFlag
    int dpi = 300;          // of what becomes a picture

    int sheetCount() const; // a printer makes the copies itself, a file holds them
};

// The document stays open until the run has ended: its destructor stops it and waits.
class KW_EXPORT PrintRun : public QObject {
    Q_OBJECT
public:
    PrintRun(IKWDocument *document, const PrintOrder &order, QObject *parent);
    ~PrintRun() override;

    void start();
    void stop() { m_stopped = true; }
    bool isComplete() const { return m_complete; } // all of it has gone out
    QString file() const { return m_order.pdfFile; }
    QString error() const { return m_error; }   // why it is not complete
    QString damage() const { return m_damage; } // what the document lacks on these pages

signals:
    void progress(int sheets); // that are done
    void finished();

private:
    void run();
    bool writeSheets(const QString &path);
    bool keepFile(const QString &path);

    IKWDocument *m_document;
    const PrintOrder m_order;
    std::thread m_thread;
    std::atomic<bool> m_stopped{ false };
    bool m_complete = false; // this and the next belong to the thread until finished()
    QString m_error, m_damage;
};

#endif
