// Whether the window's thread waits for work that another one does.
#ifndef BASE_KWWAITING_H
#define BASE_KWWAITING_H

#include <functional>

#include "base/KWExport.h"

class QObject;

// Whoever asks the user now asks him in the middle of something, such as saving: what can wait comes later.
// With a part of a window only when that has to wait: a drive that answers no more holds up one document.
KW_EXPORT bool waitsForWork(const QObject *who = nullptr);

// On the window's thread, for as long as it waits.
class KW_EXPORT KWWaiting {
public:
    explicit KWWaiting(const QObject *where = nullptr); // null: everybody waits
    ~KWWaiting();
    KWWaiting(const KWWaiting &) = delete;
    KWWaiting &operator=(const KWWaiting &) = delete;

private:
    const QObject *m_where;
};

// Work that holds a document for as long as a drive takes. The user's window does without answers meanwhile;
// a host would take them for the document's.
class KW_EXPORT KWHolding {
public:
    // `comeBack`: the window's thread does with answers again, although whoever waits for the work still
    // does.
    KWHolding(const std::function<bool()> &isHeld, const std::function<void()> &comeBack);
    ~KWHolding();
    KWHolding(const KWHolding &) = delete;
    KWHolding &operator=(const KWHolding &) = delete;

    const std::function<bool()> isHeld;
    const std::function<void()> comeBack;
};

// Whose work has ended gives answers again, although the one who waits for it still does.
KW_EXPORT void comeBack();

// Before a host's call is carried out: comes back when nothing is held, and the windows go on. Then every
// question gets its answer.
KW_EXPORT void awaitHeld();

#endif
