// What of a widget was painted since it was last asked.
#ifndef TESTS_UI_PAINTED_H
#define TESTS_UI_PAINTED_H

#include <utility>

#include <QPaintEvent>
#include <QWidget>

class Painted : public QObject {
public:
    explicit Painted(QWidget *widget) { widget->installEventFilter(this); }
    QRegion take() { return std::exchange(m_area, QRegion()); }

protected:
    bool eventFilter(QObject *, QEvent *event) override
    {
        if (event->type() == QEvent::Paint)
            m_area |= static_cast<QPaintEvent *>(event)->region();
        return false;
    }

private:
    QRegion m_area;
};

#endif
