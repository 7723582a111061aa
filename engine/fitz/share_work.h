#ifndef ENGINE_FITZ_SHARE_WORK_H
#define ENGINE_FITZ_SHARE_WORK_H

#include "engine/fitz/budget.h"
#include "engine/fitz/mupdf.h"

#include <exception>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

// Works here while so many threads help, or fewer when there are no more. What one of them throws, the caller
// gets: a thread would end the program with it.
template <class Help, class Work> void kw_share_work(size_t helpers, const Help &help, const Work &work)
{
    std::mutex mutex;
    std::exception_ptr thrown;
    const auto keepThrown = [&](const auto &steps) {
        try {
            steps();
        } catch (...) {
            const std::lock_guard<std::mutex> lock(mutex);
            thrown = std::current_exception();
        }
    };
    std::vector<std::thread> threads;
    threads.reserve(helpers);
    kw_hold_lock(1); // the threads go on with what stands here, from the first one on
    try {
        while (threads.size() < helpers)
            threads.emplace_back([&] { keepThrown(help); });
    } catch (const std::system_error &) {
    }
    keepThrown(work);
    for (std::thread &thread : threads)
        thread.join();
    kw_hold_lock(-1);
    if (thrown)
        std::rethrow_exception(thrown);
}

// For a thread that helps. Nothing is written to the log there: what fails is tried again by whoever needs
// it. Null when there is no memory.
inline fz_context *kw_new_helper_context(const fz_alloc_context *allocator = nullptr)
{
    const auto ignore = [](void *, const char *) {};
    fz_context *const ctx = fz_new_context(allocator, nullptr, FZ_STORE_DEFAULT);
    if (ctx) {
        fz_set_warning_callback(ctx, ignore, nullptr);
        fz_set_error_callback(ctx, ignore, nullptr);
    }
    return ctx;
}

#endif
