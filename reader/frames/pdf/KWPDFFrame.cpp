#include "reader/frames/pdf/KWPDFFrame.h"

#include "reader/frames/pdf/PdfChildFrame.h"

IKWAbstractFrame *loadFrame(IKWMainWindow *window) { return new KWPDFFrame(window); }

QStringList KWPDFFrame::supportedSuffixes() { return { QStringLiteral("pdf") }; }

IKWChildFrame *KWPDFFrame::createWindow(IKWMainWindow *window, IKWDocument *document, bool creationFlag)
{
    auto *frame = new PdfChildFrame(window, creationFlag);
    if (frame->setDocument(document))
        return frame;
    delete frame;
    return nullptr;
}

void KWPDFFrame::showDocument(IKWChildFrame *frame)
{
    static_cast<PdfChildFrame *>(frame)->onDocLoadFinished();
}
