// An entry of the application menu. Its object name is the entry's id.
#ifndef UI_RIBBON_KWMENUITEM_H
#define UI_RIBBON_KWMENUITEM_H

#include <QAbstractButton>

#include "base/KWExport.h"

class KW_EXPORT KWMenuItem : public QAbstractButton {
    Q_OBJECT
public:
    KWMenuItem(const QString &text, const QIcon &icon, const QSize &iconSize, QWidget *parent = nullptr);

    void setOpensPane(bool opens); // shows the arrow of an entry that has entries of its own

    QSize sizeHint() const override;

signals:
    void entered(); // by the mouse or the keyboard

protected:
    void paintEvent(QPaintEvent *event) override;
    void enterEvent(QEvent *event) override;
    void focusInEvent(QFocusEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;

private:
    bool m_opensPane = false;
};

#endif
