#ifndef DOCUMENT_FIXED_KWDOCUMENTHANDLE_H
#define DOCUMENT_FIXED_KWDOCUMENTHANDLE_H

#include <atomic>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>

#include "document/fixed/TurnLock.h"
#include "document/model/KWEngine.h"

class KWDocument;
class QThread;

// The engine's side of a document: its handle and the pages loaded so far. Managers work with
// both on the UI thread as they like; work on another thread holds a KWDocumentUse.
//
// The UI thread waits for no long drawing: it breaks off the one that runs, which begins again by itself.
class KWDocumentHandle {
public:
    KWDocumentHandle(KWDocument *document, kwpw_document *handle);
    ~KWDocumentHandle();

    kwpw_document *handle();            // null while closed
    kwpw_page *getPageData(int page);   // loaded once, kept; null outside 1 to pageCount; never free it
    kwpw_page *shownPageData(int page); // null for one that a host hides: for who hands out what is on it
    void setModified(bool on);          // flag and docModified
    void releaseReloadPages();          // protected pages load again, after a protection was opened

    bool isReloadPage(int page);           // protected, and loaded before the protection was opened
    void setHandle(kwpw_document *handle); // for a document that had none
    int readPageCount();
    void releasePages(); // after KWDocument::pagesEnd
    // After a page edit: the kept pages move to their new numbers, 0 drops one; counts anew.
    void renumber(const std::function<int(int)> &newNumber);
    // On the UI thread, while another one works on the document for as long as a disk takes, or a person whom
    // a provider asks: what would have to wait goes without an answer. Answers what ends this, also when the
    // document has gone.
    std::function<void()> stayOut(bool asksSomebody);
    bool staysOut() const { return m_out->times > 0; }
    bool asksSomebody() const { return m_out->asking > 0; }
    static void workForWindow(bool on); // the UI thread waits for this one, which waits for no drawing either
    void breakOff(QThread *thread); // IKWDocument::breakOffDrawing
    // On the UI thread, before a question about a page that it can do without: false while others take long
    // over the document, and before anybody has read this page.
    bool answersSoon(int page);
    bool isOpen() const { return m_handle != nullptr; } // without waiting
    bool beginClosing();                                // lets nobody else in; false: nothing is open
    void close(); // breaks off the drawing that runs and waits for other threads

private:
    friend class KWDocumentUse;

    void makeWay();      // for the UI thread
    bool isHeld() const; // by another thread, for longer than nobody notices
    void breakOffForWindow(kwpw_page *page);
    void waitForWindow(); // others let the UI thread go first
    bool lockForWindow(); // false: it does without

    KWDocument *q;
    std::atomic<kwpw_document *> m_handle;
    std::map<int, kwpw_page *> m_pages;
    std::set<int> m_reloadPages;

    TurnLock m_lock;   // pages and handle, over the several engine calls of one operation
    std::mutex m_gate; // the next three
    std::condition_variable m_idle;
    int m_users = 0;
    std::atomic<bool> m_closing{ false };
    std::atomic<kwpw_page *> m_drawing{ nullptr };
    std::atomic<QThread *> m_drawingThread{ nullptr };
    std::atomic<bool> m_madeWay{ false };
    std::atomic<qint64> m_askedAt{ 0 }; // when the UI thread last needed the document
    qint64 m_refusedAt = 0;             // when it last went without
    struct Out {
        std::atomic<int> times{ 0 }, asking{ 0 };
    };
    const std::shared_ptr<Out> m_out = std::make_shared<Out>();
};

// Keeps the handle and the pages of a document in place for one operation, on any thread. False when no
// document is open or it is closing.
class KWDocumentUse {
public:
    explicit KWDocumentUse(KWDocumentHandle *d);
    ~KWDocumentUse();
    KWDocumentUse(const KWDocumentUse &) = delete;
    KWDocumentUse &operator=(const KWDocumentUse &) = delete;

    explicit operator bool() const { return d != nullptr; }
    void setDrawing(kwpw_page *page); // closing breaks it off
    // False: the UI thread broke it off. Draw again, with a new use.
    bool endDrawing(bool done);
    // Others may use the document again; closing still waits for this use to end.
    void unlock();

private:
    void leave();

    KWDocumentHandle *d = nullptr;
    bool m_locked = false;
};

#endif
