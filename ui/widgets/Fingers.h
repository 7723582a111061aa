// Fingers on something that scrolls. As a mouse, which is what they pass for else, a swipe would place a seal
// or carry off what it begins on.
#ifndef UI_WIDGETS_FINGERS_H
#define UI_WIDGETS_FINGERS_H

#include <functional>

#include <QEvent>
#include <QPointer>
#include <QTimer>
#include <QWidget>

#include "base/KWExport.h"

class QAbstractScrollArea;
class QTouchEvent;

// A swipe scrolls, a tap clicks, and a finger that rests is the right button. What lies in the area, such as
// a field, hears of them as of a mouse.
class KW_EXPORT Fingers : public QObject {
public:
    using Scroll = std::function<void(QPoint distance)>;
    explicit Fingers(QAbstractScrollArea *area, const Scroll &scroll = Scroll()); // else by its bars

    // Whether the tool in use draws along the way of the pointer: then one finger does, and two scroll.
    std::function<bool()> draws;

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    enum State { Away, Down, Scrolls, Draws, Done };
    void begin(const QTouchEvent *event);
    void follow(const QTouchEvent *event);
    void end();
    void tap();
    void rest();
    void send(QEvent::Type type, QPoint place, Qt::MouseButton button);

    QAbstractScrollArea *const m_area;
    const Scroll m_scroll;
    State m_state = Away;
    QPoint m_first, m_last; // of the viewport
    QPoint m_tapped;
    qint64 m_tappedAt = 0;
    QTimer m_rests;
    QPointer<QWidget> m_typing; // had the keys before the finger came
};

#endif
