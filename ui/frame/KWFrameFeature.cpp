/*
 * The accessors ask the frame anew at each call and cache nothing, so a feature sees what the
 * frame has at that moment. The frame is also its QObject parent and deletes it.
 */
#include "ui/frame/KWFrameFeature.h"

#include "ui/frame/IKWFixedChildFrame.h"

KWFrameFeature::KWFrameFeature(IKWFixedChildFrame *frame)
    : QObject(frame)
    , m_frame(frame)
{
}

IKWMainWindow *KWFrameFeature::window() const { return m_frame->mainWindow(); }
IKWDocument *KWFrameFeature::document() const { return m_frame->getDoc(); }
KWDocViewScene *KWFrameFeature::view() const { return m_frame->getView(); }
KWNaviPanel *KWFrameFeature::panel() const { return m_frame->naviPanel(); }
QVariant KWFrameFeature::setting(const char *name) const { return m_frame->setting(name); }
