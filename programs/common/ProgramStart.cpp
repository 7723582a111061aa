#include "programs/common/ProgramStart.h"

#include <QTextCodec>

#include "base/KWPaths.h"
#include "ui/widgets/KWTools.h"
#include "ui/widgets/QtTexts.h"

void prepareProgram()
{
    QTextCodec::setCodecForLocale(QTextCodec::codecForName("UTF-8"));
    installFontSubstitutes();
    installQtTexts(getInstallPath() + QStringLiteral("/quorelreader"));
}
