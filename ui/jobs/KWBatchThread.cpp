/*
 * Works through a list of tasks on a thread of its own and signals the state of each source before
 * and after its work. begin() sets the list, run() walks it, and m_progress is shared by both
 * threads as stop flag and page counter. The two free functions build the results that tasks hand
 * back.
 */
#include "ui/jobs/KWBatchThread.h"

#include <QFileInfo>
#include <QStorageInfo>

BatchResult doneWith(const QString &text, const QString &link, const QString &linkText, const QString &damage)
{
    return { BatchState::Done, damage.isEmpty() ? text : text + QStringLiteral("，但") + damage, link,
        linkText };
}

BatchResult failedIn(
    const QString &folder, const QString &text, IKWDocManager *documents, const QString &source)
{
    const qint64 little = 16 << 20; // what did not fit has been removed again
    const QString told = lastFileFailure();
    // The first test that holds wins, and the guess counts only when lastFileFailure() told
    // nothing.
    const char *guessed = documents && documents->filePageCount(source) <= 0 ? "无法读取或已加密"
        : !QFileInfo(folder).isWritable()                                    ? "目录不可写"
        : QStorageInfo(folder).bytesAvailable() < little                     ? "磁盘空间可能不足"
                                                                             : "";
    const QString reason = told.isEmpty() ? QString::fromUtf8(guessed) : told;
    return { BatchState::Failed, reason.isEmpty() ? text : text + QStringLiteral("：") + reason, {}, {} };
}

KWBatchThread::KWBatchThread(QObject *parent)
    : QThread(parent)
{
    // Signals leave run() on the worker thread, and a queued connection cannot carry an
    // unregistered type.
    qRegisterMetaType<BatchResult>();
}

KWBatchThread::~KWBatchThread()
{
    stop();
    wait();
}

void KWBatchThread::begin(const QVector<Task> &tasks, const QString &runningText)
{
    m_tasks = tasks;
    m_runningText = runningText;
    // Cleared before start(), or an earlier stop would end run() at its first check.
    m_progress.stopped = false;
    start();
}

void KWBatchThread::setProgress(int done, int total)
{
    m_progress.total = total;
    m_progress.done = done;
}

void KWBatchThread::run()
{
    watchProgress(&m_progress);
    for (const Task &task : qAsConst(m_tasks)) {
        if (isStopped())
            break;
        m_progress.done = m_progress.total = 0;
        emit reported(task.source, { BatchState::Running, m_runningText, {}, {} });
        BatchResult result = task.work(this);
        // A failure after a stop is taken as its effect, so the file waits again; a finished one
        // stays Done.
        if (isStopped() && result.state == BatchState::Failed)
            result = { BatchState::Waiting, QStringLiteral("已停止"), {}, {} };
        emit reported(task.source, result);
    }
    watchProgress(nullptr);
}
