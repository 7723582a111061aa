#include "engine/table/drawn_last.h"

#include "engine/table/handles.h"

#include <mutex>

static const unsigned percentKept = 10; // fonts, most of all

static std::mutex mutex; // taken after a document's lock
static kwpw_document *last;

void kwpw_note_drawing(kwpw_document *doc)
{
    const std::lock_guard<std::mutex> guard(mutex);
    if (last == doc)
        return;
    // One that is at work keeps its pictures: nobody waits here.
    if (last && last->mutex.try_lock()) {
        fz_shrink_store(last->ctx, percentKept);
        last->mutex.unlock();
    }
    last = doc;
}

void kwpw_forget_drawn(const kwpw_document *doc)
{
    const std::lock_guard<std::mutex> guard(mutex);
    if (last == doc)
        last = nullptr;
}
