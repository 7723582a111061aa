/*
 * Times how long the window's thread is busy between two waits for events, and samples its call
 * stack meanwhile. notify() starts a stretch for an event and ends it afterwards; the replaced
 * ppoll() interrupts it while a nested loop waits. A second thread watches s_since and sends
 * SIGUSR1 once a stretch has grown long, and the handler stores a backtrace in s_looks.
 * endStretch() decides what is kept, and take() turns the addresses into names only when the
 * measurement is over.
 */
#include "tests/bench/event_watch.h"

#include <atomic>
#include <csignal>
#include <cstdio>
#include <ctime>
#include <dlfcn.h>
#include <execinfo.h>
#include <fcntl.h>
#include <poll.h>
#include <pthread.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

#include <QEvent>
#include <QFileInfo>
#include <QHash>
#include <QMetaEnum>
#include <QProcess>
#include <QThread>

namespace {

// Looking starts well before EventWatch::limit, because nobody knows yet whether the stretch will
// reach it: one that ends at 50 ms has been looked at about six times, (50 - 25) / 4.
const int lookEvery = 4, lookAfter = 25; // milliseconds
const int deepest = 60, mostLooks = 500;

struct Look {
    void *calls[deepest];
    int depth;
};

EventWatch *s_watch;
pthread_t s_window;
int s_schedule = -1; // what the scheduler knows of the window's thread
// Start of the running stretch in nanoseconds, 0 when none runs. It is atomic because the looking
// thread reads it while the window's thread changes it.
std::atomic<qint64> s_since{ 0 };
std::atomic<bool> s_ends{ false };
Look s_looks[mostLooks];
volatile int s_lookCount;
std::thread s_looker;

qint64 nanoseconds(clockid_t clock)
{
    timespec time = {};
    clock_gettime(clock, &time);
    return qint64(time.tv_sec) * 1000000000 + time.tv_nsec;
}

// For how long the thread could have run, had there been a processor for it.
qint64 queued()
{
    // Reading at offset 0 gets fresh numbers from the open descriptor without a seek. A failed
    // read leaves waited at 0, so nothing is deducted.
    char text[100] = {};
    long long ran = 0, waited = 0;
    if (pread(s_schedule, text, sizeof text - 1, 0) > 0)
        sscanf(text, "%lld %lld", &ran, &waited);
    return waited;
}

struct Stretch {
    qint64 wall, work, queue;
    long newPages;

    static Stretch now()
    {
        rusage used = {};
        getrusage(RUSAGE_THREAD, &used);
        return { nanoseconds(CLOCK_MONOTONIC), nanoseconds(CLOCK_THREAD_CPUTIME_ID), queued(),
            used.ru_minflt };
    }
} s_begin;

// Runs as signal handler on the window's thread, so it fills only memory that is already there. A
// signal can arrive after its stretch has ended, which the test of s_since catches.
void look(int)
{
    if (s_since == 0 || s_lookCount >= mostLooks)
        return;
    Look &now = s_looks[s_lookCount];
    now.depth = backtrace(now.calls, deepest);
    s_lookCount = s_lookCount + 1;
}

void keepLooking()
{
    while (!s_ends) {
        std::this_thread::sleep_for(std::chrono::milliseconds(lookEvery));
        const qint64 since = s_since;
        if (since != 0 && nanoseconds(CLOCK_MONOTONIC) - since > lookAfter * 1000000)
            pthread_kill(s_window, SIGUSR1);
    }
}

// Names of functions as the linker knows them: a release build has no others.
QHash<void *, QString> s_names;

void readNames(const QVector<QVector<void *>> &looks)
{
    QHash<QString, QVector<void *>> unknown; // by the file they stand in
    for (const QVector<void *> &calls : looks) {
        for (void *call : calls) {
            Dl_info info = {};
            if (s_names.contains(call) || !dladdr(call, &info) || !info.dli_fname)
                continue;
            const QString file = QString::fromUtf8(info.dli_fname);
            s_names[call] = info.dli_sname ? QString::fromLatin1(info.dli_sname) : QFileInfo(file).fileName();
            unknown[file].append(call);
        }
    }
    for (auto file = unknown.cbegin(); file != unknown.cend(); ++file) {
        Dl_info info = {};
        dladdr(file->first(), &info);
        QStringList arguments = { QStringLiteral("-Cfe"), file.key() };
        // A return address points behind its call, so one byte is taken off to land in the call
        // itself: base 0x1000 and address 0x1250 give 24f.
        for (void *call : *file)
            arguments << QString::number(
                static_cast<char *>(call) - static_cast<char *>(info.dli_fbase) - 1, 16);
        QProcess reader;
        reader.start(QStringLiteral("addr2line"), arguments);
        reader.waitForFinished(-1);
        // With -f there are two lines for an address, the function and its place, in the order of
        // the arguments. Without a usable answer the name from dladdr() stays.
        for (void *call : *file) {
            const QString name = QString::fromUtf8(reader.readLine())
                                     .trimmed()
                                     .section(QLatin1Char('('), 0, 0);
            reader.readLine(); // its place in the source
            if (!name.isEmpty() && !name.startsWith(QLatin1Char('?')))
                s_names[call] = name;
        }
    }
}

// The ways by which the thread was met most often, as far as they are worth reading.
QStringList waysSeen(const QVector<QVector<void *>> &looks)
{
    readNames(looks);
    QHash<QString, int> ways;
    for (const QVector<void *> &calls : looks) {
        QStringList names;
        for (int call = 2; call < calls.size() && names.size() < 14; ++call) { // below the signal
            const QString name = s_names.value(calls[call]);
            if (name.contains(QLatin1String("::notify")))
                break;
            if (names.isEmpty() || names.last() != name)
                names.append(name);
        }
        ++ways[names.join(QStringLiteral(" < "))];
    }
    QStringList sorted = ways.keys();
    std::sort(
        sorted.begin(), sorted.end(), [&](const QString &a, const QString &b) { return ways[a] > ways[b]; });
    for (QString &way : sorted)
        way.prepend(QStringLiteral("%1x ").arg(ways[way]));
    return sorted.mid(0, 3);
}

} // namespace

// Where Qt waits for events.
extern "C" __attribute__((visibility("default"))) int ppoll(
    pollfd *files, nfds_t count, const timespec *timeout, const sigset_t *mask)
{
    const bool window = s_watch && pthread_equal(pthread_self(), s_window);
    if (window)
        s_watch->endStretch();
    // The kernel writes the remaining time back, so it gets a copy of the caller's const value.
    timespec left = timeout ? *timeout : timespec();
    const long result = syscall(SYS_ppoll, files, count, timeout ? &left : nullptr, mask, size_t(8));
    if (window)
        s_watch->beginStretch();
    return int(result);
}

// The variable must be set before QApplication picks its event dispatcher, as the GLib one does
// its waiting inside GLib. The comma expression still hands on argc itself, to which Qt keeps a
// reference.
EventWatch::EventWatch(int &argc, char **argv)
    : QApplication((qputenv("QT_NO_GLIB", "1"), argc), argv)
{
    s_window = pthread_self();
    s_schedule = open("/proc/thread-self/schedstat", O_RDONLY | O_CLOEXEC);
    void *first[1];
    backtrace(first, 1); // loads what it needs, which a signal must not
    struct sigaction action = {};
    action.sa_handler = look;
    action.sa_flags = SA_RESTART;
    sigaction(SIGUSR1, &action, nullptr);
    s_looker = std::thread(keepLooking);
    // Set last, so that ppoll() starts to measure only when the handler and the descriptor are
    // ready.
    s_watch = this;
}

EventWatch::~EventWatch()
{
    s_watch = nullptr;
    s_since = 0;
    s_ends = true;
    s_looker.join();
}

void EventWatch::beginStretch()
{
    if (m_events.isEmpty())
        return;
    s_lookCount = 0;
    s_begin = Stretch::now();
    // Set last: from here on the other thread may signal, and the count and the start values must
    // be in place.
    s_since = s_begin.wall;
}

void EventWatch::endStretch()
{
    // This is also called when nothing runs, as by ppoll() between events; only a call that finds
    // a start goes on.
    if (s_since.exchange(0) == 0)
        return;
    const Stretch end = Stretch::now();
    // Of 90 ms on the clock with 30 ms in the queue for a processor, 60 ms count as held.
    const double held = double(end.wall - s_begin.wall - (end.queue - s_begin.queue)) / 1e6;
    if (held <= m_longest.milliseconds && held < limit)
        return;
    const Event &event = m_events.last();
    const char *type = QMetaEnum::fromType<QEvent::Type>().valueToKey(event.type);
    HeldBy now;
    now.milliseconds = held;
    now.working = double(end.work - s_begin.work) / 1e6;
    now.newPages = end.newPages - s_begin.newPages;
    now.what = QStringLiteral("%1 %2").arg(
        QLatin1String(event.receiver), type ? QLatin1String(type) : QString::number(event.type));
    if (held >= limit) {
        Calls calls;
        for (int i = 0; i < s_lookCount; ++i)
            calls.append(QVector<void *>(s_looks[i].calls, s_looks[i].calls + s_looks[i].depth));
        m_held.append({ now, calls });
    }
    if (held > m_longest.milliseconds)
        m_longest = now;
}

bool EventWatch::notify(QObject *receiver, QEvent *event)
{
    if (QThread::currentThread() != thread())
        return QApplication::notify(receiver, event);
    const int loop = thread()->loopLevel();
    // A nested loop raises the level: an event at level 1 that opens a dialog gets the dialog's
    // events at level 2, and those are timed by themselves.
    if (!m_events.isEmpty() && m_events.last().loop == loop) // sent by the one that is handled
        return QApplication::notify(receiver, event);
    endStretch();
    // Name and type are taken before delivery, since handling may delete the receiver.
    m_events.append({ receiver->metaObject()->className(), event->type(), loop });
    beginStretch();
    const bool done = QApplication::notify(receiver, event);
    endStretch();
    m_events.removeLast();
    beginStretch();
    return done;
}

QVector<HeldBy> EventWatch::take()
{
    QVector<HeldBy> held;
    const auto events = m_held; // reading names brings more
    for (const auto &event : events) {
        held.append(event.first);
        held.last().where = waysSeen(event.second);
    }
    if (held.isEmpty())
        held.append(m_longest);
    m_held.clear();
    m_longest = HeldBy();
    return held;
}
