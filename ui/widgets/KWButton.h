// A painted button with a text and a picture for each of its states.
#ifndef UI_WIDGETS_KWBUTTON_H
#define UI_WIDGETS_KWBUTTON_H

#include <QPixmap>
#include <QWidget>

#include "base/KWExport.h"

class KW_EXPORT KWButton : public QWidget {
    Q_OBJECT
public:
    explicit KWButton(const QString &text = QString(), QWidget *parent = nullptr);

    QString text() const { return m_text; }
    void setText(const QString &text);
    void setButtonSize(int width, int height);
    void setBackgroundColor(const QColor &color);
    // States: 0 normal, 1 hover, 2 pressed, 3 checked; one without a picture shows that of 0.
    void setStateIcon(const QString &svg, int width, int height, int state);
    void setHighlightEnabled(bool enabled); // a grey ground when hovered, pressed or checked
    void setChecked(bool checked);
    bool isChecked() const { return m_checked; }
    void click();

    QSize sizeHint() const override { return m_size; }

signals:
    void clicked(KWButton *btn = nullptr);

protected:
    void paintEvent(QPaintEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void enterEvent(QEvent *event) override;
    void leaveEvent(QEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;

private:
    QString m_text;
    QSize m_size;
    QColor m_background = Qt::white;
    QPixmap m_icons[4];
    bool m_highlight = false;
    bool m_hovered = false;
    bool m_pressed = false;
    bool m_checked = false;
};

#endif
