// How far long work on another thread is, and the wish that it ends.
#ifndef BASE_KWPROGRESS_H
#define BASE_KWPROGRESS_H

#include <atomic>
#include <functional>

class QString;

struct KWProgress {
    std::atomic<int> done{ 0 }, total{ 0 }; // pages; a total of 0 is not known yet
    std::atomic<bool> stopped{ false };
    std::function<void()> giveUp; // for work that waits for somebody else: makes it end
    bool inTab = false;           // it holds up its document alone: the user may go on in another
};

// Does the work and returns when it is done; a window goes on painting meanwhile, with the text over it. Work
// with a progress can be stopped by it.
using KWWorkRunner = std::function<void(
    const QString &text, const std::function<void()> &work, KWProgress *progress)>;

#endif
