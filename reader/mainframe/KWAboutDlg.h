// What this program is, and whose work it stands on.
#ifndef READER_MAINFRAME_KWABOUTDLG_H
#define READER_MAINFRAME_KWABOUTDLG_H

#include "ui/widgets/KWDialog.h"

class IKWGlobalManager;

class KWAboutDlg : public KWDialog {
    Q_OBJECT
public:
    KWAboutDlg(QWidget *parent, IKWGlobalManager *manager, const QString &version);
};

class KWThanksDlg : public KWDialog {
    Q_OBJECT
public:
    explicit KWThanksDlg(QWidget *parent);
};

#endif
