#include "ui/widgets/Composed.h"

#include <QApplication>
#include <QInputMethod>
#include <QInputMethodEvent>
#include <QPointer>
#include <QWidget>

namespace {

struct Held {
    QPointer<QWidget> field;
    QString text;
} held;

class ComposingWatch : public QObject {
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject *watched, QEvent *event) override
    {
        switch (event->type()) {
        case QEvent::InputMethod:
            if (watched->isWidgetType())
                held = { static_cast<QWidget *>(watched),
                    static_cast<QInputMethodEvent *>(event)->preeditString() };
            break;
        case QEvent::Close:
            if (!watched->isWidgetType() || isPassing(static_cast<QWidget *>(watched)))
                break;
            [[fallthrough]];
        case QEvent::MouseButtonPress:
        case QEvent::Shortcut:
        case QEvent::FocusAboutToChange:
            takeComposed();
            break;
        default:
            break;
        }
        return false;
    }

private:
    // A tool tip closes by itself while he types.
    static bool isPassing(const QWidget *window)
    {
        return window->windowType() != Qt::Window && window->windowType() != Qt::Dialog;
    }
};

} // namespace

void watchComposing() { qApp->installEventFilter(new ComposingWatch(qApp)); }

bool isComposing() { return held.field && !held.text.isEmpty(); }

// Some input methods hand it over when they are asked to commit, some when they are reset, some never.
void takeComposed()
{
    static bool taking = false;
    if (taking || !isComposing())
        return;
    taking = true;
    QGuiApplication::inputMethod()->commit();
    if (isComposing())
        QGuiApplication::inputMethod()->reset();
    if (isComposing()) {
        QInputMethodEvent seen;
        seen.setCommitString(held.text);
        QCoreApplication::sendEvent(held.field, &seen);
    }
    held = {};
    taking = false;
}
