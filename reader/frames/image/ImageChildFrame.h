/*
 * Declares a child window that shows one document through an ImageViewScene, with a ribbon, page
 * navigation, a printer and a busy mark around it. The document comes through setDocument after
 * construction, not through the constructor. The document and the busy mark are held by QPointer,
 * so either may be deleted elsewhere and then reads as null; the other pointers give no such
 * notice.
 */
#ifndef READER_FRAMES_IMAGE_IMAGECHILDFRAME_H
#define READER_FRAMES_IMAGE_IMAGECHILDFRAME_H

#include <QPointer>

#include "ui/frame/KWChildFrame.h"
#include "ui/frame/KWControlTable.h"

class IKWDocument;
class ImageViewScene;
class KWBusyMark;
class KWFrameRibbon;
class KWPageNavigation;
class KWWindowPrinter;
class VerdictBar;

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
    KWControlTable controls(); // of the ribbon
    void onDocLoadFinished();
    void onDownloadError();
    void updateRibbon();
    void releaseDocument();

    QPointer<IKWDocument> m_document;
    ImageViewScene *m_view;
    VerdictBar *m_damage; // says what the picture lacks
    KWPageNavigation *m_pages;
    KWWindowPrinter *m_printer;
    KWFrameRibbon *m_ribbon;
    QPointer<KWBusyMark> m_busyMark;
};

#endif
