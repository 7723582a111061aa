// The base of all dialogs: a white sheet with a soft shadow, its own title band and close cross.
#ifndef UI_WIDGETS_KWDIALOG_H
#define UI_WIDGETS_KWDIALOG_H

#include <QDialog>
#include <QPixmap>

#include "base/KWExport.h"

// For the time of an exec(): the dialog's parent may be closed meanwhile, by a host or with its tab. Then the
// answer is no, and the dialog stays with the caller, who looks whether he is still there himself.
class KW_EXPORT OutlivesParent {
public:
    explicit OutlivesParent(QDialog *dialog);
    ~OutlivesParent() { QObject::disconnect(m_parentGoes); }

private:
    QMetaObject::Connection m_parentGoes;
};

// On a screen that is too low the content scrolls, and its buttons stay.
//
// Content goes into setContentWidget() or layout(). Slots of a subclass named on_<object>_<signal> are
// connected to the content's objects; "dlgOK" is the OK button, "dlgClose" the cancel button.
class KW_EXPORT KWDialog : public QDialog {
    Q_OBJECT
public:
    explicit KWDialog(QWidget *parent = nullptr, Qt::WindowFlags flags = {});

    // Answers the widget that was there before; it is deleted later.
    QWidget *setContentWidget(QWidget *widget);
    void setTitleFontSize(int pixels); // the title band is this + 24 high
    void setTitleFontWeight(int weight);
    QRect innerRect() const; // the area inside the shadow
    // Over a window that nobody sees a question is rejected at once.
    void setVisible(bool visible) override;

public slots:
    int exec() override; // see OutlivesParent

protected:
    // In words for a host whose object has no user. Null: it asks nothing, and goes on unseen.
    virtual QString question() const { return windowTitle(); }
    void paintEvent(QPaintEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void leaveEvent(QEvent *event) override;
    void changeEvent(QEvent *event) override;
    void showEvent(QShowEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;
    void moveEvent(QMoveEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;

private:
    QRect closeRect() const;
    int titleBandHeight() const;
    void updateMargins();
    void fitInto(const QSize &room);
    void hoverClose(bool hovered);

    QWidget *m_content = nullptr;
    QWidget *m_scrolled = nullptr; // holds the content that is too high for the screen
    QPixmap m_shadow;
    int m_titleSize = 12;
    int m_titleWeight = QFont::Normal;
    const bool m_translucent; // else the shadow would be a black frame
    bool m_closeHovered = false;
    bool m_closePressed = false;
    bool m_dragging = false;
    bool m_centred = false;   // the last place was not chosen by anybody
    bool m_appearing = false; // the window manager has not said yet where it is
    QPoint m_place;           // wanted
    QPoint m_dragOffset;
};

#endif
