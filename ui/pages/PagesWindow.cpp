#include "ui/pages/PagesWindow.h"

#include <QLabel>

#include "ui/frame/IKWFixedChildFrame.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/widgets/TextColours.h"

IKWFixedChildFrame *shownFrame(IKWMainWindow *window)
{
    return window ? qobject_cast<IKWFixedChildFrame *>(window->currentChildFrame()) : nullptr;
}

IKWDocument *shownDocument(IKWMainWindow *window)
{
    IKWFixedChildFrame *frame = shownFrame(window);
    return frame ? frame->getDoc() : nullptr;
}

int shownPageCount(IKWMainWindow *window)
{
    IKWFixedChildFrame *frame = shownFrame(window);
    return frame ? frame->getPageCount() : 0;
}

QLabel *dialogHeading(const QString &text)
{
    auto *heading = new QLabel(text);
    setTextColour(heading, quietText);
    return heading;
}
