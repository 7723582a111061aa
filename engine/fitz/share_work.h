#ifndef ENGINE_FITZ_SHARE_WORK_H
#define ENGINE_FITZ_SHARE_WORK_H

#include <system_error>
#include <thread>
#include <vector>

// Works here while so many threads help, or fewer when there are no more.
template <class Help, class Work> void kw_share_work(size_t helpers, const Help &help, const Work &work)
{
    std::vector<std::thread> threads;
    try {
        while (threads.size() < helpers)
            threads.emplace_back(help);
    } catch (const std::system_error &) {
    }
    work();
    for (std::thread &thread : threads)
        thread.join();
}

#endif
