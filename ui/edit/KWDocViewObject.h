// New objects on a page: a picture from a file, or a line, rectangle or circle drawn with the mouse.
#ifndef UI_EDIT_KWDOCVIEWOBJECT_H
#define UI_EDIT_KWDOCVIEWOBJECT_H

#include <QPixmap>

#include "ui/view/ViewLayer.h"

class IKWDocObjectManager;

class KW_EXPORT KWDocViewObject : public ViewLayer {
    Q_OBJECT
public:
    using ViewLayer::ViewLayer;

    void setPicturePath(const QString &path) { m_path = path; }

    QVector<int> mouseModes() const override;
    bool mousePress(QMouseEvent *event) override;
    bool mouseMove(QMouseEvent *event) override;
    bool mouseRelease(QMouseEvent *event) override;
    bool keyPress(QKeyEvent *event) override;
    bool isDragging() const override { return m_sketch.page > 0; }
    bool draws() const override { return view()->mouseMode() != InsertPictureTool; }
    bool cursor(QCursor *cursor) const override;
    void paint(QPainter *painter) override;
    bool paintsAtPointer() const override { return !m_picture.isNull(); }
    void pictureCame(int page) override;
    void activate(int mode) override;
    void leave() override;
    void documentEnds() override;

signals:
    void pictureInserted();

private:
    struct Sketch {
        int tool = 0, page = 0; // page 0: none
        QPointF from, to;       // px
        QPixmap picture;
    };

    IKWDocObjectManager *objects() const;
    Sketch pictureAt(QPoint place) const;             // where a click there puts it
    QPointF placeOn(int page, QPoint viewport) const; // px; where the shape drawn ends
    void add(const Sketch &sketch);
    void paint(QPainter *painter, const Sketch &sketch) const;

    QString m_path;
    QPixmap m_picture; // a small copy
    QSizeF m_size;     // of the picture itself, px
    bool m_pressed = false;
    Sketch m_sketch; // being drawn
    Sketch m_dry;    // in the document, but not yet in the picture of the page
};

#endif
