#include "ui/jobs/KWBatchThread.h"

#include <QFileInfo>
#include <QStorageInfo>

#include "document/IKWDocManager.h"

BatchResult failedIn(const QString &folder, const QString &text, bool isReadable)
{
    const qint64 little = 16 << 20; // what did not fit has been removed again
    const char *reason = !isReadable                     ? "：无法读取或已加密"
        : !QFileInfo(folder).isWritable()                ? "：目录不可写"
        : QStorageInfo(folder).bytesAvailable() < little ? "：磁盘空间可能不足"
                                                         : "";
    return { BatchState::Failed, text + QString::fromUtf8(reason), {}, {} };
}

KWBatchThread::KWBatchThread(QObject *parent)
    : QThread(parent)
{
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
        if (isStopped() && result.state == BatchState::Failed)
            result = { BatchState::Waiting, QStringLiteral("已停止"), {}, {} };
        emit reported(task.source, result);
    }
    watchProgress(nullptr);
}
