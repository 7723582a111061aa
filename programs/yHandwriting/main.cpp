// yHandwriting: the seal platform runs it for programs that sign with a signature written by hand. Alone it
// serves to keep templates.
#include <QTimer>

#include "base/CJsonObject.h"
#include "programs/common/ChildChannel.h"
#include "programs/common/ProgramStart.h"
#include "programs/yHandwriting/HandwritingWindow.h"
#include "ui/widgets/KWApplication.h"

int main(int argc, char **argv)
{
    KWApplication app(argc, argv);
    prepareProgram();
    ChildChannel channel(argc, argv);
    neb::CJsonObject request;
    request.Parse(channel.request().toStdString());
    HandwritingWindow window(request("Templates") != "0");
    QObject::connect(&window, &HandwritingWindow::written, &window, [&](const QByteArray &reply) {
        channel.reply(reply);
        if (!channel.isNamed()) // no caller ends it
            window.done(QDialog::Accepted);
    });
    // The caller may want another drawing, or have enough.
    QTimer caller;
    QObject::connect(&caller, &QTimer::timeout, &window, [&] {
        if (channel.isOver())
            window.done(QDialog::Accepted);
    });
    caller.start(100);
    if (window.exec() == QDialog::Rejected)
        channel.reply(HandwritingWindow::exitReply());
    return 0;
}
