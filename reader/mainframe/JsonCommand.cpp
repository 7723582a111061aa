#include "reader/mainframe/JsonCommand.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QMetaMethod>

#include "ui/window/IKWChildFrame.h"
#include "ui/window/IKWMainWindow.h"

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
    if (result.userType() == QMetaType::Bool)
        return result.toBool() ? answer(Ran, QStringLiteral("true"))
                               : answer(RanFalse, QStringLiteral("false"));
    if (result.userType() == QMetaType::QByteArray)
        return answer(Ran, QString::fromLatin1(result.toByteArray().toBase64()));
    return answer(Ran, result.toString());
}

static bool convertTo(int type, QVariant *value)
{
    static const QStringList flags = { "true", "false", "1", "0" };
    if (type == QMetaType::Bool && value->userType() == QMetaType::QString
        && !flags.contains(value->toString()))
        return false; // Qt takes any other text for true
    return value->convert(type);
}

static QByteArray runOnWindow(IKWMainWindow *window, const QByteArray &name, QVariantList params)
{
    const QMetaObject &type = IKWMainWindow::staticMetaObject;
    for (int i = type.methodOffset(); i < type.methodCount(); ++i) {
        const QMetaMethod method = type.method(i);
        if (method.name() != name || method.methodType() != QMetaMethod::Method)
            continue;
        if (method.parameterCount() != params.size())
            return answer(BadRequest,
                QStringLiteral("%1 takes %2 parameters")
                    .arg(QString::fromLatin1(name))
                    .arg(method.parameterCount()));
        QGenericArgument arguments[10];
        for (int p = 0; p < params.size(); ++p) {
            if (!convertTo(method.parameterType(p), &params[p]))
                return answer(BadRequest, QStringLiteral("parameter %1 has the wrong type").arg(p + 1));
            arguments[p] = QGenericArgument(params[p].typeName(), params[p].constData());
        }
        const bool isVoid = method.returnType() == QMetaType::Void;
        QVariant result = isVoid ? QVariant() : QVariant(method.returnType(), nullptr);
        const QGenericReturnArgument returned(method.typeName(), isVoid ? nullptr : result.data());
        method.invoke(window, Qt::DirectConnection, returned, arguments[0], arguments[1], arguments[2],
            arguments[3], arguments[4], arguments[5], arguments[6], arguments[7], arguments[8], arguments[9]);
        return answer(result);
    }
    return answer(BadRequest, QStringLiteral("unknown command"));
}

QByteArray runJsonCommand(IKWMainWindow *window, const QByteArray &request)
{
    QJsonParseError error;
    const QJsonDocument document = QJsonDocument::fromJson(request, &error);
    if (!document.isObject())
        return answer(BadRequest,
            error.error == QJsonParseError::NoError ? QStringLiteral("no JSON object") : error.errorString());
    const QString name = document.object().value(QLatin1String("interface")).toString();
    if (name.isEmpty())
        return answer(BadRequest, QStringLiteral("no \"interface\""));
    const QJsonValue given = document.object().value(QLatin1String("params"));
    QVariantList params;
    if (given.isArray())
        params = given.toArray().toVariantList();
    else if (!given.isUndefined() && !given.isNull())
        params.append(given.toVariant());

    if (windowCommands.contains(name.toUtf8()))
        return runOnWindow(window, name.toUtf8(), params);
    IKWChildFrame *frame = window->currentChildFrame();
    if (!frame)
        return answer(NoDocument, QStringLiteral("no document"));
    if (!frame->hasCommand(name))
        return answer(BadRequest, QStringLiteral("unknown command: %1").arg(name));
    return answer(frame->invoke(name, params));
}
