/*
 * Declares a child frame of fixed kind whose own parts are its constructor and its navigation
 * panel.
 */
#ifndef READER_FRAMES_PDF_PDFCHILDFRAME_H
#define READER_FRAMES_PDF_PDFCHILDFRAME_H

#include "ui/window/KWFixedChildFrame.h"

// The window of a PDF document.
class PdfChildFrame : public KWFixedChildFrame {
    Q_OBJECT
public:
    PdfChildFrame(IKWMainWindow *window, bool creationFlag);

protected:
    KWNaviPanel *createNaviPanel(IKWDocViewScene *view) override;
};

#endif
