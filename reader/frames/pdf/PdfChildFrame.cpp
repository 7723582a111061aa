#include "reader/frames/pdf/PdfChildFrame.h"

#include "reader/frames/pdf/DisplayMaskFeature.h"
#include "ui/panel/KWNaviPanel.h"

PdfChildFrame::PdfChildFrame(IKWMainWindow *window, bool creationFlag)
    : KWFixedChildFrame(window, creationFlag)
{
    addFeature(new DisplayMaskFeature(this));
}

KWNaviPanel *PdfChildFrame::createNaviPanel(IKWDocViewScene *view)
{
    // What PDF documents have of the views.
    return new KWNaviPanel(view, QStringLiteral("导航"), this, {}, { 0, 1, 4, 6, 9 });
}
