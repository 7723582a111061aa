// A button that shows a colour, with a board of others behind it.
#ifndef PROGRAMS_YHANDWRITING_COLORCOMBOX_H
#define PROGRAMS_YHANDWRITING_COLORCOMBOX_H

#include <QToolButton>

class ColorCombox : public QToolButton {
    Q_OBJECT
public:
    explicit ColorCombox(QWidget *parent = nullptr);

    QColor GetColor() const { return m_color; }
    void SetColor(const QColor &color); // tells nobody

signals:
    void sigColorChanged(const QColor &color);

private:
    void choose(const QColor &color);

    QColor m_color;
};

#endif
