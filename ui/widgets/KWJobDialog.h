// The base of dialogs that work for long while they are open. Who closes one then, or the window below it, is
// asked first; the work stops, and the dialog closes when it has ended.
#ifndef UI_WIDGETS_KWJOBDIALOG_H
#define UI_WIDGETS_KWJOBDIALOG_H

#include "ui/widgets/KWDialog.h"

class KW_EXPORT KWJobDialog : public KWDialog {
    Q_OBJECT
public:
    using KWDialog::KWDialog;

public slots:
    int exec() override;
    void reject() override;

protected:
    virtual bool isWorking() const { return false; }
    virtual QString stopQuestion() const { return QStringLiteral("操作尚未完成，是否停止？"); }
    virtual void stopWork() { } // it may go on for a moment

    // When the work has ended: closes the dialog if somebody waits for that, and answers so.
    bool closeIfAsked();

private:
    bool m_closing = false;
    bool m_closesWindow = false; // the one below as well
};

#endif
