#include "reader/frames/ofd/OfdChildFrame.h"

#include "reader/frames/ofd/KWFixedDocViewScene.h"
#include "ui/window/FixedFrameUILoad.h"

KWDocViewScene *OfdChildFrame::createView()
{
    return new KWFixedDocViewScene(mainWindow(), this, centralWidget());
}

KWRibbonGeneratorUI *OfdChildFrame::createRibbonGenerator()
{
    return new FixedFrameUILoad(mainWindow(), this);
}
