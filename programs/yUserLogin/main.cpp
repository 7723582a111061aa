// yUserLogin: the seal platform runs it for programs that need to know who signs, and with which seal.
#include <QApplication>

#include "base/KWSecret.h"
#include "base/SubProcess.h"
#include "programs/common/ChildChannel.h"
#include "programs/common/ProgramStart.h"
#include "programs/yUserLogin/LoginWindow.h"

int main(int argc, char **argv)
{
    QApplication app(argc, argv);
    prepareProgram();
    const ChildChannel channel = channelOf(argc, argv);
    SubProcessClient client(channel.mode, channel.name);
    QByteArray request;
    if (channel.isNamed() && client.start())
        client.read(&request);
    const LoginPlatform platform;
    LoginWindow window(request, &platform);
    window.exec();
    const KWSecret reply(window.takeReply());
    client.write(reply.bytes());
    return 0;
}
