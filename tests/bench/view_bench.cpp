// How the page view keeps up with a reader: the first page, then 300 pages with the wheel held, a notch after
// the other at 60 frames a second; the memory that this takes, and the longest event. Beside it the time that
// drawing these pages takes alone, and that of a search through all of them.
// `view-bench [FILE]`; run it with QT_QPA_PLATFORM=offscreen or on a screen.
#include <QApplication>
#include <QElapsedTimer>
#include <QScrollBar>
#include <QTemporaryDir>
#include <QThread>
#include <QWheelEvent>

#include <algorithm>
#include <cstdio>

#include "document/IKWDocManager.h"
#include "document/IKWDocument.h"
#include "tests/document/sample_files.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/window/SharedLayers.h"

namespace {

// Writes a PDF file of 300 pages with 36 lines each into the folder and returns its path. The page
// and line numbers are part of the text, so no two lines are alike. The folder has to outlive the
// document that is opened from it.
QString book(const QString &folder)
{
    QStringList pages;
    for (int page = 1; page <= 300; ++page) {
        QString text;
        for (int line = 0; line < 36; ++line)
            text += QString("Page %1, line %2: the quick brown fox jumps over the lazy dog near the bank\n")
                        .arg(page)
                        .arg(line);
        pages << text;
    }
    QFile file(folder + "/book.pdf");
    file.open(QIODevice::WriteOnly);
    file.write(pdfOf(pages));
    return file.fileName();
}

// The page under the middle of the view has its ink, not only paper.
bool showsText(KWDocViewScene *view)
{
    // The strip is 400 by 60 and starts 100 from the left and the top of the viewport. Only a gray
    // below 60 counts, so paper and pale drawing do not pass for text, and an empty picture gives
    // false.
    const QImage seen = view->viewport()->grab(QRect(100, 100, 400, 60)).toImage();
    for (int y = 0; y < seen.height(); ++y)
        for (int x = 0; x < seen.width(); ++x)
            if (qGray(seen.pixel(x, y)) < 60)
                return true;
    return false;
}

double milliseconds(const QElapsedTimer &time) { return time.nsecsElapsed() / 1e6; }

int residentMegabytes()
{
    QFile file("/proc/self/statm");
    file.open(QIODevice::ReadOnly);
    // The second number of statm is the count of resident pages, and 256 pages of 4 KB make 1 MB:
    // 51200 pages give 200. Where the file cannot be read, value(1) is empty and the result is 0.
    return file.readAll().split(' ').value(1).toInt() / 256; // pages of 4 KB
}

// Tells how long single events take.
class Application : public QApplication {
public:
    using QApplication::QApplication;

    // An event can send others while it is handled, so the time of an outer event holds that of
    // the inner ones. The outer one ends later and then takes over `longest` and `kind`.
    bool notify(QObject *receiver, QEvent *event) override
    {
        QElapsedTimer time;
        time.start();
        const bool done = QApplication::notify(receiver, event);
        if (milliseconds(time) > longest) {
            longest = milliseconds(time);
            kind = event->type();
        }
        return done;
    }

    double longest = 0;
    int kind = 0;
};

} // namespace

int main(int argc, char **argv)
{
    Application application(argc, argv);
    QTemporaryDir folder;
    const QString path = argc > 1 ? application.arguments()[1] : book(folder.path());
    void *library = nullptr;
    KW_CreateDocInstane(&library, nullptr);
    auto *manager = static_cast<IKWDocManager *>(library);

    QElapsedTimer time;
    time.start();
    IKWDocument *document = manager->open(path, nullptr);
    if (!document)
        return 1;
    KWDocViewScene view(nullptr, nullptr);
    addSharedLayers(&view);
    view.resize(1280, 900);
    view.setDocument(document);
    view.setZoomMode(1);
    view.renderVisiblePages();
    view.show();
    while (!showsText(&view) && time.elapsed() < 10000)
        application.processEvents(QEventLoop::WaitForMoreEvents, 5);
    printf("first page of %d: %.0f ms\n", document->pageCount(), milliseconds(time));

    const int before = residentMegabytes();
    // Opening and the first page must not count as the longest event. `kind` can stay, since the
    // next event writes both.
    application.longest = 0;
    QVector<double> frames;
    QElapsedTimer run;
    run.start();
    while (view.verticalScrollBar()->value() < view.verticalScrollBar()->maximum() && frames.size() < 5000) {
        time.restart();
        const QPointF place = view.viewport()->rect().center();
        QWheelEvent turn(place, view.viewport()->mapToGlobal(place.toPoint()), QPoint(), QPoint(0, -600),
            Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase, false);
        // sendEvent() delivers at once, through Application::notify(), and processEvents() then
        // runs posted work such as repaints, so the time of a frame holds both. The rest of 16.6
        // ms is slept: after a frame of 4.6 ms that is 12000 microseconds, after one of 20 ms
        // nothing.
        QApplication::sendEvent(view.viewport(), &turn);
        application.processEvents();
        frames.append(milliseconds(time));
        QThread::usleep(ulong(qMax(0.0, 16.6 - frames.last()) * 1000));
    }
    const double length = milliseconds(run);
    // Once sorted, the frames give their ranks by index: of 300 frames, number 150 is the middle
    // one, 297 the bound for 99 of 100, and the last is the longest.
    std::sort(frames.begin(), frames.end());
    printf("scrolling: %d frames in %.0f ms; a frame takes %.1f ms, 99 of 100 below %.1f, the longest %.1f\n",
        frames.size(), length, frames[frames.size() / 2], frames[frames.size() * 99 / 100], frames.last());

    const int after = residentMegabytes();
    for (run.restart(); run.elapsed() < 1500;)
        application.processEvents(QEventLoop::WaitForMoreEvents, 50);
    printf("longest event: %.1f ms (type %d); memory: %d MB, %d a second later, %d before scrolling\n",
        application.longest, application.kind, after, residentMegabytes(), before);

    run.restart();
    view.findText("no page has this text", false, false, false);
    printf("searching all pages: %.0f ms\n", milliseconds(run));

    view.setDocument(nullptr);
    run.restart();
    for (int page = 1; page <= document->pageCount(); ++page)
        document->getPageImage(page, QRectF());
    printf("drawing these pages alone: %.0f ms\n", milliseconds(run));
    manager->close(document);
}
