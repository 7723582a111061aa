#include "engine/table/drawn_last.h"

#include "engine/mupdf/shrunk_store.h"
#include "engine/table/handles.h"
#include "engine/table/kwpw_functions.h"

#include <malloc.h>
#include <mutex>

static const unsigned percentKept = 10;         // fonts, most of all
static const unsigned percentWhileResting = 25; // the page that is looked at, too

static std::mutex mutex; // taken after a document's lock
static kwpw_document *last;
static bool rested; // nothing was drawn since

void kwpw_note_drawing(kwpw_document *doc)
{
    const std::lock_guard<std::mutex> guard(mutex);
    rested = false;
    if (last == doc)
        return;
    // One that is at work keeps its pictures: nobody waits here.
    if (last && last->mutex.try_lock()) {
        kw_shrink_store(last->ctx, percentKept);
        last->mutex.unlock();
    }
    last = doc;
}

kwpw_result kwpw_library_rest()
{
    {
        const std::lock_guard<std::mutex> guard(mutex);
        if (last && !rested && last->mutex.try_lock()) {
            kw_shrink_store(last->ctx, percentWhileResting);
            last->mutex.unlock();
            rested = true;
        }
    }
    malloc_trim(0);
    return KWPW_OK;
}

void kwpw_forget_drawn(const kwpw_document *doc)
{
    const std::lock_guard<std::mutex> guard(mutex);
    if (last == doc)
        last = nullptr;
}
