// Finds text in the current document, and stays open while there is one.
#ifndef UI_VIEW_KWFINDDIALOG_H
#define UI_VIEW_KWFINDDIALOG_H

#include "ui/widgets/KWDialog.h"

class IKWMainWindow;
class QCheckBox;
class QLabel;
class QLineEdit;

class KW_EXPORT KWFindDialog : public KWDialog {
    Q_OBJECT
public:
    explicit KWFindDialog(IKWMainWindow *window);
    static KWFindDialog *of(IKWMainWindow *window); // the one that all its documents share

    void showBeside(QWidget *pages); // at their top right corner, and from then on where the user moved it
    bool find(bool backward);        // false when there is something to say, or nothing to look for

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private slots:
    void on_previousBtn_clicked();
    void on_nextBtn_clicked();

private:
    void awaitWord(); // in place of the last one

    IKWMainWindow *m_window;
    bool m_awaitsKeys = false;
    QLineEdit *m_text;
    QCheckBox *m_wholeWord;
    QCheckBox *m_caseSensitive;
    QLabel *m_message;
};

#endif
