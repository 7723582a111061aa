// Works on one file after another beside the window.
#ifndef UI_JOBS_KWBATCHTHREAD_H
#define UI_JOBS_KWBATCHTHREAD_H

#include <functional>

#include <QThread>
#include <QVector>

#include "base/KWProgress.h"
#include "document/IKWDocManager.h"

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

// With a word on what a damaged source lacked: of the last operation, unless it is given.
BatchResult doneWith(const QString &text, const QString &link, const QString &linkText,
    const QString &damage = lastFileDamage());
// And why, where that is known. `source` may be encrypted.
BatchResult failedIn(const QString &folder, const QString &text, IKWDocManager *documents = nullptr,
    const QString &source = QString());

class KWBatchThread : public QThread {
    Q_OBJECT
public:
    struct Task {
        QString source; // empty: stands for all files
        std::function<BatchResult(KWBatchThread *)> work;
    };

    explicit KWBatchThread(QObject *parent);
    ~KWBatchThread() override; // stops

    void begin(const QVector<Task> &tasks, const QString &runningText);
    void stop() { m_progress.stopped = true; } // after the page that it is at
    bool isStopped() const { return m_progress.stopped; }
    void setProgress(int done, int total);
    const KWProgress &progress() const { return m_progress; } // in the present file

signals:
    void reported(const QString &source, const BatchResult &result);

protected:
    void run() override;

private:
    QVector<Task> m_tasks;
    QString m_runningText;
    KWProgress m_progress;
};

Q_DECLARE_METATYPE(BatchResult)

#endif
