#include "ui/view/PageByPage.h"

#include <atomic>
#include <future>

#include <QEventLoop>
#include <QPointer>
#include <QTimer>

#include "ui/widgets/KWBusyMark.h"

static const int unnoticed = 20; // milliseconds

struct PageByPage::Run {
    int count = 0;
    std::atomic<int> read{ 0 };
    std::atomic<bool> stop{ false };
    std::future<void> done;

    bool isDone(int milliseconds) const
    {
        return done.wait_for(std::chrono::milliseconds(milliseconds)) == std::future_status::ready;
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

PageByPage::~PageByPage() { documentEnds(); }

// The answer may have to wait for that of another document: whoever asks last is answered first.
bool PageByPage::isReading() const { return m_run && !m_run->isDone(0); }

void PageByPage::documentEnds()
{
    if (!m_run)
        return;
    m_run->stop = true;
    m_run->done.wait();
}

PageByPage::Result PageByPage::read(
    const QVector<int> &pages, const QString &doing, const std::function<bool(int page)> &visit)
{
    if (isReading()) // a host asks while the user waits
        return Stopped;
    m_missedRelease = false;
    const QPointer<IKWDocument> before = document();
    const auto run = std::make_shared<Run>();
    run->count = pages.size();
    run->done = std::async(std::launch::async, [run = run.get(), &pages, &visit] {
        for (int page : pages) {
            if (run->stop || !visit(page))
                return;
            ++run->read;
        }
    });
    if (!waitFor(run, doing) || !before || document() != before)
        return Gone;
    return run->stop ? Stopped : Done;
}

bool PageByPage::waitFor(const std::shared_ptr<Run> &run, const QString &doing)
{
    if (run->isDone(unnoticed))
        return true;
    const QPointer<PageByPage> alive(this);
    m_run = run;
    QEventLoop loop;
    QPointer<KWBusyMark> mark = new KWBusyMark(QString(), view());
    connect(mark, &KWBusyMark::cancelBtnClicked, &loop, [run] { run->stop = true; });
    mark->setGeometry(view()->rect());
    mark->hide();
    mark->holdInput(); // elsewhere he could close the document
    int looks = 0;
    bool missedRelease = false;
    QTimer timer;
    connect(&timer, &QTimer::timeout, &loop, [&] {
        if (run->isDone(0) || !mark) {
            missedRelease |= mark && mark->missedRelease();
            delete mark; // the loop may have to wait for another one within it
            return loop.quit();
        }
        mark->setText(run->count == 1
                ? doing
                : QStringLiteral("%1：第 %2 页，共 %3 页").arg(doing).arg(run->read).arg(run->count));
        mark->setVisible(++looks > 5);
    });
    timer.start(30);
    loop.exec();
    delete mark;
    run->done.wait();
    if (!alive)
        return false;
    m_missedRelease = missedRelease;
    if (m_run == run)
        m_run.reset();
    return true;
}
