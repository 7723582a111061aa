// What annotations are drawn as, from the points that the user gave: path data and its place, in px.
#ifndef DOCUMENT_FIXED_KWANNOTOUTLINE_H
#define DOCUMENT_FIXED_KWANNOTOUTLINE_H

#include <QByteArray>
#include <QPolygonF>
#include <QRectF>
#include <QTransform>
#include <QVector>

struct KWAnnotOutline {
    QByteArray path; // empty: these points make no such annotation
    QPolygonF points;

    void move(QPointF to);
    void line(QPointF to);
    void curve(QPointF control1, QPointF control2, QPointF to);
    void close();
    QRectF box() const; // with room for the line
    KWAnnotOutline mapped(const QTransform &by) const;

private:
    void draw(const char *command, std::initializer_list<QPointF> to);
};

// One of the kinds that are drawn freely, as enAnnotType numbers them.
KWAnnotOutline kwShapeOutline(int annotType, QVector<QPointF> points);
KWAnnotOutline kwFrameOutline(const QRectF &rect);
// A revision mark on the character that fills this place.
KWAnnotOutline kwRevisionOutline(int annotType, const QRectF &character);
// Text may run up or down a page: its line as it is read, and where that lies.
struct KWTextLine {
    QSize size;
    QTransform toPage;
};
// A mark on the line of text that fills this place; lastLine: it ends there.
KWAnnotOutline kwMarkupOutline(int annotType, const QRect &line, int lineWidth, bool lastLine);

#endif
