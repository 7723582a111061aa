#include "programs/yPlatformTools/MessageBox.h"

static int show(QWidget *parent, const QString &title, const QString &text, int buttons, int icon)
{
    const int clicked = KWMessageBox::showMessage(parent, title, text, buttons, icon);
    return clicked ? clicked : int(KWMessageBox::Cancel);
}

int MessageBox::ShowErrorBox(QWidget *parent, const QString &title, const QString &text, int buttons)
{
    return show(parent, title, text, buttons, KWMessageBox::Error);
}

int MessageBox::ShowSuccessBox(QWidget *parent, const QString &title, const QString &text, int buttons)
{
    return show(parent, title, text, buttons, KWMessageBox::Success);
}
