/*
 * Turns a JSON request into a call and the outcome into a JSON reply. The name decides the way:
 * listed names are called on the main window, others go to the current document's window, which is
 * first asked whether it has the command and takes that many arguments. Every return passes
 * through one of the two answer functions, so failures come back as JSON, too.
 */
#include "reader/mainframe/JsonCommand.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>

#include "base/KWMethodCall.h"
#include "ui/frame/IKWChildFrame.h"
#include "ui/frame/IKWMainWindow.h"

enum ReturnCode { Ran = 0, RanFalse = 1, BadRequest = 2, NoDocument = 3 };

// The operations of the main window that may be reached from outside; all other names go to the document's
// window.
static const QByteArrayList windowCommands = { "openFile", "printFile", "setCompositeEnable",
    "setCompositeVisible", "setViewPreference", "setUserName", "getUserName", "setLogSrvURL",
    "getLogFilePath", "setRibbonXml", "isOpen", "getVersion", "EnableTools", "WebOpenUrlFile", "WebOpenLocal",
    "WebOpenLocalDialog", "WebOpenLocalFile", "WebDownLoadFile", "getPrinterNames", "GetUKeyCount",
    "GetUKeySN", "GetSealNames" };

static QByteArray answer(int code, const QString &message)
{
    return QJsonDocument(QJsonObject{ { "ret_code", code }, { "ret_msg", message } })
        .toJson(QJsonDocument::Compact);
}

static QByteArray answer(const QVariant &result)
{
    // A call that ran and returned false gets a code of its own, so the sender need not read the
    // text.
    if (result.userType() == QMetaType::Bool)
        return result.toBool() ? answer(Ran, QStringLiteral("true"))
                               : answer(RanFalse, QStringLiteral("false"));
    // Bytes need not be valid text, so they travel as Base64.
    if (result.userType() == QMetaType::QByteArray)
        return answer(Ran, QString::fromLatin1(result.toByteArray().toBase64()));
    return answer(Ran, result.toString());
}

QByteArray runJsonCommand(IKWMainWindow *window, const QByteArray &request)
{
    QJsonParseError error;
    const QJsonDocument document = QJsonDocument::fromJson(request, &error);
    // Broken text and valid JSON of another kind both end here: "[1]" parses without an error and
    // gets "no JSON object".
    if (!document.isObject())
        return answer(BadRequest,
            error.error == QJsonParseError::NoError ? QStringLiteral("no JSON object") : error.errorString());
    const QString name = document.object().value(QLatin1String("interface")).toString();
    if (name.isEmpty())
        return answer(BadRequest, QStringLiteral("no \"interface\""));
    // [1,2] gives two arguments, a lone "a" or an object gives one, null or nothing gives none.
    const QJsonValue given = document.object().value(QLatin1String("params"));
    QVariantList params;
    if (given.isArray())
        params = given.toArray().toVariantList();
    else if (!given.isUndefined() && !given.isNull())
        params.append(given.toVariant());

    // Tested before the document's window, so these work with no document open.
    if (windowCommands.contains(name.toUtf8())) {
        QVariant result;
        QString problem;
        return callMethod(window, IKWMainWindow::staticMetaObject, name.toUtf8(), params, &result, &problem)
            ? answer(result)
            : answer(BadRequest, problem);
    }
    IKWChildFrame *frame = window->currentChildFrame();
    if (!frame)
        return answer(NoDocument, QStringLiteral("no document"));
    if (!frame->hasCommand(name))
        return answer(BadRequest, QStringLiteral("unknown command: %1").arg(name));
    if (!frame->takesArguments(name, params.size()))
        return answer(BadRequest, QStringLiteral("%1 takes no %2 arguments").arg(name).arg(params.size()));
    return answer(frame->invoke(name, params));
}
