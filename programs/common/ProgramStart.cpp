/*
 * Sets up what is shared by the whole process before a window opens: text codec, fonts, window
 * icon and Qt's own texts.
 */
#include "programs/common/ProgramStart.h"

#include <QApplication>
#include <QIcon>
#include <QTextCodec>

#include "base/KWPaths.h"
#include "document/KWShownFont.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/QtTexts.h"

void prepareProgram()
{
    // From here on Qt's conversions from and to local 8-bit text use UTF-8, whatever the system's
    // locale says.
    QTextCodec::setCodecForLocale(QTextCodec::codecForName("UTF-8"));
    lendChineseFont();
    prepareWindows();
    QApplication::setWindowIcon(svgPixmap(themeFile(QStringLiteral("home/product.svg")), 64, 64));
    installQtTexts(getInstallPath() + QStringLiteral("/quorelreader"));
}
