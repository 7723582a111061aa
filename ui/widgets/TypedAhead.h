// What somebody types while a part of a window is busy.
#ifndef UI_WIDGETS_TYPEDAHEAD_H
#define UI_WIDGETS_TYPEDAHEAD_H

#include <deque>
#include <functional>
#include <memory>

#include <QBasicTimer>
#include <QEvent>
#include <QPointer>
#include <QWidget>

#include "base/KWExport.h"

// It comes when all that made the part busy has ended, questions included, and before what he types then. It
// belongs to the field that he typed in; where that was closed for the time, to what has the keys in its
// place. What he typed in another window never gets here. Shortcuts wait, too. What follows them is for the
// dialog that they open: text goes into its field, and no other key answers what he has not read.
class KW_EXPORT TypedAhead : public QObject {
public:
    static TypedAhead *in(QWidget *part); // null: nothing waits
    static TypedAhead *of(QWidget *part); // begins to wait
    // Before what is typed in the widget is kept: nobody waits for the rest of it.
    static void handOver(QWidget *widget);
    static void drop(QWidget *widget); // there is nobody for it
    ~TypedAhead() override;

    // For who was typing in a field that is closed while the part is busy: his input method goes on, and
    // afterwards the field comes again.
    void reopenBy(const std::function<void()> &reopen);
    void reopen();

    bool keep(QObject *receiver, QEvent *event); // false: it is nothing that is typed
    void workEnded();                            // and whoever waited for it goes on

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;
    void timerEvent(QTimerEvent *event) override;

private:
    struct Typed {
        QPointer<QObject> receiver;
        bool isElsewhere; // in a dialog over the part
        std::unique_ptr<QEvent> event;
    };
    explicit TypedAhead(QWidget *part);
    void endComposing();
    void handOver(bool saves);
    bool isInPart(const QWidget *widget) const;
    bool hasOpened() const; // a dialog, by a shortcut
    QWidget *takerOf(const Typed &typed) const;

    QWidget *const m_part;
    QPointer<QWidget> m_composes;
    std::function<void()> m_reopen;
    std::deque<Typed> m_typed;
    int m_loopLevel = -1; // of who waited; below 0: he still does
    QBasicTimer m_looks;
    bool m_hands = false;           // it on just now
    bool m_followsShortcut = false; // that may open a dialog
};

#endif
