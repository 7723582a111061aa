// A push button whose look is set in small steps.
#ifndef UI_WIDGETS_KWPUSHBUTTON_H
#define UI_WIDGETS_KWPUSHBUTTON_H

#include <QPushButton>

#include "base/KWExport.h"

// Each setter appends one style rule; lengths are pixels at 96 dpi.
class KW_EXPORT KWPushButton : public QPushButton {
    Q_OBJECT
public:
    explicit KWPushButton(QWidget *parent = nullptr);

    void setThemeSize(int width, int height);
    void setThemePadding(int left, int top, int right, int bottom);
    void setThemeBackground(const QColor &color);
    void setThemeHoverBackground(const QColor &color);
    void setThemeDisabledBackground(const QColor &color);
    void setThemeBorderWidth(int width);
    void setThemeBorderRadius(int radius);

private:
    void addRule(const QString &state, const QString &declarations);
};

#endif
