/*
 * Opens an OFD package as a zip, checks its parts against the schema, and reads or replaces
 * entries. m_package carries the state: without an open package the other calls do nothing and
 * answer false or empty. writeEntry puts data into the open package, and savePackage or
 * savePackageAs then saves it.
 */
#include "document/ofd/KWDocComplianceCheck_Ofd.h"

#include "document/model/KWEngine.h"
#include "document/ofd/KWPartSchema.h"

using Report = std::function<void(QString, QString, QString, QString, int)>;

KWDocComplianceCheck_Ofd::~KWDocComplianceCheck_Ofd() { KWDocComplianceCheck_Ofd::closePackage(); }

bool KWDocComplianceCheck_Ofd::openPackage(const QString &path)
{
    // The same path keeps the open package and does not open the file anew. After a failed open
    // m_package is null, so the same path is tried again.
    if (m_package && path == m_path)
        return true;
    closePackage();
    m_path = path;
    m_package = kwEngine()->zip_open(path.toUtf8().constData());
    return m_package != nullptr;
}

bool KWDocComplianceCheck_Ofd::savePackage()
{
    return m_package && kwEngine()->save_zip(m_package) == KWPW_OK;
}

bool KWDocComplianceCheck_Ofd::savePackageAs(const QString &path)
{
    return m_package && kwEngine()->save_zip_as(m_package, path.toUtf8().constData()) == KWPW_OK;
}

bool KWDocComplianceCheck_Ofd::closePackage()
{
    if (!m_package)
        return false;
    kwEngine()->zip_close(m_package);
    m_package = nullptr;
    return true;
}

static int check(const char *data, int length, const char *root, const char *entry, void *user)
{
    const Report &report = *static_cast<const Report *>(user);
    const auto tell = [&](const KWPartFault &fault) {
        report(QString::fromUtf8(entry), QString::fromUtf8(root), fault.element, fault.text, fault.line);
    };
    // fromRawData does not copy, so the bytes must not be kept beyond this call. The result is
    // turned round: 1 for a part with a fault, 0 for a good one.
    return !checkPart(QByteArray::fromRawData(data, length), root != nullptr, tell);
}

void KWDocComplianceCheck_Ofd::checkSchema(const Report &report, int)
{
    // An empty report would throw when called, hence the test. The cast only fits the void
    // pointer; check() makes it const again.
    if (m_package && report)
        kwEngine()->zip_check_schema(m_package, check, const_cast<Report *>(&report));
}

QByteArray KWDocComplianceCheck_Ofd::readEntry(const QString &name)
{
    int length = 0;
    const void *data = m_package ? kwEngine()->zip_read_entry(m_package, name.toUtf8().constData(), &length)
                                 : nullptr;
    // Copied out of the engine's memory. A missing entry and an empty one look the same to the
    // caller.
    return data && length > 0 ? QByteArray(static_cast<const char *>(data), length) : QByteArray();
}

bool KWDocComplianceCheck_Ofd::writeEntry(const QString &name, const QByteArray &data)
{
    return m_package
        && kwEngine()->zip_put_entry(m_package, name.toUtf8().constData(), data.constData(), data.size())
        == KWPW_OK;
}
