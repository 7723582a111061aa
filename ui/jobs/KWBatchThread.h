// Works on one file after another beside the window.
#ifndef UI_JOBS_KWBATCHTHREAD_H
#define UI_JOBS_KWBATCHTHREAD_H

#include <atomic>
#include <functional>

#include <QThread>
#include <QVector>

enum class BatchState {
    Waiting, // nothing was done yet
    Running,
    Done,
    Failed,  // the next start tries again
    Refused, // it would fail again
};

struct BatchResult {
    BatchState state = BatchState::Failed;
    QString text;
    QString link; // a file or folder to open, with its caption
    QString linkText;
};

class KWBatchThread : public QThread {
    Q_OBJECT
public:
    struct Task {
        QString source; // empty: stands for all files
        std::function<BatchResult(KWBatchThread *)> work;
    };

    explicit KWBatchThread(QObject *parent);
    ~KWBatchThread() override; // waits for the file that it is at

    void begin(const QVector<Task> &tasks, const QString &runningText);
    void stop() { m_stopped = true; } // after the present file, or in it where that can be done
    bool isStopped() const { return m_stopped; }

signals:
    void reported(const QString &source, const BatchResult &result);

protected:
    void run() override;

private:
    QVector<Task> m_tasks;
    QString m_runningText;
    std::atomic<bool> m_stopped{ false };
};

Q_DECLARE_METATYPE(BatchResult)

#endif
