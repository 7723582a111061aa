#include "ui/frame/KWFrameFeature.h"

#include "ui/view/KWDocViewScene.h"
#include "ui/window/KWFixedChildFrame.h"

KWFrameFeature::KWFrameFeature(KWFixedChildFrame *frame)
    : QObject(frame)
    , m_frame(frame)
{
}

IKWMainWindow *KWFrameFeature::window() const { return m_frame->mainWindow(); }
IKWDocument *KWFrameFeature::document() const { return m_frame->getDoc(); }
KWDocViewScene *KWFrameFeature::view() const { return m_frame->view(); }
KWNaviPanel *KWFrameFeature::panel() const { return m_frame->naviPanel(); }
QVariant KWFrameFeature::setting(const char *name) const { return m_frame->setting(name); }
