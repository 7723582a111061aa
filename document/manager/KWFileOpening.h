#ifndef DOCUMENT_MANAGER_KWFILEOPENING_H
#define DOCUMENT_MANAGER_KWFILEOPENING_H

#include <memory>

#include "document/IKWDocManager.h"

class KWDocManager;
class QThread;

// On a thread of its own, which lives on without it: a drive may answer no more.
class KWFileOpening : public KWOpening {
    Q_OBJECT
public:
    KWFileOpening(KWDocManager *manager, const QString &path);
    ~KWFileOpening() override;

    QThread *worker() const { return m_worker; } // its owner starts it, and waits before the engine goes
    bool isDone() const override;
    IKWDocument *sameFile() const override;
    IKWDocument *take(int *result) override;

private:
    struct State;
    KWDocManager *m_manager;
    const QString m_path;
    const std::shared_ptr<State> m_state;
    QThread *m_worker;
};

#endif
