/*
 * Keeps the settings that hold for the whole process: a file type and a table of named fields. The
 * file type is atomic and the table stands behind one mutex, so calls from several threads don't
 * disturb each other.
 */
#include "platform/oes/Settings.h"

#include <atomic>

#include <QHash>
#include <QMutex>

#include "platform/oes/Exports.h"
#include "platform/softseal/SoftSeal.h"

static std::atomic<int> fileType{ 0 };
static QMutex mutex;
static QHash<QByteArray, QByteArray> fields;

bool forPdf()
{
    const int pdf = 4;
    return fileType == pdf;
}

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

int OES_SetCustomField(const char *name, const char *value)
{
    if (!name || !*name)
        return SoftBadArgument;
    // A null value is stored as an empty one, which reads back like a field never set.
    setCustomField(name, value);
    return SoftOk;
}

int OES_GetCustomField(const char *name, OES_TEXT(value)) { return GIVE(value, customField(name)); }

int OES_SetSoftType(const char *type) { return OES_SetCustomField("SoftType", type); }

int OES_SetFileType(int kind)
{
    fileType = kind;
    return SoftOk;
}
