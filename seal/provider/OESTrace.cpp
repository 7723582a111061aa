/*
 * Puts the source file's base name, the operation and the line before a message and hands it to
 * the host's log; without a host the message is dropped.
 */
#include "seal/provider/OESTrace.h"

#include <QFileInfo>

#include "base/platform/PlatformHost.h"
#include "base/platform/PluginManager.h"

void writeTrace(const char *operation, const std::string &message, const char *file, int line)
{
    // The message is appended after the placeholders are filled, so a "%1" inside it stays as it
    // is.
    if (PluginManager *host = getHost())
        host->writeLog(QStringLiteral("[%1:OESProvider::%2:%3]")
                           .arg(QFileInfo(QString::fromUtf8(file)).baseName(), QLatin1String(operation))
                           .arg(line)
            + QString::fromStdString(message));
}
