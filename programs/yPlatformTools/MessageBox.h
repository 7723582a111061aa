// What the pages of the platform tool tell the user.
#ifndef PROGRAMS_YPLATFORMTOOLS_MESSAGEBOX_H
#define PROGRAMS_YPLATFORMTOOLS_MESSAGEBOX_H

#include "ui/widgets/KWMessageBox.h"

struct MessageBox {
    // The clicked button; Cancel when the box was closed without one.
    static int ShowErrorBox(
        QWidget *parent, const QString &title, const QString &text, int buttons = KWMessageBox::Close);
    static int ShowSuccessBox(
        QWidget *parent, const QString &title, const QString &text, int buttons = KWMessageBox::Close);
};

#endif
