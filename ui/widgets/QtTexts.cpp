/*
 * Loads Qt's Chinese translations and installs those that it finds.
 */
#include "ui/widgets/QtTexts.h"

#include <QCoreApplication>
#include <QLibraryInfo>
#include <QTranslator>

void installQtTexts(const QString &programFolder)
{
    for (const char *name : { "qt_zh_CN", "qtbase_zh_CN" }) {
        // An installed translator isn't owned by the installing call, so the application object
        // keeps it alive.
        auto *translator = new QTranslator(qApp);
        if (translator->load(QLatin1String(name), programFolder + QStringLiteral("/translations"))
            || translator->load(QLatin1String(name), QLibraryInfo::location(QLibraryInfo::TranslationsPath)))
            QCoreApplication::installTranslator(translator);
    }
}
