// New objects on a page: the picture that is about to be inserted follows the pointer.
#ifndef UI_VIEW_KWDOCVIEWOBJECT_H
#define UI_VIEW_KWDOCVIEWOBJECT_H

#include "ui/view/ViewLayer.h"

class KW_EXPORT KWDocViewObject : public ViewLayer {
    Q_OBJECT
public:
    using ViewLayer::ViewLayer;

    void setPicturePath(const QString &path) { m_path = path; }

    QVector<int> mouseModes() const override { return { InsertPictureTool }; }
    bool mouseMove(QMouseEvent *event) override;
    bool cursor(QCursor *cursor) const override;
    void paint(QPainter *painter) override;
    void activate(int mode) override;
    void leave() override;

private:
    QString m_path;
    QPixmap m_picture;
};

#endif
