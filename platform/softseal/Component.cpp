#include "platform/softseal/Component.h"

#include <QFileInfo>
#include <QProcess>

#include "base/CJsonObject.h"
#include "base/KWPaths.h"
#include "platform/softseal/ErrorText.h"
#include "platform/softseal/Keys.h"

int runComponent(const QByteArray &program, const QByteArray &request, QByteArray *reply)
{
    static const QStringList components{ QStringLiteral("ySealCrossPageSet"), QStringLiteral("yUserLogin"),
        QStringLiteral("yHandwriting"), QStringLiteral("PagewellPrinter") };
    const QString name = QFileInfo(QString::fromUtf8(program).replace('\\', '/'))
                             .completeBaseName(); // callers may name a path
    if (!components.contains(name))
        return SoftUnsupported;
    const QByteArray platform = qgetenv("QT_QPA_PLATFORM");
    const QString service = getProgramPath(QStringLiteral("yPlatform"));
    if (service.isEmpty() || platform.startsWith("offscreen") || platform.startsWith("minimal"))
        return SoftWrongPin;
    QProcess process; // secrets go through its pipes alone
    process.start(service, { QStringLiteral("-run"), name });
    process.write(request);
    process.closeWriteChannel();
    process.waitForFinished(-1); // the user takes his time
    *reply = process.readAllStandardOutput();
    return process.exitStatus() == QProcess::NormalExit && process.exitCode() == 0 ? SoftOk : SoftWrongPin;
}

int readReply(QByteArray *reply, ComponentReply *out)
{
    neb::CJsonObject json;
    const bool readable = json.Parse(reply->toStdString());
    wipe(reply);
    if (!readable || json("Operation") != "Determine")
        return readable ? SoftCancelled : SoftWrongPin;
    const auto text = [&json](const char *key) { return QByteArray::fromStdString(json(key)); };
    out->subjectId = text("ID") + text("SubjectID"); // each window has its own words
    out->pin = text("Password") + text("PIN");
    out->picture = QByteArray::fromBase64(text("imageData"));
    out->widthMM = text("width").toInt();
    out->heightMM = text("height").toInt();
    return SoftOk;
}
