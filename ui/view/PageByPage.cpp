/*
 * Runs a caller's function over a list of pages on a second thread, while a nested event loop
 * keeps the window alive. read starts the thread and waitFor returns once it has ended, at once
 * for short work, else after showing a mark that can cancel. The shared Run carries the progress
 * and the stop flag between the thread, the loop and documentEnds, which blocks until the thread
 * is out.
 */
#include "ui/view/PageByPage.h"

#include <future>

#include <QEventLoop>
#include <QPointer>
#include <QTimer>

#include "base/KWProgress.h"
#include "document/IKWDocManager.h"
#include "ui/widgets/KWBusyMark.h"

static const int unnoticed = 20; // milliseconds

struct PageByPage::Run {
    KWProgress progress; // in pages
    QPointer<IKWDocument> document;
    std::future<void> done;

    bool isDone(int milliseconds) const
    {
        return done.wait_for(std::chrono::milliseconds(milliseconds)) == std::future_status::ready;
    }
    // The thread may be waiting for a page to be drawn.
    void hasten()
    {
        if (progress.stopped && document)
            document->breakOffDrawing(nullptr);
    }
};

PageByPage *PageByPage::of(IKWDocViewScene *view)
{
    auto *found = view->findChild<PageByPage *>(QString(), Qt::FindDirectChildrenOnly);
    if (!found)
        view->addLayer(found = new PageByPage(view));
    return found;
}

PageByPage::PageByPage(IKWDocViewScene *view)
    : ViewLayer(view)
{
}

// The thread must not outlast this object, so its end is awaited here as well.
PageByPage::~PageByPage() { documentEnds(); }

// The answer may have to wait for that of another document: whoever asks last is answered first.
bool PageByPage::isReading() const { return m_run && !m_run->isDone(0); }

void PageByPage::documentEnds()
{
    if (!m_run)
        return;
    // The flag is seen only between pages; a drawing may begin after one was broken off, so that
    // is repeated every 10 milliseconds.
    m_run->progress.stopped = true;
    while (!m_run->isDone(10))
        m_run->hasten();
}

PageByPage::Result PageByPage::read(
    const QVector<int> &pages, const QString &doing, const std::function<bool(int page)> &visit)
{
    if (isReading()) // a host asks while the user waits
        return Stopped;
    m_missedRelease = false;
    const auto run = std::make_shared<Run>();
    run->document = document();
    // References are enough for the caller's arguments, since waitFor does not return before the
    // thread is done.
    run->done = std::async(std::launch::async, [progress = &run->progress, &pages, &visit] {
        watchProgress(progress);
        for (int page : pages) {
            // A visit that answers false ends the loop but sets no stop flag: read still answers
            // Done.
            if (progress->stopped || !visit(page))
                break;
            ++progress->done;
        }
        watchProgress(nullptr);
    });
    // waitFor has to be asked first: after its false this object is gone, and document() must not
    // be called.
    if (!waitFor(run, doing, pages.size()) || !run->document || document() != run->document)
        return Gone;
    return run->progress.stopped ? Stopped : Done;
}

bool PageByPage::waitFor(const std::shared_ptr<Run> &run, const QString &doing, int pages)
{
    if (run->isDone(unnoticed))
        return true;
    const QPointer<PageByPage> alive(this);
    m_run = run;
    QEventLoop loop;
    QPointer<KWBusyMark> mark = new KWBusyMark(QString(), view());
    connect(mark, &KWBusyMark::cancelBtnClicked, &loop, [run] { run->progress.stopped = true; });
    mark->setGeometry(view()->rect());
    mark->hide();
    mark->holdInput(true); // and lets nobody leave: elsewhere he could close the document
    int looks = 0;
    bool missedRelease = false;
    QTimer timer;
    connect(&timer, &QTimer::timeout, &loop, [&] {
        if (run->isDone(0) || !mark) {
            missedRelease |= mark && mark->missedRelease();
            delete mark; // the loop may have to wait for another one within it
            return loop.quit();
        }
        run->hasten();
        mark->setText(pages == 1
                ? doing
                : QStringLiteral("%1：第 %2 页，共 %3 页").arg(doing).arg(run->progress.done).arg(pages));
        // Shown from the sixth look on, after some 180 milliseconds, so that shorter readings do
        // not flicker.
        mark->setVisible(++looks > 5);
    });
    timer.start(30);
    loop.exec();
    delete mark;
    // Whatever ended the loop, the thread may still be using the caller's pages and visit.
    run->done.wait();
    if (!alive)
        return false;
    m_missedRelease = missedRelease;
    // A reading begun within the loop may have put its own run here.
    if (m_run == run)
        m_run.reset();
    return true;
}
