// PagewellPrinter: the seal platform runs it for programs that want a document printed. It has no window but
// the print dialog and its messages.
#include <csignal>
#include <sys/eventfd.h>
#include <sys/stat.h>

#include <QSocketNotifier>
#include <QTimer>
#include <QWidget>

#include "programs/PagewellPrinter/PrintJob.h"
#include "programs/PagewellPrinter/PrintRequest.h"
#include "programs/PagewellPrinter/PrinterServices.h"
#include "programs/common/ChildChannel.h"
#include "programs/common/ProgramStart.h"
#include "ui/widgets/KWApplication.h"

static int s_ending = -1;

// Nobody waits for the reply any more: whatever is open closes as if the user did it, a print stops, and what
// was written of it goes.
static void closeWindowsWhenAsked()
{
    s_ending = eventfd(0, EFD_CLOEXEC);
    signal(SIGTERM, [](int) { eventfd_write(s_ending, 1); });
    auto *notifier = new QSocketNotifier(s_ending, QSocketNotifier::Read, qApp);
    QObject::connect(notifier, &QSocketNotifier::activated, qApp, [notifier] {
        notifier->setEnabled(false);
        auto *timer = new QTimer(qApp);
        QObject::connect(timer, &QTimer::timeout, qApp, [] {
            if (QWidget *window = QApplication::activeModalWidget())
                window->close();
        });
        timer->start(20);
    });
}

int main(int argc, char **argv)
{
    ChildChannel channel(argc, argv);
    if (!channel.isNamed())
        return 0;
    umask(077); // what is printed into a file is for this user alone
    KWApplication app(argc, argv);
    QApplication::setQuitOnLastWindowClosed(false); // the print goes on behind the dialog
    prepareProgram();
    PrinterServices global;
    setKwGlobal(&global);
    PrintRequest request = readPrintRequest(channel.request());
    closeWindowsWhenAsked();
    const PrintResult result = printForParent(std::move(request));
    channel.reply(result == Printed ? "{\"ret\":0}" : "{\"ret\":1}");
    return result;
}
