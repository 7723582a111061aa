// Who is there to answer. The window of an object that its host shows nowhere, or no longer, is seen by
// nobody: every question that it would ask has its answer at once, which is that of a user who closes it, and
// the host can ask for its text.
#ifndef UI_WIDGETS_ATTENDANCE_H
#define UI_WIDGETS_ATTENDANCE_H

#include <functional>

#include <QPointer>
#include <QVector>
#include <QWidget>

#include "base/KWExport.h"

// Over such a window, or part of it.
KW_EXPORT bool isUnattended(const QWidget *widget);

// Before anything is asked or told: true when nobody sees it. Then the text stands in the log. A host that is
// calling can ask for it in any case.
KW_EXPORT bool goesUnheard(const QWidget *asker, const QString &text);
// What only a host can make use of: kept for it, also when a user is there.
KW_EXPORT void tellHost(const QWidget *teller, const QString &text);
KW_EXPORT QString lastUnheard(const QWidget *object); // since its host's call before

// For the time of a host's call: what has no window of its own to ask in asks in that of the called object.
class KW_EXPORT HostCall {
public:
    struct Called {
        QPointer<QWidget> object;
        int loopLevel = 0; // of the events that its own work belongs to
        QVector<std::function<void()>> *after = nullptr;
    };
    explicit HostCall(QWidget *object);
    ~HostCall();
    HostCall(const HostCall &) = delete;
    HostCall &operator=(const HostCall &) = delete;

private:
    const Called m_before; // calls may come while another one waits
    QVector<std::function<void()>> m_after;
};

// Where a dialog belongs that the widget asks for: its window, or what fills the screen in place of it.
KW_EXPORT QWidget *dialogParent(QWidget *asker);

// Whether the present call is a host's, and no user's doing.
KW_EXPORT bool isHostCalling();

// When the present call has been carried out: the user goes on as if it had not been.
KW_EXPORT void afterHostCall(const std::function<void()> &next);

// Where to ask for the user when the asker has no window; null: there is none.
KW_EXPORT QWidget *windowInFront();

#endif
