#include "ui/widgets/KWLongWork.h"

#include <thread>

#include <QApplication>
#include <QEventLoop>
#include <QPointer>
#include <QTimer>

#include "ui/widgets/KWBusyMark.h"

namespace {

// While somebody may press the button of the mark, nothing else takes what the user does.
class OnlyMark : public QObject {
public:
    explicit OnlyMark(QWidget *mark)
        : QObject(mark)
        , m_mark(mark)
    {
        qApp->installEventFilter(this);
    }

protected:
    bool eventFilter(QObject *watched, QEvent *event) override
    {
        switch (event->type()) {
        case QEvent::MouseButtonPress:
        case QEvent::MouseButtonRelease:
        case QEvent::MouseButtonDblClick:
        case QEvent::MouseMove:
        case QEvent::Wheel:
        case QEvent::KeyPress:
        case QEvent::KeyRelease:
        case QEvent::Shortcut:
        case QEvent::ContextMenu:
        case QEvent::DragEnter:
        case QEvent::Close:
            break;
        default:
            return false;
        }
        auto *widget = qobject_cast<QWidget *>(watched);
        const bool onlyPassesOn = watched->isWindowType(); // to the widget in the window
        if (onlyPassesOn || widget == m_mark || (widget && m_mark->isAncestorOf(widget)))
            return false;
        event->ignore();
        return true;
    }

private:
    QWidget *m_mark;
};

} // namespace

void doLongWork(QWidget *window, const QString &text, const std::function<void()> &work,
    const std::function<void()> &giveUp)
{
    const int unnoticedMs = 300;
    QEventLoop loop;
    bool done = false;
    std::thread worker([&] {
        work();
        QMetaObject::invokeMethod(
            &loop,
            [&] {
                done = true;
                loop.quit();
            },
            Qt::QueuedConnection);
    });
    QPointer<KWBusyMark> mark;
    const QPointer<QWidget> focus(QApplication::focusWidget());
    QTimer::singleShot(unnoticedMs, &loop, [&, window = QPointer<QWidget>(window)] {
        if (!window)
            return;
        mark = new KWBusyMark(text, window);
        mark->setCancelVisible(bool(giveUp));
        mark->setGeometry(window->rect());
        mark->show();
        if (!giveUp)
            return;
        new OnlyMark(mark);
        mark->setFocus();
        QObject::connect(mark, &KWBusyMark::cancelBtnClicked, &loop, giveUp);
        loop.quit(); // and on, with the user
    });
    loop.exec(QEventLoop::ExcludeUserInputEvents);
    while (!done)
        loop.exec();
    worker.join();
    delete mark;
    if (focus)
        focus->setFocus();
}
