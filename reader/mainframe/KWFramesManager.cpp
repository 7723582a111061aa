#include "reader/mainframe/KWFramesManager.h"

#include <QDir>
#include <QLibrary>

#include "base/KWLog.h"
#include "ui/frame/IKWAbstractFrame.h"
#include "ui/frame/IKWMainWindow.h"

KWFramesManager::KWFramesManager(const QString &folder, QObject *parent)
    : IKWFramesManager(parent)
    , m_folder(folder)
{
}

int KWFramesManager::loadFrames(IKWMainWindow *window)
{
    if (m_frames.contains(window))
        return m_frames.value(window).size();
    QList<stFrameInfo> frames;
    const QStringList names = QDir(m_folder).entryList({ QStringLiteral("*.so") }, QDir::Files, QDir::Name);
    for (const QString &name : names) {
        QLibrary library(m_folder + QLatin1Char('/') + name);
        const auto load = reinterpret_cast<decltype(&loadFrame)>(library.resolve("loadFrame"));
        IKWAbstractFrame *frame = load ? load(window) : nullptr;
        if (frame) {
            frames.append({ library.fileName(), frame->version(), frame });
        } else {
            KW_INFO(KWLogCommon,
                QStringLiteral("no frame in %1 %2").arg(name, load ? QString() : library.errorString()));
            library.unload();
        }
    }
    m_frames.insert(window, frames);
    connect(window, &QObject::destroyed, this, [this, window] {
        for (const stFrameInfo &info : m_frames.take(window))
            info.frame->deleteLater(); // its document windows go first
    });
    return frames.size();
}
