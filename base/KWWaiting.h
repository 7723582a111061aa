// Whether the window's thread waits for work that another one does.
#ifndef BASE_KWWAITING_H
#define BASE_KWWAITING_H

#include "base/KWExport.h"

// Whoever asks the user now asks him in the middle of something, such as saving: what can wait comes later.
KW_EXPORT bool waitsForWork();

// On the window's thread, for as long as it waits.
class KW_EXPORT KWWaiting {
public:
    KWWaiting();
    ~KWWaiting();
    KWWaiting(const KWWaiting &) = delete;
    KWWaiting &operator=(const KWWaiting &) = delete;
};

#endif
