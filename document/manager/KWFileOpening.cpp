/*
 * Opens one document on a worker thread and hands it to the manager. Worker and object share a
 * state block through a shared_ptr, so either may end first, and its lock settles who frees a
 * document that nobody took. take() and sameFile() read that state without the lock, so they
 * belong after isDone() has answered true.
 */
#include "document/manager/KWFileOpening.h"

#include <mutex>
#include <utility>

#include <QThread>

#include "base/KWProgress.h"
#include "document/manager/KWDocManager.h"
#include "document/manager/OpenedFile.h"
#include "document/model/KWDocument.h"

// What the thread and who waits for it share.
struct KWFileOpening::State {
    KWProgress progress;
    std::mutex guard; // the rest
    bool isLeft = false, isDone = false;
    int result = IKWDocManager::CannotLoad;
    KWDocument *document = nullptr;
};

KWFileOpening::KWFileOpening(KWDocManager *manager, const QString &path)
    : m_manager(manager)
    , m_path(path)
    , m_state(std::make_shared<State>())
    , m_worker(QThread::create([path, home = thread(), state = m_state] {
        watchProgress(&state->progress);
        KWDocument *document = nullptr;
        const int result = openFile(path, home, &document);
        std::unique_lock<std::mutex> guard(state->guard);
        state->isDone = true;
        state->result = result;
        state->document = document;
        // Whoever comes second under the lock frees the document: here if the destructor has
        // already set isLeft, otherwise the destructor finds it in the state.
        if (!state->isLeft || !document)
            return;
        guard.unlock();
        document->release();
        // It lives in the home thread by now, so its deletion is queued there.
        document->deleteLater();
    }))
{
    connect(m_worker, &QThread::finished, this, &KWOpening::done);
}

KWFileOpening::~KWFileOpening()
{
    m_state->progress.stopped = true;
    const std::lock_guard<std::mutex> guard(m_state->guard);
    m_state->isLeft = true;
    if (m_state->document)
        m_manager->giveUp(m_state->document);
}

bool KWFileOpening::isDone() const
{
    const std::lock_guard<std::mutex> guard(m_state->guard);
    return m_state->isDone;
}

IKWDocument *KWFileOpening::sameFile() const { return m_manager->sameFile(m_state->document); }

IKWDocument *KWFileOpening::take(int *result)
{
    // Emptied, so that the destructor does not give up a document that was handed on.
    KWDocument *const document = std::exchange(m_state->document, nullptr);
    return m_manager->finishOpening("open", m_path, document, m_state->result, result);
}
