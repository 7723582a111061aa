/*
 * An event filter on the whole application. It swallows the second half of a double click when the
 * first half fell in another window, and it turns the wheel away from fields without the focus.
 * The window and time of the last press are remembered, and later presses and double clicks are
 * judged by them.
 */
#include "ui/widgets/SlipGuard.h"

#include <utility>

#include <QAbstractSpinBox>
#include <QApplication>
#include <QComboBox>
#include <QElapsedTimer>
#include <QMouseEvent>
#include <QPointer>
#include <QSlider>

namespace {

class SlipGuard : public QObject {
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject *watched, QEvent *event) override
    {
        if (!watched->isWidgetType())
            return false;
        auto *widget = static_cast<QWidget *>(watched);
        // With wheel focus, the turn itself would focus the field, and the check below would then
        // let it through.
        if (event->type() == QEvent::Polish && isField(widget) && widget->focusPolicy() == Qt::WheelFocus)
            widget->setFocusPolicy(Qt::StrongFocus);
        if (!event->spontaneous()) // keys stand for clicks, too
            return false;
        if (event->type() == QEvent::Wheel && isField(widget) && !widget->hasFocus()) {
            event->ignore(); // it goes on to what the field lies in
            return true;
        }
        const QWidget *window = widget->window();
        if (event->type() == QEvent::MouseButtonPress || event->type() == QEvent::TouchBegin)
            return press(window, event);
        // When the press went to another window, this click is swallowed, and m_isHalf makes its
        // release go the same way.
        if (event->type() == QEvent::MouseButtonDblClick)
            m_isHalf = m_pressed != window;
        else if (event->type() == QEvent::MouseButtonRelease)
            return std::exchange(m_isHalf, false);
        return event->type() == QEvent::MouseButtonDblClick && m_isHalf;
    }

private:
    // Nobody tells of double taps.
    bool press(const QWidget *window, const QEvent *event)
    {
        const bool touches = event->type() == QEvent::TouchBegin;
        const bool byFinger = touches
            || static_cast<const QMouseEvent *>(event)->source() != Qt::MouseEventNotSynthesized;
        // Two taps may come as two presses, so time decides: with an interval of 400 ms, a tap in
        // another window 250 ms after the first is swallowed.
        const bool isHalf = byFinger && m_pressed != window && m_since.isValid()
            && m_since.elapsed() < QApplication::doubleClickInterval();
        m_pressed = window;
        m_since.start();
        m_isHalf = isHalf && !touches;
        return isHalf;
    }

    static bool isField(QWidget *widget)
    {
        return qobject_cast<QComboBox *>(widget) || qobject_cast<QAbstractSpinBox *>(widget)
            || qobject_cast<QSlider *>(widget);
    }

    // Turns null when the window is deleted, and so can't match a new window at the same address.
    QPointer<const QWidget> m_pressed;
    QElapsedTimer m_since;
    bool m_isHalf = false;
};

} // namespace

void guardAgainstSlips() { qApp->installEventFilter(new SlipGuard(qApp)); }
