// Builds the ribbon of a document's window without what the host has switched off.
#ifndef UI_RIBBON_FIXEDFRAMEUILOAD_H
#define UI_RIBBON_FIXEDFRAMEUILOAD_H

#include "ui/ribbon/KWRibbonGeneratorUI.h"

class IKWMainWindow;

// The host setting "ToolEnabled" maps ids to numbers: 2 leaves the element out with all that it holds. "all"
// counts for the ids that are not listed.
class KW_EXPORT FixedFrameUILoad : public KWRibbonGeneratorUI {
    Q_OBJECT
public:
    FixedFrameUILoad(IKWMainWindow *window, QWidget *frame);

    QObject *createElement(const QDomElement &element, QObject *parent) override;

private:
    IKWMainWindow *m_window;
};

#endif
