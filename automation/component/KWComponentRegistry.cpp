/*
 * Stores each registered component class as a JSON file and finds classes again by name or id.
 * add() and remove() work on one folder, chosen by s_forUser and by where the program or library
 * is installed; find() goes through all data folders and ignores s_forUser. setUser() therefore
 * has to come before the add() or remove() that it is meant for, and it holds for the rest of the
 * process.
 */
#include "automation/component/KWComponentRegistry.h"

#include <dlfcn.h>

#include <QDir>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QStandardPaths>
#include <QUuid>

#include "base/KWFile.h"
#include "base/KWPaths.h"

static bool s_forUser = false;

static const QString place = QStringLiteral("/quorelreader/components");

void KWComponentRegistry::setUser(const QString &who)
{
    if (who.compare(QLatin1String("user"), Qt::CaseInsensitive) == 0)
        s_forUser = true;
}

// A class has one file, named by its id, in a folder that all programs look through.
static QString folderFor(const KWComponentRecord &record)
{
    if (s_forUser)
        return QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + place;
    // A record names a program or a library and leaves the other empty, so joining them gives the
    // one path. With the prefix /opt/x the folder is /opt/x/share/quorelreader/components.
    const QString prefix = installPrefix(record.program + record.library);
    return (prefix.isEmpty() ? QStringLiteral("/usr/local") : prefix) + QStringLiteral("/share") + place;
}

static QString fileOf(const KWComponentRecord &record)
{
    // Parsing the id and writing it out again gives one spelling, so an id in capitals leads to
    // the same file as one in small letters. An id that cannot be parsed gives an empty path, on
    // which add() and remove() return false.
    const QUuid id(record.classId);
    return id.isNull() ? QString()
                       : folderFor(record) + QLatin1Char('/') + id.toString() + QStringLiteral(".json");
}

static KWComponentRecord read(const QFileInfo &info)
{
    QFile file(info.filePath());
    // An empty record has no names and no valid id, so find() passes over a file that cannot be
    // read.
    if (!file.open(QIODevice::ReadOnly))
        return {};
    const QJsonObject stored = QJsonDocument::fromJson(file.readAll()).object();
    const auto text = [&](const char *key) { return stored.value(QLatin1String(key)).toString(); };
    // Relative paths count from the record's own folder: in /opt/x/share/quorelreader/components,
    // "../../../bin/viewer" becomes /opt/x/bin/viewer. An empty entry must stay empty, or it would
    // turn into the folder itself and pass for an existing program.
    const auto path = [&](const char *key) {
        return text(key).isEmpty() ? QString() : QDir::cleanPath(info.dir().absoluteFilePath(text(key)));
    };
    return { text("classId"), stored.value(QLatin1String("names")).toVariant().toStringList(), text("text"),
        path("program"), path("library") };
}

bool KWComponentRegistry::add(const KWComponentRecord &record)
{
    const QString path = fileOf(record);
    const QDir folder = QFileInfo(path).dir();
    if (path.isEmpty() || !folder.mkpath(QStringLiteral(".")))
        return false;
    // What is put together for packages moves to its place later, with this file.
    const auto stored = [&](const QString &file) {
        // Paths within an installation are stored relative to the record, so both can move
        // together. A user's record lies outside the installation and keeps the path as given.
        return s_forUser || installPrefix(file).isEmpty() ? file : folder.relativeFilePath(file);
    };
    const QJsonObject object{ { "classId", record.classId },
        { "names", QJsonArray::fromStringList(record.names) }, { "text", record.text },
        { "program", stored(record.program) }, { "library", stored(record.library) } };
    return replaceFile(path, QJsonDocument(object).toJson());
}

bool KWComponentRegistry::remove(const KWComponentRecord &record)
{
    const QString path = fileOf(record);
    return !path.isEmpty() && (!QFile::exists(path) || QFile::remove(path));
}

// Where classes may be registered: for the user, by the installation that this library is of, and by others.
static QStringList dataFolders()
{
    QStringList folders = QStandardPaths::standardLocations(QStandardPaths::GenericDataLocation);
    Dl_info library;
    // The address of a variable defined here leads dladdr() to the library that contains this
    // code.
    const QString prefix = dladdr(&place, &library) ? installPrefix(QFile::decodeName(library.dli_fname))
                                                    : QString();
    if (!prefix.isEmpty())
        folders.insert(1, prefix + QStringLiteral("/share"));
    return folders;
}

KWComponentRecord KWComponentRegistry::find(const QString &nameOrClassId)
{
    // A text that is no id gives a null id and is then compared with the names, exactly and with
    // regard to case.
    const QUuid id(nameOrClassId);
    for (const QString &data : dataFolders()) {
        const QDir folder(data + place);
        for (const QFileInfo &file :
            folder.entryInfoList({ QStringLiteral("*.json") }, QDir::Files, QDir::Name)) {
            const KWComponentRecord record = read(file);
            // A record whose program or library no longer exists is skipped, so that one in a
            // later folder can still be found.
            if ((id.isNull() ? record.names.contains(nameOrClassId) : QUuid(record.classId) == id)
                && QFile::exists(record.program + record.library)) // else its installation is gone
                return record;
        }
    }
    return {};
}
