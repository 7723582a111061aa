// Tells how long single events hold the window's thread: its own work and what it waits for, but not the time
// in which a busy machine lets others run. Where a dialog or a long task has an event loop of its own, its
// events count by themselves, and waiting for the next one counts as nothing.
#ifndef TESTS_BENCH_EVENT_WATCH_H
#define TESTS_BENCH_EVENT_WATCH_H

#include <QApplication>
#include <QVector>

struct HeldBy {
    double milliseconds = 0, working = 0; // all of it, and what the thread itself worked
    long newPages = 0; // of memory that came from the system; virtual machines are slow there
    QString what;      // the receiver's class, and the event's type
    QStringList where; // the calls that were seen most often, innermost first
};

class EventWatch : public QApplication {
public:
    EventWatch(int &argc, char **argv);
    ~EventWatch() override;

    bool notify(QObject *receiver, QEvent *event) override;
    QVector<HeldBy> take(); // the events above the limit since the last call, and the longest in any case

    static const int limit = 50; // milliseconds

    void endStretch();
    void beginStretch();

private:
    struct Event {
        const char *receiver;
        int type, loop;
    };

    using Calls = QVector<QVector<void *>>;

    QVector<Event> m_events; // those that wait for the ones that their own loops bring
    QVector<QPair<HeldBy, Calls>> m_held;
    HeldBy m_longest;
};

#endif
