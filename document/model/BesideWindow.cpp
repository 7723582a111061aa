/*
 * Keeps slow work off the window's thread in two ways. workBesideWindow() returns when its job is
 * done and turns an event loop meanwhile; endBesideWindow() only queues a job, and a single thread
 * runs the queue in order until it is empty.
 */
#include "document/BesideWindow.h"

#include <deque>
#include <future>
#include <mutex>
#include <thread>

#include <QCoreApplication>
#include <QEventLoop>
#include <QThread>
#include <QTimer>

#include "base/KWWaiting.h"

void workBesideWindow(const std::function<void()> &work)
{
    const int unnoticed = 6, lookEvery = 3; // milliseconds
    if (!qApp || QThread::currentThread() != qApp->thread())
        return work();
    const std::future<void> done = std::async(std::launch::async, work);
    const auto isDone = [&done](int milliseconds) {
        return done.wait_for(std::chrono::milliseconds(milliseconds)) == std::future_status::ready;
    };
    // Work that ends within 6 ms never starts an event loop.
    if (isDone(unnoticed))
        return;
    QEventLoop loop;
    QTimer looks;
    QObject::connect(&looks, &QTimer::timeout, &loop, [&] {
        if (isDone(0))
            loop.quit();
    });
    looks.start(lookEvery);
    const KWWaiting waiting;
    // User input stays queued, so no click can start something else in the middle of the work.
    loop.exec(QEventLoop::ExcludeUserInputEvents | QEventLoop::ExcludeSocketNotifiers);
    done.wait(); // the application may have ended the loop
}

namespace {

class Ends {
public:
    ~Ends() { wait(); } // nothing runs on while the process ends

    void add(std::function<void()> end)
    {
        const std::lock_guard<std::mutex> held(m_lock);
        m_waiting.push_back(std::move(end));
        if (m_running)
            return;
        // The former thread has cleared m_running and needs the lock no more, so joining under it
        // cannot block for good. Assigning to a thread still joinable would end the process.
        if (m_thread.joinable())
            m_thread.join();
        m_running = true;
        m_thread = std::thread([this] { run(); });
    }
    void wait()
    {
        if (m_thread.joinable())
            m_thread.join();
    }

private:
    void run()
    {
        std::unique_lock<std::mutex> held(m_lock);
        while (!m_waiting.empty()) {
            std::function<void()> end = std::move(m_waiting.front());
            m_waiting.pop_front();
            // Unlocked while the job runs, so that add() can queue more for this same loop.
            held.unlock();
            end();
            end = nullptr; // freeing what it holds may be all that it is for
            held.lock();
        }
        // Cleared under the lock that saw the queue empty: a job added later finds false and
        // starts a new thread, so none is left lying.
        m_running = false;
    }

    std::mutex m_lock; // the next two
    std::deque<std::function<void()>> m_waiting;
    bool m_running = false;
    std::thread m_thread; // the window's thread alone starts and awaits it
};

Ends &ends()
{
    static Ends all;
    return all;
}

} // namespace

void endBesideWindow(std::function<void()> end) { ends().add(std::move(end)); }
void waitForEnds() { ends().wait(); }
