/*
 * Passes a lock from thread to thread through a queue of waiters that live on the stacks of the
 * waiting threads. unlock itself names the next owner before waking it, so the lock is never free
 * while somebody waits. m_guard protects the owner, the count and the queue.
 */
#include "document/fixed/TurnLock.h"

bool TurnLock::takeAtOnce()
{
    const std::thread::id self = std::this_thread::get_id();
    // A count of 0 means free; the owner itself only counts up.
    if (m_times && m_owner != self)
        return false;
    m_owner = self;
    ++m_times;
    return true;
}

void TurnLock::lock()
{
    std::unique_lock<std::mutex> guard(m_guard);
    if (takeAtOnce())
        return;
    Waiter self{ std::this_thread::get_id(), {} };
    m_waiting.push_back(&self);
    self.turn.wait(guard, [&] { return m_owner == self.thread; });
}

bool TurnLock::lockFirst(std::chrono::milliseconds patience)
{
    std::unique_lock<std::mutex> guard(m_guard);
    if (takeAtOnce() || !patience.count())
        return m_owner == std::this_thread::get_id();
    Waiter self{ std::this_thread::get_id(), {} };
    m_waiting.push_front(&self);
    const bool comes = self.turn.wait_for(guard, patience, [&] { return m_owner == self.thread; });
    // The entry lies on this stack and has to leave the queue before it ends, or unlock would
    // reach for it later.
    if (!comes)
        m_waiting.remove(&self);
    return comes;
}

// Whoever waited has it before anybody else can ask.
void TurnLock::unlock()
{
    const std::lock_guard<std::mutex> guard(m_guard);
    // Taken twice, it is passed on only at the second unlock.
    if (--m_times)
        return;
    m_owner = {};
    if (m_waiting.empty())
        return;
    Waiter *const next = m_waiting.front();
    m_waiting.pop_front();
    m_owner = next->thread;
    m_times = 1;
    next->turn.notify_one(); // under the guard: it goes once it has it
}

bool TurnLock::isMine() const
{
    const std::lock_guard<std::mutex> guard(m_guard);
    return m_owner == std::this_thread::get_id();
}
