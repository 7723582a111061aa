// A lock that threads get in the order in which they came. Those of the standard library go to whoever is
// awake: who has just had one and wants it again keeps all others out. A thread that has it may take it
// again.
#ifndef DOCUMENT_FIXED_TURNLOCK_H
#define DOCUMENT_FIXED_TURNLOCK_H

#include <chrono>
#include <condition_variable>
#include <list>
#include <mutex>
#include <thread>

#include "base/KWExport.h"

class KW_EXPORT TurnLock {
public:
    void lock();
    // Before all others who wait; false when its turn hasn't come within that time.
    bool lockFirst(std::chrono::milliseconds patience);
    void unlock();
    bool isMine() const; // this thread has it

private:
    struct Waiter {
        std::thread::id thread;
        std::condition_variable turn;
    };
    bool takeAtOnce(); // under the guard, as all that follows

    mutable std::mutex m_guard;
    std::thread::id m_owner;
    int m_times = 0;
    std::list<Waiter *> m_waiting;
};

#endif
