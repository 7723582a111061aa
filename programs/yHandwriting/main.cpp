// yHandwriting: the seal platform runs it for programs that sign with a signature written by hand. Alone it
// serves to keep templates.
#include <QApplication>

#include "base/KWSecret.h"
#include "base/SubProcess.h"
#include "programs/common/ChildChannel.h"
#include "programs/common/ProgramStart.h"
#include "programs/yHandwriting/HandwritingWindow.h"

int main(int argc, char **argv)
{
    QApplication app(argc, argv);
    prepareProgram();
    const ChildChannel channel = channelOf(argc, argv);
    SubProcessClient client(channel.mode, channel.name);
    QByteArray request;
    if (channel.isNamed() && client.start())
        client.read(&request);
    HandwritingWindow window;
    window.exec();
    const KWSecret reply(window.takeReply());
    if (channel.isNamed())
        client.write(reply.bytes());
    return 0;
}
