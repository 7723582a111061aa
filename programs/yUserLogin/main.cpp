// yUserLogin: the seal platform runs it for programs that need to know who signs, and with which seal.

#include "base/KWSecret.h"
#include "programs/common/ChildChannel.h"
#include "programs/common/ProgramStart.h"
#include "programs/yUserLogin/LoginWindow.h"
#include "ui/widgets/KWApplication.h"

int main(int argc, char **argv)
{
    KWApplication app(argc, argv);
    prepareProgram();
    ChildChannel channel(argc, argv);
    const QByteArray request = channel.request();
    const LoginPlatform platform;
    LoginWindow window(request, &platform);
    window.exec();
    const KWSecret reply(window.takeReply());
    channel.reply(reply.bytes());
    return 0;
}
