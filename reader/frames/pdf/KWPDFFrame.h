/*
 * Ties documents of the one type PdfDocument, and files with the suffix pdf, to the window that
 * createWindow builds for them.
 */
#ifndef READER_FRAMES_PDF_KWPDFFRAME_H
#define READER_FRAMES_PDF_KWPDFFRAME_H

#include "ui/frame/KWAbstractFrame.h"

// The plug-in for PDF documents.
class KWPDFFrame : public KWAbstractFrame {
    Q_OBJECT
public:
    using KWAbstractFrame::KWAbstractFrame;

    QStringList supportedSuffixes() override;

protected:
    bool accepts(int docType) override { return docType == PdfDocument; }
    IKWChildFrame *createWindow(IKWMainWindow *window, IKWDocument *document, bool creationFlag) override;
};

#endif
