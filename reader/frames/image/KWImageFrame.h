/*
 * Ties picture documents to their window: the document's kind decides whether it is accepted, and
 * createWindow then builds the window that shows it.
 */
#ifndef READER_FRAMES_IMAGE_KWIMAGEFRAME_H
#define READER_FRAMES_IMAGE_KWIMAGEFRAME_H

#include "ui/frame/KWAbstractFrame.h"

// The plug-in for pictures.
class KWImageFrame : public KWAbstractFrame {
    Q_OBJECT
public:
    using KWAbstractFrame::KWAbstractFrame;

    QStringList supportedSuffixes() override;

protected:
    bool accepts(int docType) override { return isPictureKind(docType); }
    IKWChildFrame *createWindow(IKWMainWindow *window, IKWDocument *document, bool creationFlag) override;
};

#endif
