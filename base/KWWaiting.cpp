#include "base/KWWaiting.h"

#include <algorithm>

#include <QObject>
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
