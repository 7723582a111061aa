#ifndef READER_FRAMES_OFD_OFDCHILDFRAME_H
#define READER_FRAMES_OFD_OFDCHILDFRAME_H

#include "ui/window/KWFixedChildFrame.h"

// The window of an OFD document.
class OfdChildFrame : public KWFixedChildFrame {
    Q_OBJECT
public:
    OfdChildFrame(IKWMainWindow *window, bool creationFlag);
};

#endif
