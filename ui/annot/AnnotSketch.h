// An annotation while it is drawn: what the user sees under the pointer, and the points that it is made from.
#ifndef UI_ANNOT_ANNOTSKETCH_H
#define UI_ANNOT_ANNOTSKETCH_H

#include <QPainter>
#include <QPixmap>
#include <QPolygonF>

#include "document/AnnotRecords.h"

class IKWDocViewScene;

struct AnnotSketch {
    AnnotSketch() = default;
    AnnotSketch(int page, const QVector<QPointF> &drawn, const stAnnotParam &style)
        : page(page)
        , drawn(drawn)
        , style(style)
    {
    }

    int page = 0;    // 0: nothing is drawn
    QPolygonF drawn; // px; what the mouse gave
    stAnnotParam style;
    QSizeF note{ 146, 50 }; // of a note box

    static bool growsByClicks(int annotType) { return annotHas(annotType, AnnotTrait::GrowsByClicks); }

    static QString label(int annotType); // stands in the frame of masks and print areas

    QVector<QPointF> points() const; // as IKWDocAnnotManager::addAnnotation takes them
    void paint(QPainter *painter, IKWDocViewScene *view, bool grows = true) const;

private:
    QPainterPath path() const; // px
    void paintInk(QPainter *painter, QSize viewport, const QTransform &toView) const;

    // Ink as far as it was painted: all of it anew with every step of the mouse would lag.
    mutable QPixmap m_ink;
    mutable QTransform m_inkPlace;
    mutable int m_inked = 1; // points
};

#endif
