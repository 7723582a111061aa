// The window of a served object, shown inside a window of the program that uses it.
#ifndef AUTOMATION_COMPONENT_PLACEDWINDOW_H
#define AUTOMATION_COMPONENT_PLACEDWINDOW_H

#include <functional>
#include <memory>

#include <QDialog>
#include <QJsonObject>
#include <QPointer>
#include <QTimer>
#include <QWindow>

class KWServedObject;

// What only shows how far some work is (KWDialog) asks nothing.
QList<QPointer<QDialog>> openQuestions(KWServedObject *over);
// Whether the user is asked something that is not among these.
bool asksBeside(const QList<QPointer<QDialog>> &questions, KWServedObject *over);

// As a user who closes them.
void dismissDialogs(KWServedObject *over);

class PlacedWindow : public QObject {
public:
    // `entered` is called when the user gives the widget the keyboard.
    PlacedWindow(KWServedObject *widget, std::function<void()> entered);
    ~PlacedWindow() override;

    // "parent": X11 window; "place": [x, y, width, height] there, in its pixels; "visible"; "focus". False
    // when there is no such window, or no X11.
    bool change(const QJsonObject &wanted);

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    bool isSeen() const;
    void showNowhere();
    bool moveInto(WId parent);
    void tieDialog(QWidget *dialog);
    void takeKeyboard();

    KWServedObject *m_widget;
    std::function<void()> m_entered;
    std::unique_ptr<QWindow> m_parent, m_host; // the window it is in; the one for the window manager
    QTimer m_asking;                           // runs while a dialog is open
};

#endif
