/*
 * Makes the plug-in object through loadFrame, lists the picture suffixes it takes, and builds an
 * ImageChildFrame that has its document before it is handed back.
 */
#include "reader/frames/image/KWImageFrame.h"

#include "reader/frames/image/ImageChildFrame.h"

IKWAbstractFrame *loadFrame(IKWMainWindow *window) { return new KWImageFrame(window); }

QStringList KWImageFrame::supportedSuffixes()
{
    return { "png", "jpg", "jpeg", "bmp", "tif", "tiff", "gif" };
}

IKWChildFrame *KWImageFrame::createWindow(IKWMainWindow *window, IKWDocument *document, bool creationFlag)
{
    auto *frame = new ImageChildFrame(window, creationFlag);
    frame->setDocument(document);
    return frame;
}
