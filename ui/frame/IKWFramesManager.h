// Finds and keeps the frame plug-ins.
#ifndef UI_FRAME_IKWFRAMESMANAGER_H
#define UI_FRAME_IKWFRAMESMANAGER_H

#include "base/KWExport.h"

#include <QList>
#include <QObject>

class IKWAbstractFrame;
class IKWMainWindow;

struct stFrameInfo {
    QString path, version;
    IKWAbstractFrame *frame = nullptr;
};

class KW_EXPORT IKWFramesManager : public QObject {
    Q_OBJECT
public:
    using QObject::QObject;

    virtual int loadFrames(IKWMainWindow *window) = 0; // once a window, by name; their number
    virtual QList<stFrameInfo> frames(IKWMainWindow *window) = 0;
};

#endif
