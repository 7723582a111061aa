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

// Takes a text out of JSON in place: a parser would leave copies of it behind. Empty without the key.
static QByteArray takeSecret(QByteArray *json, const char *key)
{
    QByteArray secret;
    const int name = json->indexOf('"' + QByteArray(key) + '"');
    int i = name < 0 ? json->size() : json->indexOf(':', name) + 1;
    while (i < json->size() && isspace(uchar(json->at(i))))
        ++i;
    if (i >= json->size() || json->at(i) != '"')
        return secret;
    secret.reserve(json->size()); // growing leaves copies, too
    for (++i; i < json->size() && json->at(i) != '"'; ++i) {
        if (json->at(i) == '\\' && i + 1 < json->size())
            (*json)[i++] = ' ';
        secret.append(json->at(i));
        (*json)[i] = ' ';
    }
    return secret;
}

int readReply(QByteArray *reply, ComponentReply *out)
{
    QByteArray password = takeSecret(reply, "Password"), pin = takeSecret(reply, "PIN");
    out->pin = password.isEmpty() ? pin : password; // each window has its own words
    if (!password.isEmpty())
        wipe(&pin);
    neb::CJsonObject json;
    const bool readable = json.Parse(reply->toStdString());
    wipe(reply);
    if (!readable || json("Operation") != "Determine")
        return readable ? SoftCancelled : SoftWrongPin;
    const auto text = [&json](const char *key) { return QByteArray::fromStdString(json(key)); };
    out->subjectId = text("ID") + text("SubjectID");
    out->picture = QByteArray::fromBase64(text("imageData"));
    out->widthMM = text("width").toInt();
    out->heightMM = text("height").toInt();
    return SoftOk;
}
