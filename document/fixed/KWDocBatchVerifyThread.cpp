/*
 * Verifies the signatures one after another in a worker thread, collecting a report for each and
 * announcing it by signal. An interruption is looked for before and after each check, and by the
 * engine's progress callback in between.
 */
#include "document/fixed/KWDocBatchVerifyThread.h"

#include "document/fixed/KWDocSignatureManager.h"
#include "document/model/KWEngine.h"

KWDocBatchVerifyThread::KWDocBatchVerifyThread(
    KWDocSignatureManager *manager, const stOESRefs &providers, const QString &otherwise)
    : m_manager(manager)
    , m_providers(providers)
    , m_otherwise(otherwise)
{
}

KWDocBatchVerifyThread::~KWDocBatchVerifyThread()
{
    // The wait keeps the members alive until run() has returned, as run() still uses them.
    requestInterruption();
    wait();
}

static int isInterrupted(void *, int, int) { return QThread::currentThread()->isInterruptionRequested(); }

void KWDocBatchVerifyThread::run()
{
    kwEngine()->watch_progress(isInterrupted, nullptr);
    for (kwpw_sign *signature : m_manager->signatures()) {
        if (isInterruptionRequested())
            return;
        m_manager->digestAhead(signature);
        const stSignVerifyInfo report = m_manager->check(signature, m_providers, m_otherwise);
        // A report made during an interruption may be incomplete, so it is dropped.
        if (isInterruptionRequested()) // perhaps in the middle of it
            return;
        m_reports.append(report);
        emit ThreadUpdateProgress(m_reports.size(), signature, report.status);
    }
}
