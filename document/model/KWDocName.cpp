#include "document/model/KWDocName.h"

#include <QFileInfo>

#include "base/KWText.h"

QString plainDocName(const QString &name)
{
    if (!isWebUrl(name) && QFileInfo::exists(name))
        return name;
    return withoutQueryItems(name, { QStringLiteral("docIndex"), QStringLiteral("docVersion") });
}

QString realDocName(const QString &name)
{
    if (isWebUrl(name))
        return name;
    const QString path = plainDocName(name), real = QFileInfo(path).canonicalFilePath();
    return real.isEmpty() ? name : real + name.mid(path.size());
}
