// The edges and corners by which a frameless window is resized.
#ifndef READER_MAINFRAME_WINDOWBORDER_H
#define READER_MAINFRAME_WINDOWBORDER_H

#include <QObject>
#include <QVector>

class QWidget;

class WindowBorder : public QObject {
    Q_OBJECT
public:
    explicit WindowBorder(QWidget *window);

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void arrange();

    QWidget *m_window;
    QVector<QWidget *> m_grips;
};

#endif
