// A pad on which a signature is written by hand.
#ifndef UI_WIDGETS_KWDRAWPICCTRL_H
#define UI_WIDGETS_KWDRAWPICCTRL_H

#include <QPainterPath>
#include <QPixmap>
#include <QWidget>

#include <memory>

#include "base/KWExport.h"

class StrokePath;

// The picture is transparent where nothing was written; one of its pixels is one of the pad's.
class KW_EXPORT KWDrawPicCtrl : public QWidget {
    Q_OBJECT
public:
    explicit KWDrawPicCtrl(QWidget *parent = nullptr);
    ~KWDrawPicCtrl() override;

    QPixmap picture() const { return m_picture; }
    void setPicture(const QPixmap &picture); // shows it and takes its size
    QRect drawnRect() const { return m_drawn; }
    void setPenColor(const QColor &color);
    void clearStrokes();

protected:
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void tabletEvent(QTabletEvent *event) override;

private:
    void fitPicture();
    void begin(const QPointF &at, qreal pressure);
    void extend(const QPointF &at, qreal pressure);
    void finish(const QPointF &at, qreal pressure);

    std::unique_ptr<StrokePath> m_pen;
    QPixmap m_picture;
    QRect m_drawn;
    QColor m_color = Qt::black;
    bool m_writing = false;
};

#endif
