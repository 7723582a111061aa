/*
 * Creates components inside the calling program from shared libraries, and registers those
 * libraries. kwLoadComponent looks the class up, loads its library and calls the factory function
 * exported there; kwRegisterLibrary writes or removes the record that this lookup reads.
 */
#include "automation/component/KWComponentLibrary.h"

#include <dlfcn.h>

#include <QFile>
#include <QFileInfo>
#include <QLibrary>

#include "automation/component/KWComponentClass.h"
#include "automation/component/KWComponentRegistry.h"

QObject *kwLoadComponent(const QString &nameOrClassId, QWidget *parent, QString *error)
{
    const KWComponentRecord record = KWComponentRegistry::find(nameOrClassId);
    // The destructor of QLibrary does not unload, so the code of the created object stays in
    // memory.
    QLibrary library(record.library);
    const auto create = record.library.isEmpty()
        ? nullptr
        : reinterpret_cast<QObject *(*)(QWidget *)>(library.resolve("kwCreateComponent"));
    if (create)
        return create(parent);
    if (error)
        *error = record.library.isEmpty() ? QStringLiteral("%1 is not registered").arg(nameOrClassId)
                                          : library.errorString();
    return nullptr;
}

bool kwRegisterLibrary(const QMetaObject &type, const QString &text, const QStringList &names)
{
    Dl_info library;
    // The address of the class's static meta-object lies in the library that defines the class, so
    // dladdr() gives that library's path.
    if (!dladdr(&type, &library))
        return false;
    const KWComponentRecord record{ KWComponentClass::of(type, {}).classId, names, text, {},
        QFileInfo(QFile::decodeName(library.dli_fname)).canonicalFilePath() };
    return text.isEmpty() ? KWComponentRegistry::remove(record) : KWComponentRegistry::add(record);
}
