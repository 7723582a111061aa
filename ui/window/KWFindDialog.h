// Finds text in the current document; stays open beside it.
#ifndef UI_WINDOW_KWFINDDIALOG_H
#define UI_WINDOW_KWFINDDIALOG_H

#include "ui/widgets/KWDialog.h"

class IKWMainWindow;
class QCheckBox;
class QLabel;
class QLineEdit;

class KW_EXPORT KWFindDialog : public KWDialog {
    Q_OBJECT
public:
    explicit KWFindDialog(IKWMainWindow *window);

protected:
    void showEvent(QShowEvent *event) override;

private slots:
    void on_previousBtn_clicked();
    void on_nextBtn_clicked();

private:
    // Reads the text and both boxes anew each time; does nothing without a frame or a text.
    void find(bool backward);

    // Not owned. It has to outlive the dialog, since every search asks it for the current frame.
    IKWMainWindow *m_window;
    QLineEdit *m_text;
    QCheckBox *m_wholeWord;
    QCheckBox *m_caseSensitive;
    QLabel *m_message;
};

#endif
