#include "ui/jobs/KWBatchThread.h"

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
    m_stopped = false;
    start();
}

void KWBatchThread::run()
{
    for (const Task &task : qAsConst(m_tasks)) {
        if (m_stopped)
            return;
        emit reported(task.source, { BatchState::Running, m_runningText, {}, {} });
        emit reported(task.source, task.work(this));
    }
}
