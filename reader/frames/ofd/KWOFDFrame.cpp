/*
 * Makes the OFD plug-in through loadFrame, and builds an OfdChildFrame whose document is set
 * before the window is handed back.
 */
#include "reader/frames/ofd/KWOFDFrame.h"

#include "reader/frames/ofd/OfdChildFrame.h"

IKWAbstractFrame *loadFrame(IKWMainWindow *window) { return new KWOFDFrame(window); }

QStringList KWOFDFrame::supportedSuffixes() { return { QStringLiteral("ofd") }; }

IKWChildFrame *KWOFDFrame::createWindow(IKWMainWindow *window, IKWDocument *document, bool creationFlag)
{
    auto *frame = new OfdChildFrame(window, creationFlag);
    frame->setDocument(document);
    return frame;
}
