/*
 * Ties the documents that isOfdKind accepts, and files with the suffix ofd, to the window that
 * createWindow builds for them.
 */
#ifndef READER_FRAMES_OFD_KWOFDFRAME_H
#define READER_FRAMES_OFD_KWOFDFRAME_H

#include "ui/frame/KWAbstractFrame.h"

// The plug-in for OFD documents.
class KWOFDFrame : public KWAbstractFrame {
    Q_OBJECT
public:
    using KWAbstractFrame::KWAbstractFrame;

    QStringList supportedSuffixes() override;

protected:
    bool accepts(int docType) override { return isOfdKind(docType); }
    IKWChildFrame *createWindow(IKWMainWindow *window, IKWDocument *document, bool creationFlag) override;
};

#endif
