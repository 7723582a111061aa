// The colours of text beside the usual one. All of them can be read on white, and on the light grounds of the
// theme.
#ifndef UI_WIDGETS_TEXTCOLOURS_H
#define UI_WIDGETS_TEXTCOLOURS_H

#include <QColor>
#include <QWidget>

const QRgb quietText = 0xFF666666; // captions and hints
const QRgb linkText = 0xFF1F5FC4;  // also what is chosen
const QRgb doubtText = 0xFF8F5200;

// In the place of the widget's own style sheet.
inline void setTextColour(QWidget *widget, QRgb colour)
{
    widget->setStyleSheet(QStringLiteral("color: %1;").arg(QColor(colour).name()));
}

#endif
