// yHandwriting: the seal platform runs it for programs that sign with a signature written by hand. Alone it
// serves to keep templates.
#include <QApplication>

#include "base/KWSecret.h"
#include "programs/common/ChildChannel.h"
#include "programs/common/ProgramStart.h"
#include "programs/yHandwriting/HandwritingWindow.h"

int main(int argc, char **argv)
{
    QApplication app(argc, argv);
    prepareProgram();
    ChildChannel channel(argc, argv);
    channel.request(); // it says nothing that matters here
    HandwritingWindow window;
    window.exec();
    const KWSecret reply(window.takeReply());
    channel.reply(reply.bytes());
    return 0;
}
