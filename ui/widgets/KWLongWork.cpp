#include "ui/widgets/KWLongWork.h"

#include <thread>

#include <QEventLoop>
#include <QPointer>
#include <QTimer>

#include "ui/widgets/KWBusyMark.h"

void doLongWork(QWidget *window, const QString &text, const std::function<void()> &work)
{
    const int unnoticedMs = 300;
    QEventLoop loop;
    std::thread worker([&] {
        work();
        QMetaObject::invokeMethod(&loop, &QEventLoop::quit, Qt::QueuedConnection);
    });
    QPointer<KWBusyMark> mark;
    QTimer::singleShot(unnoticedMs, &loop, [&mark, &text, window = QPointer<QWidget>(window)] {
        if (!window)
            return;
        mark = new KWBusyMark(text, window);
        mark->setCancelVisible(false);
        mark->setGeometry(window->rect());
        mark->show();
    });
    loop.exec(QEventLoop::ExcludeUserInputEvents);
    worker.join();
    delete mark;
}
