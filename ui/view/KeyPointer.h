// The mouse for those who have none: arrows move the pointer over the pages, Enter clicks there.
#ifndef UI_VIEW_KEYPOINTER_H
#define UI_VIEW_KEYPOINTER_H

#include <QKeyEvent>
#include <QMouseEvent>
#include <QObject>

class KWDocViewScene;

// What is drawn while the button is down begins with one Enter and ends with the next. Twice at one place is
// a double click.
class KeyPointer : public QObject {
    Q_OBJECT
public:
    explicit KeyPointer(KWDocViewScene *view);

    bool keyPress(QKeyEvent *event); // false: the key is for others
    void clickRight();
    QPoint place() const; // in the viewport; its middle while the pointer is elsewhere

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void move(QPoint by);
    void click();
    void send(QEvent::Type type, Qt::MouseButton button);

    KWDocViewScene *m_view;
    bool m_held = false; // the left button
    QPoint m_clicked = { -1, -1 };
};

#endif
