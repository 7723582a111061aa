// What the user drew with last, and the drawings that he keeps as templates.
#ifndef PROGRAMS_YHANDWRITING_DRAWINGSETTINGS_H
#define PROGRAMS_YHANDWRITING_DRAWINGSETTINGS_H

#include <QColor>
#include <QFont>
#include <QImage>
#include <QVector>

struct DrawingStyle {
    QColor color;
    int penWidth;
    QFont font;
};
DrawingStyle keptStyle();
void keepStyle(const DrawingStyle &style);

struct DrawingTemplate {
    QString name;
    QImage thumbnail;
};
QVector<DrawingTemplate> keptTemplates();
QString templateShapes(const QString &name);
bool keepTemplate(const DrawingTemplate &drawing, const QString &shapes);
void removeTemplate(const QString &name);

#endif
