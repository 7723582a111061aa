// ySealCrossPageSet: the seal platform runs it for a document window that seals across pages.
#include <QApplication>

#include "base/SubProcess.h"
#include "programs/common/ChildChannel.h"
#include "programs/common/ProgramStart.h"
#include "programs/ySealCrossPageSet/ySealCrossPageSetMainWnd.h"

int main(int argc, char **argv)
{
    const ChildChannel channel = channelOf(argc, argv);
    if (!channel.isNamed())
        return 1;
    QApplication app(argc, argv);
    prepareProgram();
    SubProcessClient client(channel.mode, channel.name);
    QByteArray request;
    if (client.start())
        client.read(&request);
    ySealCrossPageSetMainWnd window(request);
    const bool accepted = window.exec() == QDialog::Accepted;
    client.write(window.reply());
    return accepted ? 0 : 1;
}
