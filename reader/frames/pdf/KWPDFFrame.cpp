/*
 * Makes the PDF plug-in through loadFrame, and builds a PdfChildFrame whose document is set before
 * the window is handed back.
 */
#include "reader/frames/pdf/KWPDFFrame.h"

#include "reader/frames/pdf/PdfChildFrame.h"

IKWAbstractFrame *loadFrame(IKWMainWindow *window) { return new KWPDFFrame(window); }

QStringList KWPDFFrame::supportedSuffixes() { return { QStringLiteral("pdf") }; }

IKWChildFrame *KWPDFFrame::createWindow(IKWMainWindow *window, IKWDocument *document, bool creationFlag)
{
    auto *frame = new PdfChildFrame(window, creationFlag);
    frame->setDocument(document);
    return frame;
}
