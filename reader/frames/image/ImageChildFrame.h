#ifndef READER_FRAMES_IMAGE_IMAGECHILDFRAME_H
#define READER_FRAMES_IMAGE_IMAGECHILDFRAME_H

#include <QPointer>

#include "ui/window/KWChildFrame.h"

class IKWDocument;
class ImageViewScene;
class KWBusyMark;
class KWFrameRibbon;

// The window of a picture.
class ImageChildFrame : public KWChildFrame {
    Q_OBJECT
public:
    ImageChildFrame(IKWMainWindow *window, bool creationFlag);
    ~ImageChildFrame() override;

    void setDocument(IKWDocument *document);

    QVariant invoke(const QString &name, const QVariantList &args) override;
    bool hasCommand(const QString &name) override;
    bool loadFile(const QString &path) override;
    QString infoText(int kind) override;
    bool close() override;
    int tabMenuFlags() override;

private:
    using Action = std::function<void(ImageChildFrame *)>;
    static const QHash<QString, Action> &actions(); // of the ribbon's controls

    void onRibbonControlEvent(QObject *control, const QString &signal, const QList<void *> &args);
    void onDocLoadFinished();
    void onDownloadError();
    void zoomTo(float zoom);
    void turn(int degrees);
    void updateRibbon();
    void releaseDocument();

    QPointer<IKWDocument> m_document;
    ImageViewScene *m_view;
    KWFrameRibbon *m_ribbon;
    QPointer<KWBusyMark> m_busyMark;
};

#endif
