// The column of buttons that choose what a panel shows.
#ifndef UI_WIDGETS_KWPANELTOOLBAR_H
#define UI_WIDGETS_KWPANELTOOLBAR_H

#include <QWidget>

#include "base/KWExport.h"

class KWButton;
class QVBoxLayout;

class KW_EXPORT KWPanelToolBar : public QWidget {
    Q_OBJECT
public:
    explicit KWPanelToolBar(QWidget *parent = nullptr);

    void addButton(KWButton *button);
    void setCurrentIndex(int index); // -1: none
    void addStretch(int factor);     // before the last layout item

signals:
    void toolBarClicked(int index); // in the order of adding

private:
    QVBoxLayout *m_column;
    QList<KWButton *> m_buttons;
};

#endif
