// ySealCrossPageSet: the seal platform runs it for a document window that seals across pages.
#include <QApplication>

#include "programs/common/ChildChannel.h"
#include "programs/common/ProgramStart.h"
#include "programs/ySealCrossPageSet/ySealCrossPageSetMainWnd.h"

int main(int argc, char **argv)
{
    ChildChannel channel(argc, argv);
    if (!channel.isNamed())
        return 1;
    QApplication app(argc, argv);
    prepareProgram();
    ySealCrossPageSetMainWnd window(channel.request());
    const bool accepted = window.exec() == QDialog::Accepted;
    channel.reply(window.reply());
    return accepted ? 0 : 1;
}
