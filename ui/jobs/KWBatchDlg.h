// The base of the dialogs that work on many files: a table with the state of each, where the results go, and
// a run beside the window that can be stopped.
#ifndef UI_JOBS_KWBATCHDLG_H
#define UI_JOBS_KWBATCHDLG_H

#include <QPointer>
#include <QTimer>

#include "ui/jobs/KWBatchThread.h"
#include "ui/widgets/KWJobDialog.h"

class IKWDocManager;
class IKWDocument;
class IKWMainWindow;
class QComboBox;
class QHBoxLayout;
class QLabel;
class QPushButton;
class QTableWidget;
class QVBoxLayout;

class KW_EXPORT KWBatchDlg : public KWJobDialog {
    Q_OBJECT
public:
    ~KWBatchDlg() override;

    void addFiles(const QStringList &paths); // each once
    QStringList files() const;
    int rowOf(const QString &path) const; // -1: it is not there
    BatchState stateOf(int row) const;
    bool hasWritten() const { return m_hasWritten; } // a file

public slots:
    int exec() override; // and opens the result that the user clicked
    void start();

protected:
    // verb: what is done to the files, as 转换. The last column shows the state.
    KWBatchDlg(QWidget *parent, const QString &title, const QString &verb, const QStringList &columns);

    virtual QString filter() const = 0; // of the files that may be added
    virtual QVector<KWBatchThread::Task> tasks() = 0;
    virtual void rowAdded(int row) { Q_UNUSED(row) }
    virtual void taken(const QString &source, const BatchResult &result); // shows it

    bool isWorking() const override { return m_thread->isRunning(); }
    QString stopQuestion() const override;
    void stopWork() override;

    QLabel *newSealHint() const;                    // what the work leaves of seals
    void addOpenDocument(int kind);                 // -1: any; one that has a file here
    bool isPending(int row) const;                  // waits, or is to be tried again
    void forgetResult(int row);                     // the user wants another one
    QString folderFor(const QString &source) const; // of the result
    static IKWDocManager *documents();

    void lockWhileWorking(QWidget *choice); // else the result would not be what it says

    QVBoxLayout *column() const { return m_column; } // for what stands above the table
    QVBoxLayout *tools() const { return m_tools; }   // beside it
    QTableWidget *table() const { return m_table; }
    QWidget *outputRow() const { return m_output; }
    QPushButton *startButton() const { return m_start; }

private:
    QWidget *newOutputRow();
    QHBoxLayout *newButtons();
    void askForFiles();
    void removeRow();
    void chooseFolder(int index);
    void showState(int row, const BatchResult &result);
    void showProgress();
    void openLink(const QString &link);
    void onFinished();
    void setLocked(bool locked);

    const QString m_verb;
    KWBatchThread *m_thread;
    QVBoxLayout *m_column, *m_tools;
    QTableWidget *m_table;
    QWidget *m_output;
    QComboBox *m_place;
    QLabel *m_folder, *m_progress;
    QPushButton *m_start, *m_stop;
    QTimer m_timer; // while it works
    QVector<QPointer<QWidget>> m_choices;
    QString m_toOpen;
    bool m_hasWritten = false;
    bool m_lacksChanges = false; // an open document has some that its file lacks
};

#endif
