// Files whose content goes into others. They are read as they are stored, so the user is asked first whether
// what he has changed in those that are open shall be among it, and told when masks are not.
#ifndef UI_JOBS_SOURCEFILES_H
#define UI_JOBS_SOURCEFILES_H

#include "base/KWExport.h"

class IKWMainWindow;
class QString;
class QStringList;
class QWidget;

// False: the user would rather not begin. The verb says what with.
KW_EXPORT bool offerToSave(
    IKWMainWindow *window, QWidget *parent, const QStringList &files, const QString &verb);

// Asks for a file that pages can be taken from. Empty: there is none.
KW_EXPORT QString askForSource(IKWMainWindow *window, QWidget *parent, const QString &filter);

#endif
