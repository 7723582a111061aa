#include "ui/view/KWDocViewSearch.h"

#include <future>

#include <QApplication>
#include <QEventLoop>
#include <QPointer>
#include <QTimer>

#include "document/IKWDocTextManager.h"
#include "ui/widgets/KWBusyMark.h"

static const int unnoticed = 40; // milliseconds

struct KWDocViewSearch::Run {
    QVector<int> pages; // in the order of reading
    std::atomic<int> read{ 0 };
    std::atomic<bool> stop{ false };
    QList<stTextChars> hits; // of the last page read
    std::future<void> done;

    bool isDone(int milliseconds) const
    {
        return done.wait_for(std::chrono::milliseconds(milliseconds)) == std::future_status::ready;
    }
};

KWDocViewSearch::KWDocViewSearch(IKWDocViewScene *view)
    : ViewLayer(view)
{
}

KWDocViewSearch::~KWDocViewSearch() { documentEnds(); }

void KWDocViewSearch::documentEnds()
{
    if (m_run) {
        m_run->stop = true;
        m_run->done.wait();
    }
    startOver();
}

void KWDocViewSearch::startOver()
{
    m_text.clear();
    m_page = m_hit = 0;
    m_hits.clear();
}

KWDocViewSearch::Result KWDocViewSearch::find(
    const QString &text, bool wholeWord, bool caseSensitive, bool backward)
{
    IKWDocTextManager *manager = document() ? document()->textManager() : nullptr;
    if (!manager)
        return NoDocument;
    if (m_run || text.isEmpty()) // a host asks while the user waits
        return NotFound;
    const int step = backward ? -1 : 1, count = document()->pageCount();
    const bool further = text == m_text && wholeWord == m_wholeWord && caseSensitive == m_caseSensitive;
    if (further && m_page > 0 && m_hit + step >= 0 && m_hit + step < m_hits.size()) {
        m_hit += step;
        return Found;
    }

    auto run = std::make_shared<Run>();
    const int farEnd = backward ? count : 1;
    const int start = !further ? view()->firstVisiblePage() : m_page > 0 ? m_page + step : farEnd;
    for (int page = start; page >= 1 && page <= count; page += step)
        run->pages.append(page);
    for (int page = farEnd; !further && page != start; page += step) // it may stand before the page shown
        run->pages.append(page);
    run->done = std::async(std::launch::async, [=] {
        for (int page : run->pages) {
            run->hits = manager->searchPage(page, text, wholeWord, caseSensitive);
            ++run->read;
            if (run->stop || !run->hits.isEmpty())
                return;
        }
    });
    if (!waitFor(run) || !document())
        return NoDocument;
    if (run->stop)
        return Stopped;
    if (run->hits.isEmpty()) {
        m_page = 0;
        return further ? AtTheEnd : NotFound;
    }
    m_text = text;
    m_wholeWord = wholeWord;
    m_caseSensitive = caseSensitive;
    m_hits = run->hits;
    m_page = run->pages[run->read - 1];
    m_hit = backward ? m_hits.size() - 1 : 0;
    return Found;
}

bool KWDocViewSearch::waitFor(const std::shared_ptr<Run> &run)
{
    if (run->isDone(unnoticed))
        return true;
    const QPointer<KWDocViewSearch> alive(this);
    m_run = run;
    QEventLoop loop;
    QPointer<KWBusyMark> mark = new KWBusyMark(QString(), view());
    connect(mark, &KWBusyMark::cancelBtnClicked, &loop, [run] { run->stop = true; });
    mark->setGeometry(view()->rect());
    mark->hide();
    m_mark = mark;
    int looks = 0;
    QTimer timer;
    connect(&timer, &QTimer::timeout, &loop, [&] {
        if (run->isDone(0) || !mark)
            return loop.quit();
        mark->setText(QStringLiteral("正在查找：第 %1 页，共 %2 页").arg(run->read).arg(run->pages.size()));
        mark->setVisible(++looks > 5);
    });
    timer.start(30);
    qApp->installEventFilter(this);
    loop.exec();
    run->done.wait();
    if (!alive)
        return false;
    qApp->removeEventFilter(this);
    delete mark;
    m_mark = nullptr;
    m_run.reset();
    return true;
}

// Until the search has ended, the user can only stop it: what he does elsewhere could close the document.
bool KWDocViewSearch::eventFilter(QObject *watched, QEvent *event)
{
    switch (event->type()) {
    case QEvent::KeyPress:
        if (static_cast<QKeyEvent *>(event)->key() == Qt::Key_Escape)
            m_run->stop = true;
        return true;
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonRelease:
    case QEvent::MouseButtonDblClick: {
        const auto *widget = qobject_cast<QWidget *>(watched);
        return widget && widget != m_mark && !m_mark->isAncestorOf(widget);
    }
    case QEvent::Close:
        event->ignore();
        return true;
    case QEvent::Shortcut:
    case QEvent::ShortcutOverride:
    case QEvent::KeyRelease:
    case QEvent::Wheel:
        return true;
    default:
        return false;
    }
}
