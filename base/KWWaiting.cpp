#include "base/KWWaiting.h"

#include <algorithm>

#include <QElapsedTimer>
#include <QEventLoop>
#include <QObject>
#include <QTimer>
#include <QVector>

static QVector<const QObject *> s_waiting; // of the window's thread alone

bool waitsForWork(const QObject *who)
{
    if (!who || s_waiting.contains(nullptr))
        return !s_waiting.isEmpty();
    while (who && !s_waiting.contains(who))
        who = who->parent();
    return who;
}

KWWaiting::KWWaiting(const QObject *where)
    : m_where(where)
{
    s_waiting.append(where);
}

KWWaiting::~KWWaiting() { s_waiting.removeOne(m_where); }

static QVector<const KWHolding *> s_holding; // of the window's thread, too

KWHolding::KWHolding(const std::function<bool()> &isHeld, const std::function<void()> &comeBack)
    : isHeld(isHeld)
    , comeBack(comeBack)
{
    s_holding.append(this);
}

KWHolding::~KWHolding() { s_holding.removeOne(this); }

void comeBack()
{
    for (const KWHolding *each : qAsConst(s_holding))
        each->comeBack();
}

void awaitHeld()
{
    const int lookEvery = 10, unnoticed = 300; // milliseconds; until then what the user does waits, too
    QElapsedTimer since;
    since.start();
    while (std::any_of(
        s_holding.begin(), s_holding.end(), [](const KWHolding *each) { return each->isHeld(); })) {
        QEventLoop loop;
        QTimer::singleShot(lookEvery, &loop, &QEventLoop::quit);
        loop.exec(since.elapsed() < unnoticed ? QEventLoop::ExcludeUserInputEvents : QEventLoop::AllEvents);
    }
    comeBack();
}
