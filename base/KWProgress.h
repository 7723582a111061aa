// How far long work on another thread is, and the wish that it ends.
#ifndef BASE_KWPROGRESS_H
#define BASE_KWPROGRESS_H

#include <atomic>
#include <functional>

struct KWProgress {
    std::atomic<int> done{ 0 }, total{ 0 }; // pages; a total of 0 is not known yet
    std::atomic<bool> stopped{ false };
    std::function<void()> giveUp; // for work that waits for somebody else: makes it end
};

#endif
