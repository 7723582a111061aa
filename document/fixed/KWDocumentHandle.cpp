/*
 * Shares one engine handle and its loaded pages between threads, with the UI thread going first.
 * An operation enters through KWDocumentUse, which counts itself under m_gate and then takes
 * m_lock. When the UI thread needs the document, it breaks off the running drawing, and endDrawing
 * tells that worker to start again with a new use. Closing first refuses newcomers, then waits for
 * the count to reach zero, and frees the pages before the handle.
 */
#include "document/fixed/KWDocumentHandle.h"

#include <QDeadlineTimer>
#include <QThread>

#include "base/KWLog.h"
#include "document/model/KWDocument.h"

static const int shortDrawing = 15, uiPause = 2, longestPause = 100, briefly = 30; // milliseconds

// Kept for each thread, so switching it on affects just the thread that calls workForWindow.
static thread_local bool s_worksForWindow = false;

void KWDocumentHandle::workForWindow(bool on) { s_worksForWindow = on; }

// Milliseconds of a monotonic clock, so that setting the system time neither stretches nor cuts a
// wait.
static qint64 now() { return QDeadlineTimer::current().deadline(); }

// Under the gate: what is drawn then stays.
static void stopDrawing(kwpw_page *page)
{
    if (page)
        kwEngine()->page_set_cookie(page, 1, 0, 0, 0, 0);
}

KWDocumentHandle::KWDocumentHandle(KWDocument *document, kwpw_document *handle)
    : q(document)
    , m_handle(handle)
{
}

KWDocumentHandle::~KWDocumentHandle() { close(); }

kwpw_document *KWDocumentHandle::handle()
{
    // Other threads get the handle at once, without a wait; what keeps it in place for them is
    // their KWDocumentUse.
    if (QThread::currentThread() != q->thread())
        return m_handle;
    makeWay();
    return m_closing ? nullptr : m_handle.load(); // another thread may be freeing it
}

void KWDocumentHandle::makeWay()
{
    const qint64 start = m_askedAt = now();
    while (kwpw_page *page = m_drawing) {
        // Waiting for a drawing on the UI thread itself would never end.
        if (m_drawingThread == q->thread() || staysOut()) // then the drawing waits itself
            return;
        // A drawing gets 15 ms to finish by itself, as breaking it off throws its work away.
        if (now() - start >= shortDrawing)
            breakOffForWindow(page);
        QThread::usleep(200);
        // Renewed in each round, so that waitForWindow on other threads sees that the UI thread
        // still wants the document.
        m_askedAt = now();
    }
}

bool KWDocumentHandle::answersSoon(int page)
{
    const qint64 start = m_askedAt = now();
    // For 300 ms after a refusal the lock is tried without waiting; otherwise ten questions in one
    // event could cost 30 ms each.
    const bool refused = start - m_refusedAt < 10 * briefly; // one event may ask several times
    const auto comesWithin = [this, refused](int milliseconds) {
        return m_lock.lockFirst(std::chrono::milliseconds(refused ? 0 : milliseconds));
    };
    // The 30 ms are split: 15 for the drawing to end by itself, then 15 more after it was broken
    // off.
    if (!comesWithin(shortDrawing)) {
        breakOffForWindow(m_drawing);
        if (!comesWithin(briefly - shortDrawing)) {
            m_refusedAt = now();
            return false;
        }
    }
    const bool loaded = m_pages.count(page); // reading it may take long, too
    m_lock.unlock();
    const bool isFree = !isHeld(); // others may work on the handle alone
    // A page that merely isn't loaded doesn't count as a refusal, so the next question may wait
    // again.
    if (!isFree)
        m_refusedAt = now();
    m_askedAt = now();
    return loaded && isFree;
}

bool KWDocumentHandle::isHeld() const
{
    // While staying out, the engine answers KWPW_TRY_LATER instead of waiting. The call asks for
    // no values and serves as a probe; the second stay_out undoes the first.
    kwEngine()->stay_out(m_handle, 1);
    const bool isFree = kwEngine()->get_show_params(m_handle, nullptr, nullptr) != KWPW_TRY_LATER;
    kwEngine()->stay_out(m_handle, 0);
    return !isFree;
}

std::function<void()> KWDocumentHandle::stayOut(bool asksSomebody)
{
    kwpw_document *document = m_handle;
    kwEngine()->stay_out(document, 1);
    ++m_out->times;
    m_out->asking += asksSomebody;
    // Holds the shared counters and not `this`, so they outlive the KWDocumentHandle. Each result
    // has to be called exactly once, or the counts no longer match.
    return [document, asksSomebody, out = m_out] {
        --out->times;
        out->asking -= asksSomebody;
        kwEngine()->stay_out(document, 0);
    };
}

void KWDocumentHandle::breakOffForWindow(kwpw_page *page)
{
    const std::lock_guard<std::mutex> gate(m_gate);
    // The caller read m_drawing without the gate, so by now that drawing may have ended or another
    // may have begun.
    if (!page || page != m_drawing)
        return;
    // Set before the drawing is stopped, so that its endDrawing can tell this from being stopped
    // by closing.
    m_madeWay = true;
    stopDrawing(page);
}

// It asks many questions in a row, but not for ever.
void KWDocumentHandle::waitForWindow()
{
    const qint64 start = now();
    // Goes on once the UI thread has asked nothing for 2 ms, and after 100 ms in any case.
    while (now() - m_askedAt < uiPause && now() - start < longestPause && !m_closing)
        QThread::usleep(200);
}

bool KWDocumentHandle::lockForWindow()
{
    // While the UI thread stays out, one try without waiting decides. Otherwise it tries until it
    // has the lock, breaking off the current drawing every 15 ms.
    const bool waits = !staysOut();
    while (!m_lock.lockFirst(std::chrono::milliseconds(waits ? shortDrawing : 0))) {
        if (!waits)
            return false;
        breakOffForWindow(m_drawing); // it began just before
    }
    return true;
}

kwpw_page *KWDocumentHandle::getPageData(int page)
{
    kwpw_page *data = nullptr;
    {
        KWDocumentUse use(this);
        if (!use || page < 1 || page > q->pageCount())
            return nullptr;
        const auto kept = m_pages.find(page);
        if (kept != m_pages.end())
            return kept->second;
        // A failed load is not remembered, so the next request tries again.
        data = kwEngine()->load_page(m_handle, page);
        KW_DEBUG(KWLogFileOperator, QStringLiteral("getPageData(%1)").arg(page));
        if (!data)
            return nullptr;
        if (kwEngine()->page_is_encrypted(data) == 1)
            m_reloadPages.insert(page);
        m_pages[page] = data;
    }
    // The use above has ended, so its lock is not held while receivers run. A page that was
    // already kept returned earlier without a signal.
    if (QThread::currentThread() == q->thread())
        emit q->pageLoaded(page);
    return data;
}

kwpw_page *KWDocumentHandle::shownPageData(int page)
{
    return q->hiddenPages().contains(page) ? nullptr : getPageData(page);
}

void KWDocumentHandle::setModified(bool on) { q->changeDocStatus(on); }

bool KWDocumentHandle::isReloadPage(int page)
{
    KWDocumentUse use(this);
    return use && m_reloadPages.count(page);
}

void KWDocumentHandle::releaseReloadPages()
{
    // Sent before the drop, so that receivers can let go of the pages they still point to.
    emit q->pagesEnd();
    KWDocumentUse use(this);
    if (!use)
        return;
    for (int page : m_reloadPages) {
        kwEngine()->drop_page(m_pages[page]);
        m_pages.erase(page);
    }
    m_reloadPages.clear();
    readPageCount();
}

void KWDocumentHandle::setHandle(kwpw_document *handle) { m_handle = handle; }

int KWDocumentHandle::readPageCount()
{
    const int count = qMax(0, kwEngine()->count_pages(m_handle)); // codes are negative
    q->setPageCount(count);
    return count;
}

void KWDocumentHandle::releasePages()
{
    for (const auto &page : m_pages)
        kwEngine()->drop_page(page.second);
    m_pages.clear();
    m_reloadPages.clear();
}

void KWDocumentHandle::renumber(const std::function<int(int)> &newNumber)
{
    // Built in new maps because old and new numbers overlap: when page 2 of 3 goes, 3 becomes 2
    // while the old 2 may still be there to drop.
    std::map<int, kwpw_page *> pages;
    std::set<int> reloadPages;
    for (const auto &page : m_pages) {
        const int number = newNumber(page.first);
        if (number == 0) {
            kwEngine()->drop_page(page.second);
            continue;
        }
        pages[number] = page.second;
        if (m_reloadPages.count(page.first))
            reloadPages.insert(number);
    }
    m_pages.swap(pages);
    m_reloadPages.swap(reloadPages);
    q->renumberHiddenPages(newNumber);
    readPageCount();
}

void KWDocumentHandle::breakOff(QThread *thread)
{
    // Without a thread, the drawing is marked to begin again. With one, it is stopped only if it
    // runs there, and without that mark.
    if (!thread)
        return breakOffForWindow(m_drawing);
    const std::lock_guard<std::mutex> gate(m_gate);
    if (m_drawingThread == thread)
        stopDrawing(m_drawing);
}

bool KWDocumentHandle::beginClosing()
{
    const std::lock_guard<std::mutex> gate(m_gate);
    m_closing = m_handle != nullptr;
    stopDrawing(m_drawing);
    return m_closing;
}

void KWDocumentHandle::close()
{
    {
        std::unique_lock<std::mutex> gate(m_gate);
        m_closing = true;
        // wait_for opens the gate while it waits, so that users can sign off in leave(). Every 10
        // ms the current drawing is stopped again.
        do
            stopDrawing(m_drawing); // again, should the drawing only have begun just now
        while (!m_idle.wait_for(gate, std::chrono::milliseconds(10), [this] { return m_users == 0; }));
    }
    releasePages();
    if (m_handle)
        kwEngine()->close_document(m_handle);
    m_handle = nullptr;
    q->setPageCount(0);
    std::lock_guard<std::mutex> gate(m_gate);
    // Lets users in again, should setHandle bring a new document.
    m_closing = false;
}

KWDocumentUse::KWDocumentUse(KWDocumentHandle *document)
{
    if (!document)
        return;
    const bool isWindow = QThread::currentThread() == document->q->thread();
    if (isWindow)
        document->makeWay();
    else if (!document->m_lock.isMine())
        document->waitForWindow();
    {
        std::lock_guard<std::mutex> gate(document->m_gate);
        if (document->m_closing || !document->m_handle)
            return;
        // Counted before the lock is taken, so that close() also waits for threads still queuing
        // for it.
        ++document->m_users;
    }
    d = document;
    // The UI thread waits for this one, so a drawing in the way is broken off instead of waited
    // for.
    if (!isWindow && s_worksForWindow)
        while (!document->m_lock.lockFirst(std::chrono::milliseconds(shortDrawing)))
            document->breakOffForWindow(document->m_drawing);
    else if (!isWindow)
        document->m_lock.lock();
    m_locked = !isWindow || document->lockForWindow();
    if (!m_locked || document->m_closing) // it began while this thread waited
        leave();
}

KWDocumentUse::~KWDocumentUse()
{
    if (d)
        leave();
}

void KWDocumentUse::unlock()
{
    if (m_locked)
        d->m_lock.unlock();
    m_locked = false;
}

void KWDocumentUse::setDrawing(kwpw_page *page)
{
    // The thread is set before the page: whoever sees the page then also finds the thread that
    // draws it.
    d->m_drawingThread = QThread::currentThread();
    d->m_drawing = page;
}

bool KWDocumentUse::endDrawing(bool done)
{
    KWDocumentHandle *document = d;
    {
        const std::lock_guard<std::mutex> gate(d->m_gate); // nobody is about to break it off
        d->m_drawing = nullptr;
    }
    // The mark is cleared for the next drawing either way. A drawing that finished in spite of it
    // is kept.
    if (!document->m_madeWay.exchange(false) || done)
        return true;
    leave();
    return false;
}

void KWDocumentUse::leave()
{
    unlock();
    std::lock_guard<std::mutex> gate(d->m_gate);
    if (--d->m_users == 0)
        d->m_idle.notify_all();
    d = nullptr;
}
