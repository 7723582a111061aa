// The one message box of all programs.
#ifndef UI_WIDGETS_KWMESSAGEBOX_H
#define UI_WIDGETS_KWMESSAGEBOX_H

#include <QMap>

#include "ui/widgets/KWDialog.h"

class QCheckBox;
class QLabel;
class QPushButton;

class KW_EXPORT KWMessageBox : public KWDialog {
    Q_OBJECT
public:
    // The flags of QMessageBox.
    enum Button {
        Ok = 0x400,
        Yes = 0x4000,
        No = 0x10000,
        Retry = 0x80000,
        Close = 0x200000,
        Cancel = 0x400000
    };
    enum Icon { NoIcon, Information, Warning, Error, Question, Success };

    explicit KWMessageBox(QWidget *parent = nullptr, const QString &title = QString(),
        const QString &text = QString(), int buttons = Ok, int iconKind = Information,
        Qt::WindowFlags flags = {}, bool remember = false);

    static int showMessage(
        QWidget *parent, const QString &title, const QString &text, int buttons, int iconKind);
    // The two that are wanted most: "提示" with a text to confirm, and with a question. Enter says no.
    static void tell(QWidget *parent, const QString &text);
    static bool ask(QWidget *parent, const QString &question);
    static int showMessageWithRemember(QWidget *parent, const QString &title, const QString &text,
        bool *remember, int buttons, int iconKind);

    void setButtons(int buttons);
    void setButtonText(int button, const QString &text);
    void setDefaultButton(int button); // else the one that harms nobody
    void setTitleAndText(const QString &title, const QString &text);
    void setIconKind(int kind);

    int exec() override;       // the clicked flag, 0 when closed without one
    int clickedButton() const; // the same, for a box shown without waiting

protected:
    QString question() const override;
    void showEvent(QShowEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;

private:
    void fitToText();
    void arrange();
    void onButton(int flag);

    QLabel *m_icon;
    QLabel *m_text;
    QCheckBox *m_remember;
    QMap<int, QPushButton *> m_buttons; // by flag
    int m_clicked = 0;
};

#endif
