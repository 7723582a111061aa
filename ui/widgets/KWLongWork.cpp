/*
 * Runs a function on a second thread while the calling thread stays in an event loop until it has
 * ended. The first loop holds back user input. After 300 ms a mark covers the window or, with a
 * progress that asks for neither giving up nor a tab, WorkDialog opens. The worker posts `end` to
 * the calling thread, which sets `ended` and quits the loop or ends the dialog. The worker is
 * joined before the return, because it refers to local variables.
 */
#include "ui/widgets/KWLongWork.h"

#include <memory>
#include <thread>

#include <QApplication>
#include <QEventLoop>
#include <QPointer>
#include <QPushButton>
#include <QThread>
#include <QTimer>

#include "base/KWProgress.h"
#include "base/KWWaiting.h"
#include "ui/widgets/Attendance.h"
#include "ui/widgets/KWBusyMark.h"
#include "ui/widgets/KWProgressDialog.h"

namespace {

class WorkDialog : public KWProgressDialog {
public:
    WorkDialog(const QString &text, KWProgress *progress, QWidget *parent)
        : KWProgressDialog(parent, text)
        , m_progress(progress)
        , m_stop(addStopButton())
    {
        connect(m_stop, &QPushButton::clicked, this, [this] { stopWork(); });
        // The worker cannot touch widgets, so the counts are fetched from the progress ten times a
        // second.
        connect(&m_timer, &QTimer::timeout, this, [this] {
            setTotal(m_progress->total);
            setProgress(m_progress->done);
        });
        m_timer.start(100);
    }
    void end()
    {
        // Set first: isWorking() must be false by the time accept() closes the dialog.
        m_ended = true;
        accept();
    }

protected:
    bool isWorking() const override { return !m_ended; }
    void stopWork() override
    {
        // A request only: the work has to look at `stopped` and return by itself. The dialog stays
        // until end().
        m_progress->stopped = true;
        m_stop->setEnabled(false);
        setText(QStringLiteral("正在停止……"));
    }

private:
    KWProgress *m_progress;
    QPushButton *m_stop;
    QTimer m_timer;
    bool m_ended = false;
};

} // namespace

void doLongWork(QWidget *window, const QString &text, const std::function<void()> &work, KWProgress *progress)
{
    const int unnoticedMs = 300;
    auto waiting = std::make_unique<KWWaiting>();
    const QPointer<QWidget> before = QApplication::activeModalWidget();
    window = dialogParent(window);
    const bool canGiveUp = progress && progress->giveUp, inTab = progress && progress->inTab,
               inDialog = progress && !canGiveUp && !inTab;
    QEventLoop loop;
    QPointer<WorkDialog> dialog;
    bool ended = false;
    QPointer<KWBusyMark> mark;
    // None has it while a question closes whose answer began the work; the window still knows who had it.
    QWidget *const now = QApplication::focusWidget();
    QPointer<QWidget> focus(now || !window ? now : window->window()->focusWidget());
    const auto uncover = [&] {
        delete mark;
        waiting.reset();
        if (focus && focus->isVisible()) // else he types in another tab by now
            focus->setFocus();
        // Makes a second call harmless: uncover() may run in `end` and again before the return.
        focus = nullptr;
    };
    const int level = QThread::currentThread()->loopLevel();
    const auto end = [&] {
        // Runs on the calling thread through its event queue, so `ended` needs no lock.
        ended = true;
        // Another tab's work, which began later, may go on for long before this returns.
        if (QThread::currentThread()->loopLevel() > level + 1) {
            comeBack();
            uncover();
        }
        loop.quit();
        if (dialog)
            dialog->end();
    };
    std::thread worker([&] {
        // An exception that leaves `work` here ends the program, as with any std::thread.
        work();
        QMetaObject::invokeMethod(&loop, end, Qt::QueuedConnection);
    });
    QTimer::singleShot(unnoticedMs, &loop, [&, window = QPointer<QWidget>(window)] {
        if (ended || !window || isUnattended(window))
            return;
        if (inDialog)
            return loop.quit();
        mark = new KWBusyMark(text, window);
        mark->setCancelVisible(canGiveUp || inTab);
        mark->setGeometry(window->rect());
        mark->show();
        mark->holdInput(!canGiveUp, before);
        if (canGiveUp) {
            mark->setFocus();
            QObject::connect(mark, &KWBusyMark::cancelBtnClicked, &loop, progress->giveUp);
        } else {
            mark->letLeave();
        }
        if (inTab)
            QObject::connect(mark, &KWBusyMark::cancelBtnClicked, &loop, [=] { progress->stopped = true; });
        loop.quit(); // and on, with the user: a click on the mark must not reach the window afterwards
    });
    loop.exec(QEventLoop::ExcludeUserInputEvents);
    if (mark && !window->isWindow()) // who has another tab before him goes on
        waiting = std::make_unique<KWWaiting>(window);
    while (!ended && !inDialog)
        loop.exec();
    // Reached with unfinished work just for inDialog, which implies that progress is not null.
    if (!ended) {
        WorkDialog shown(text, progress, window);
        dialog = &shown;
        shown.exec();
        if (!ended) // its window has been closed
            progress->stopped = true;
    }
    // If the dialog was closed early, this waits, without handling events, until the work returns.
    worker.join();
    uncover();
}
