/*
 * Reads the parent's JSON into a PrintRequest; text that can't be parsed gives an empty one, which
 * printForParent answers with NoDocument.
 */
#include "programs/PagewellPrinter/PrintRequest.h"

#include "base/CJsonObject.h"

PrintRequest readPrintRequest(const QByteArray &json)
{
    PrintRequest request;
    neb::CJsonObject object, list;
    if (!object.Parse(json.toStdString()))
        return request;
    request.file = QByteArray::fromStdString(object("file"));
    object.Get("printset", list);
    for (int i = 0; i < list.GetArraySize(); ++i) {
        const neb::CJsonObject &item = list[unsigned(i)];
        QString value = QString::fromStdString(item("value"));
        // Done to the value of every setting: "srv/hp" becomes "srv\hp".
        value.replace(QLatin1Char('/'), QLatin1Char('\\'));
        request.settings.append({ QString::fromStdString(item("name")), value, item("enable") == "true" });
    }
    return request;
}
