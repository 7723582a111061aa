// Loads the frame plug-ins of frame/ and keeps what they made for each main window.
#ifndef READER_MAINFRAME_KWFRAMESMANAGER_H
#define READER_MAINFRAME_KWFRAMESMANAGER_H

#include <QHash>

#include "ui/frame/IKWFramesManager.h"

class KWFramesManager : public IKWFramesManager {
    Q_OBJECT
public:
    KWFramesManager(const QString &folder, QObject *parent);

    int loadFrames(IKWMainWindow *window) override;
    QList<stFrameInfo> frames(IKWMainWindow *window) override { return m_frames.value(window); }

private:
    QString m_folder;
    QHash<IKWMainWindow *, QList<stFrameInfo>> m_frames;
};

#endif
