// What somebody types while a part of a window is busy.
#ifndef UI_WIDGETS_TYPEDAHEAD_H
#define UI_WIDGETS_TYPEDAHEAD_H

#include <memory>
#include <vector>

#include <QBasicTimer>
#include <QEvent>
#include <QPointer>
#include <QWidget>

#include "base/KWExport.h"

// It comes when all that made the part busy has ended, questions included, and before what he types then. It
// belongs to the field that he typed in; where that was closed for the time, to what has the keys in its
// place.
class KW_EXPORT TypedAhead : public QObject {
public:
    static TypedAhead *in(QWidget *part); // null: nothing waits
    // Before what is typed in the widget is kept: nobody waits for the rest of it.
    static void handOver(QWidget *widget);
    explicit TypedAhead(QWidget *part);

    bool keep(QObject *receiver, QEvent *event); // false: it is nothing that is typed
    void workEnded();                            // and whoever waited for it goes on

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;
    void timerEvent(QTimerEvent *event) override;

private:
    void handOver();
    QWidget *takerOf(QObject *receiver) const;

    QWidget *const m_part;
    std::vector<std::pair<QPointer<QObject>, std::unique_ptr<QEvent>>> m_typed;
    int m_loopLevel = -1; // of who waited; below 0: he still does
    QBasicTimer m_looks;
    bool m_hands = false; // it on just now
};

#endif
