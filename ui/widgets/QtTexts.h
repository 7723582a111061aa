// The texts of Qt's own windows and menus, in Chinese.
#ifndef UI_WIDGETS_QTTEXTS_H
#define UI_WIDGETS_QTTEXTS_H

#include <QString>

#include "base/KWExport.h"

// From the folder "translations" of the program's folder, else Qt's. Once, after the application object was
// made.
KW_EXPORT void installQtTexts(const QString &programFolder);

#endif
