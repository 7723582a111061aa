// ySealCrossPageSet: the seal platform runs it for a document window that seals across pages.

#include "programs/common/ChildChannel.h"
#include "programs/common/ProgramStart.h"
#include "programs/ySealCrossPageSet/ySealCrossPageSetMainWnd.h"
#include "ui/widgets/KWApplication.h"

int main(int argc, char **argv)
{
    ChildChannel channel(argc, argv);
    if (!channel.isNamed())
        return 1;
    KWApplication app(argc, argv);
    prepareProgram();
    ySealCrossPageSetMainWnd window(channel.request());
    const bool accepted = window.exec() == QDialog::Accepted;
    channel.reply(window.reply());
    return accepted ? 0 : 1;
}
