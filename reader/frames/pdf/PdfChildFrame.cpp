#include "reader/frames/pdf/PdfChildFrame.h"

#include "ui/panel/KWNaviPanel.h"

KWNaviPanel *PdfChildFrame::createNaviPanel(IKWDocViewScene *view)
{
    // What PDF documents have of the views.
    return new KWNaviPanel(view, QStringLiteral("导航"), this, {}, { 0, 1, 4, 6, 9 });
}
