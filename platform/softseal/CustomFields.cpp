#include "platform/softseal/CustomFields.h"

#include <QHash>
#include <QMutex>

static QMutex mutex;
static QHash<QByteArray, QByteArray> fields;

QByteArray customField(const QByteArray &name)
{
    const QMutexLocker lock(&mutex);
    return fields.value(name);
}

void setCustomField(const QByteArray &name, const QByteArray &value)
{
    const QMutexLocker lock(&mutex);
    fields.insert(name, value);
}
