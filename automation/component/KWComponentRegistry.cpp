#include "automation/component/KWComponentRegistry.h"

#include <QDir>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QStandardPaths>
#include <QUuid>

#include "base/KWFile.h"

// One file a class, named by its id; the same folder for every program.
static QString folder()
{
    return QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation)
        + QStringLiteral("/quorelreader/components");
}

static QString fileOf(const QString &classId)
{
    const QUuid id(classId);
    return id.isNull() ? QString() : folder() + QLatin1Char('/') + id.toString() + QStringLiteral(".json");
}

static KWComponentRecord read(const QString &path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return {};
    const QJsonObject stored = QJsonDocument::fromJson(file.readAll()).object();
    const auto text = [&](const char *key) { return stored.value(QLatin1String(key)).toString(); };
    return { text("classId"), stored.value(QLatin1String("names")).toVariant().toStringList(), text("text"),
        text("program"), text("library") };
}

bool KWComponentRegistry::add(const KWComponentRecord &record)
{
    const QString path = fileOf(record.classId);
    if (path.isEmpty() || !QDir().mkpath(folder()))
        return false;
    const QJsonObject stored{ { "classId", record.classId },
        { "names", QJsonArray::fromStringList(record.names) }, { "text", record.text },
        { "program", record.program }, { "library", record.library } };
    return replaceFile(path, QJsonDocument(stored).toJson());
}

bool KWComponentRegistry::remove(const QString &classId)
{
    const QString path = fileOf(classId);
    return !path.isEmpty() && (!QFile::exists(path) || QFile::remove(path));
}

KWComponentRecord KWComponentRegistry::find(const QString &nameOrClassId)
{
    const QString path = fileOf(nameOrClassId);
    if (!path.isEmpty())
        return read(path);
    const QDir files(folder());
    for (const QString &name : files.entryList({ QStringLiteral("*.json") }, QDir::Files, QDir::Name)) {
        const KWComponentRecord record = read(files.filePath(name));
        if (record.names.contains(nameOrClassId))
            return record;
    }
    return {};
}
