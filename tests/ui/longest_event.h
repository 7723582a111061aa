// For how long a window stood still, on a machine that has other things to do, too.
#ifndef TESTS_UI_LONGEST_EVENT_H
#define TESTS_UI_LONGEST_EVENT_H

#include <unistd.h>

#include <QDir>
#include <QElapsedTimer>
#include <QFile>
#include <QHash>
#include <QTimer>

// For how long the threads of this process were ready to run and had no processor (nanoseconds).
inline QHash<QString, qint64> timeInQueue()
{
    QHash<QString, qint64> times;
    const QDir threads("/proc/self/task");
    for (const QString &thread : threads.entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        QFile schedule(threads.filePath(thread + "/schedstat"));
        if (schedule.open(QIODevice::ReadOnly))
            times[thread] = schedule.readAll().split(' ').value(1).toLongLong();
    }
    return times;
}

// Events wait for each other: the longest time in which nothing else could happen. What a busy machine takes
// from this thread, and from the one that it may wait for, does not count.
class LongestEvent {
public:
    LongestEvent()
        : m_queues(timeInQueue())
    {
        QObject::connect(&m_timer, &QTimer::timeout, &m_timer, [this] { look(); });
        m_timer.start(1);
        m_since.start();
    }
    qint64 milliseconds()
    {
        look();
        return m_longest;
    }

private:
    void look()
    {
        const qint64 passed = m_since.nsecsElapsed();
        const QHash<QString, qint64> now = timeInQueue();
        const QString window = QString::number(getpid()); // its thread has the number of the process
        qint64 others = 0;
        for (auto thread = now.cbegin(); thread != now.cend(); ++thread)
            if (thread.key() != window)
                others = qMax(others, *thread - m_queues.value(thread.key()));
        m_longest = qMax(m_longest, (passed - others - (now[window] - m_queues[window])) / 1000000);
        m_queues = now;
        m_since.start();
    }

    QTimer m_timer;
    QElapsedTimer m_since;
    QHash<QString, qint64> m_queues;
    qint64 m_longest = 0;
};

#endif
