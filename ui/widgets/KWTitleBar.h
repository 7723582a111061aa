// The top of the frameless main window: product picture, document tabs and the window buttons.
#ifndef UI_WIDGETS_KWTITLEBAR_H
#define UI_WIDGETS_KWTITLEBAR_H

#include <QWidget>

#include "base/KWExport.h"

class KWNavigationBar;
class QLabel;

// Everything here acts on window(): dragging moves it, a double click maximises it.
class KW_EXPORT KWTitleBar : public QWidget {
    Q_OBJECT
public:
    explicit KWTitleBar(QWidget *parent = nullptr);

    KWNavigationBar *navigationBar() const { return m_navigation; }

protected:
    void paintEvent(QPaintEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    void showEvent(QShowEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void toggleMaximised();
    void updateWindowState();

    KWNavigationBar *m_navigation;
    QLabel *m_product;
    QWidget *m_maximise;
    QPoint m_pressed;
    bool m_dragging = false;
};

#endif
