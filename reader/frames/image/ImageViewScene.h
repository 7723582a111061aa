#ifndef READER_FRAMES_IMAGE_IMAGEVIEWSCENE_H
#define READER_FRAMES_IMAGE_IMAGEVIEWSCENE_H

#include <QBuffer>
#include <QMovie>

#include "ui/view/KWDocViewScene.h"

// The page view of a picture: one page at a time. Animated pictures move.
class ImageViewScene : public KWDocViewScene {
    Q_OBJECT
public:
    ImageViewScene(IKWMainWindow *window, QWidget *parent);

    void setDocument(IKWDocument *document) override;

protected:
    void paintEvent(QPaintEvent *event) override;
    void showEvent(QShowEvent *event) override;
    void hideEvent(QHideEvent *event) override;

private:
    void fitPage();

    QSize m_fitted; // the page that the zoom was chosen for
    QBuffer m_file;
    QMovie m_movie; // reads the buffer
};

#endif
