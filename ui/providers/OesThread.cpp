/*
 * Runs a provider's calls one after the other on a detached thread, while those who ask wait for a
 * limited time or until someone gives up. ask() queues a call and waits briefly; after that the
 * main thread shows a progress window, another thread simply waits, and a brief operation leaves
 * without an answer. Its call then stays in the late list, where the repeated operation finds the
 * answer by its question. All of this lives in a State under one mutex, shared so that the thread
 * can outlast its OesThread.
 */
#include "ui/providers/OesThread.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <csignal>
#include <deque>
#include <mutex>
#include <thread>
#include <unistd.h>

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QThread>

#include "base/KWFile.h"
#include "base/KWProgress.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/KWLongWork.h"

using namespace std::chrono_literals;

// The first is how long ask() waits before a window appears or a brief operation gives way. The
// second is needed because a request for interruption doesn't wake a condition variable.
static const auto unnoticed = 300ms, interruptionCheck = 50ms;

// That this thread of ours has started and nobody has waited for.
static QByteArrayList programsOf(pid_t thread)
{
    return fileContent(QStringLiteral("/proc/self/task/%1/children").arg(thread)).simplified().split(' ');
}

// Owned jointly by the OesThread, the serving thread and the thread-local pointers of brief
// operations.
struct OesThread::State {
    std::mutex mutex; // for all below
    std::condition_variable asked, answered;
    std::deque<std::shared_ptr<OesCall>> waiting;
    std::deque<std::shared_ptr<OesCall>> late; // asked briefly; their answers are kept for the next time
    std::shared_ptr<OesCall> running;
    // The kernel's number from gettid(), as the path under /proc needs it.
    pid_t thread = 0;
    QByteArrayList programs;      // started by earlier calls
    QElapsedTimer programsEnding; // those of the running one
    bool hangs = false, ended = false;

    // The windows in which the running call asks the user belong to programs that it has started.
    QByteArrayList askingPrograms() const
    {
        QByteArrayList asking;
        // With 41 running before the call and 41 and 57 now, only 57 is asking. No children at all
        // give one empty text, which toInt() makes 0 and the test drops.
        for (const QByteArray &program : running ? programsOf(thread) : QByteArrayList()) {
            if (program.toInt() > 0 && !programs.contains(program))
                asking.append(program);
        }
        return asking;
    }
    // Without them it answers by itself, and soon.
    bool endPrograms()
    {
        const int soonMs = 1000;
        // The signal is sent once per call. For a second after it the answer is true, so that the
        // call can end by itself; later it is false and giveUp() releases the waiting.
        if (programsEnding.isValid())
            return programsEnding.elapsed() < soonMs;
        for (const QByteArray &program : askingPrograms()) {
            if (kill(program.toInt(), SIGTERM) == 0)
                programsEnding.start();
        }
        return programsEnding.isValid();
    }
    bool isLate() const
    {
        return std::any_of(late.begin(), late.end(), [](const auto &call) { return !call->done; });
    }
};

thread_local std::shared_ptr<OesThread::State> OesThread::s_missed, OesThread::s_reused;
static thread_local bool t_briefly = false;

OesThread::OesThread()
    : m_state(std::make_shared<State>())
{
    // The thread gets its own share of the state and not this object, which may be gone while a
    // call still runs.
    std::thread([state = m_state] { serve(state); }).detach();
}

OesThread::~OesThread()
{
    const std::lock_guard<std::mutex> lock(m_state->mutex);
    m_state->ended = true;
    m_state->asked.notify_all();
}

void OesThread::serve(const std::shared_ptr<State> &state)
{
    std::unique_lock<std::mutex> lock(state->mutex);
    state->thread = gettid();
    for (;;) {
        state->asked.wait(lock, [&] { return state->ended || !state->waiting.empty(); });
        if (state->ended)
            return;
        const std::shared_ptr<OesCall> call = state->running = state->waiting.front();
        state->waiting.pop_front();
        // Must be noted before the call runs, so that what it starts can be told from older
        // programs.
        state->programs = programsOf(state->thread);
        state->programsEnding.invalidate();
        // Without the lock, so that giveUp(), asksUser() and new questions get through while the
        // provider works.
        lock.unlock();
        call->run();
        lock.lock();
        // Also reached by a call that was given up: its return clears hangs, and questions are
        // accepted again.
        call->done = true;
        state->running.reset();
        state->hangs = false;
        state->answered.notify_all();
    }
}

void OesThread::giveUp()
{
    const std::lock_guard<std::mutex> lock(m_state->mutex);
    if (m_state->endPrograms())
        return;
    // Those still queued are never run. The late ones go too, which ends the wait in askBriefly().
    for (const auto &call : m_state->waiting)
        call->givenUp = true;
    m_state->waiting.clear();
    m_state->late.clear();
    if (m_state->running)
        m_state->running->givenUp = m_state->hangs = true;
    m_state->answered.notify_all();
}

bool OesThread::asksUser()
{
    const std::lock_guard<std::mutex> lock(m_state->mutex);
    return !m_state->askingPrograms().isEmpty();
}

// The caller holds the mutex. The mark lets askBriefly() drop the answer once the operation has
// gone through.
std::shared_ptr<OesCall> OesThread::earlierAnswer(const std::string &question)
{
    for (const auto &call : m_state->late) {
        if (call->done && call->question == question) {
            call->used = true;
            s_reused = m_state;
            return call;
        }
    }
    return nullptr;
}

std::shared_ptr<OesCall> OesThread::ask(std::shared_ptr<OesCall> call)
{
    State *state = m_state.get();
    std::unique_lock<std::mutex> lock(state->mutex);
    // Queueing behind a call that hangs would only make the next one wait as well.
    if (state->hangs)
        return nullptr;
    if (t_briefly) {
        if (const auto earlier = earlierAnswer(call->question))
            return earlier;
        if (state->isLate()) { // one has waited in vain already
            s_missed = m_state;
            return nullptr;
        }
    }
    state->waiting.push_back(call);
    state->asked.notify_all();
    const auto settled = [&call] { return call->done || call->givenUp; };
    if (state->answered.wait_for(lock, unnoticed, settled))
        return call->done ? call : nullptr;
    if (t_briefly) {
        // The call itself stays queued or running; this list keeps its answer findable.
        state->late.push_back(call);
        s_missed = m_state;
        return nullptr;
    }
    const auto wait = [&] { state->answered.wait(lock, settled); };
    if (qApp && QThread::currentThread() == qApp->thread()) {
        // The window's giveUp needs the mutex, so it is released first; the work takes and
        // releases it by itself.
        lock.unlock();
        KWProgress waiting;
        waiting.giveUp = [this] { giveUp(); };
        doLongWork(
            windowInFront(), QStringLiteral("正在等待签章插件，请稍候"),
            [&] {
                lock.lock();
                wait();
                lock.unlock();
            },
            &waiting);
        lock.lock();
    } else {
        wait();
    }
    return call->done ? call : nullptr;
}

void OesThread::askBriefly(const std::function<void()> &operation)
{
    const bool before = t_briefly;
    t_briefly = true;
    const auto ends = [] { return QThread::currentThread()->isInterruptionRequested(); };
    // The operation starts from its beginning each time, so it must bear repeating. With two slow
    // questions the first round misses A, the second reuses A and misses B, and the third finds
    // both.
    for (bool again = true; again;) {
        s_missed.reset();
        operation();
        // The main thread doesn't repeat, since waiting here would freeze the windows.
        again = s_missed && !(qApp && QThread::currentThread() == qApp->thread());
        if (!again)
            break;
        std::unique_lock<std::mutex> lock(s_missed->mutex);
        while (s_missed->isLate() && !ends())
            s_missed->answered.wait_for(lock, interruptionCheck);
        again = !ends();
    }
    // The next check asks anew.
    if (!s_missed && s_reused) {
        // Reached only when nothing was missed; otherwise the used answers stay for the next
        // attempt.
        const std::lock_guard<std::mutex> lock(s_reused->mutex);
        auto &late = s_reused->late;
        late.erase(std::remove_if(late.begin(), late.end(), [](const auto &call) { return call->used; }),
            late.end());
    }
    s_reused.reset();
    // Restores the former value, so that a brief operation inside another doesn't end the outer
    // one's mode.
    t_briefly = before;
}
