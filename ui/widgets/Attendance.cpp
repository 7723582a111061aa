/*
 * Decides whether anybody can see a message, and keeps its text for the host when nobody can or
 * when the host is calling. The text lies in a property of the outermost widget, where
 * lastUnheard() reads it. A HostCall puts its object into the state behind called() for as long as
 * it lives; the other functions go by that state to tell a host's call from a user's doing.
 */
#include "ui/widgets/Attendance.h"

#include <QApplication>
#include <QThread>
#include <QVariant>

#include "base/KWLog.h"
#include "base/KWWaiting.h"

static const char unheard[] = "unheard"; // a property of the object's window

static HostCall::Called &called()
{
    static HostCall::Called current;
    return current;
}

// A nested loop counts one more: while a call begun at level 1 runs a dialog, the user's clicks
// arrive at level 2, and isHostCalling() is false for them.
static int loopLevel() { return QThread::currentThread()->loopLevel(); }

static const QWidget *rootOf(const QWidget *widget)
{
    // Goes on past dialogs, where window() would stop, up to the widget that owns them all.
    while (widget && widget->parentWidget())
        widget = widget->parentWidget();
    return widget;
}

bool isUnattended(const QWidget *widget)
{
    const QWidget *root = rootOf(widget);
    if (!root)
        return false;
    const QVariant seen = root->property("seen"); // what lies in another program's window knows that
    return root->testAttribute(Qt::WA_DontShowOnScreen) || (seen.isValid() && !seen.toBool());
}

bool goesUnheard(const QWidget *asker, const QString &text)
{
    const bool unheard = isUnattended(asker);
    if (unheard)
        KW_INFO(KWLogCommand, QStringLiteral("nobody was there to read: %1").arg(text));
    if (unheard || isHostCalling())
        tellHost(asker, text);
    return unheard;
}

void tellHost(const QWidget *teller, const QString &text)
{
    if (auto *root = const_cast<QWidget *>(rootOf(teller)))
        root->setProperty(unheard, text);
}

// Reads the object itself, not its root, so it must be given the outermost widget.
QString lastUnheard(const QWidget *object) { return object->property(unheard).toString(); }

HostCall::HostCall(QWidget *object)
    : m_before(called())
{
    awaitHeld();
    called() = { object, loopLevel(), &m_after };
    object->setProperty(unheard, QVariant());
}

HostCall::~HostCall()
{
    // First the state before, then the functions in the order they came: they must no longer count
    // as part of this call.
    called() = m_before;
    for (const auto &next : qAsConst(m_after))
        next();
}

QWidget *dialogParent(QWidget *asker)
{
    const QWidget *window = asker ? asker->window() : nullptr;
    for (QWidget *each : QApplication::topLevelWidgets()) {
        if (window && each != window && each->isFullScreen() && each->isVisible() && each->parentWidget()
            && each->parentWidget()->window() == window)
            return each;
    }
    return asker;
}

// Only within a host's call: outside one, `after` is null.
void afterHostCall(const std::function<void()> &next) { called().after->append(next); }

// What happens while the call waits may be the doing of another object's user.
bool isHostCalling() { return called().object && called().loopLevel == loopLevel(); }

QWidget *windowInFront()
{
    if (isHostCalling())
        return called().object;
    if (QWidget *modal = QApplication::activeModalWidget())
        return modal;
    if (QWidget *active = QApplication::activeWindow())
        return active;
    // The user may look at another program meanwhile. Windows that nobody sees are asked last.
    QWidget *unseen = nullptr;
    for (QWidget *window : QApplication::topLevelWidgets()) {
        if (!window->isVisible() || window->windowType() != Qt::Window)
            continue;
        if (!isUnattended(window))
            return window;
        unseen = window;
    }
    return unseen;
}
