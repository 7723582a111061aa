// QuorelReaderAPI: the whole reader, for other programs to show in their windows and to drive.
#include <QApplication>

#include "automation/server/QuorelReaderAPI.h"
#include "ui/widgets/KWTools.h"

static KWServedObject *newReader()
{
    prepareWindows();
    return new QuorelReaderAPI;
}

int main(int argc, char **argv)
{
    QCoreApplication::setAttribute(Qt::AA_UseHighDpiPixmaps);
    return kwComponentMain(argc, argv,
        { QuorelReaderAPI::type(), QStringLiteral("QuorelReader API"),
            QStringLiteral("{EF0305DD-8FC6-4230-877B-A4C9186C6E4F}"), &newReader });
}
