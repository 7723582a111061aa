#include "reader/frames/pdf/PdfChildFrame.h"

#include "ui/panel/KWNaviPanel.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/window/FixedFrameUILoad.h"

KWDocViewScene *PdfChildFrame::createView() { return new KWDocViewScene(mainWindow(), centralWidget()); }

KWNaviPanel *PdfChildFrame::createNaviPanel(IKWDocViewScene *view)
{
    // What PDF documents have of the views.
    return new KWNaviPanel(view, QStringLiteral("导航"), this, {}, { 0, 1, 4, 6, 9 });
}

KWRibbonGeneratorUI *PdfChildFrame::createRibbonGenerator()
{
    return new FixedFrameUILoad(mainWindow(), this);
}
