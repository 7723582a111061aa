// The tree of the side views.
#ifndef UI_WIDGETS_KWTREEWIDGET_H
#define UI_WIDGETS_KWTREEWIDGET_H

#include <QTreeWidget>

#include "base/KWExport.h"

// A right click only asks for the context menu, in viewport coordinates; it never changes the selection. The
// menu key asks for that of the current row.
// Enter does what a click on the current row does.
class KW_EXPORT KWTreeWidget : public QTreeWidget {
    Q_OBJECT
public:
    explicit KWTreeWidget(QWidget *parent = nullptr);

    void setEmptyText(const QString &text); // stands there while it shows no row

protected:
    void paintEvent(QPaintEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;

private:
    QString m_emptyText;
};

#endif
