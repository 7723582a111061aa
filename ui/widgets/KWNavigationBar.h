// The strip of document tabs in the title bar.
#ifndef UI_WIDGETS_KWNAVIGATIONBAR_H
#define UI_WIDGETS_KWNAVIGATIONBAR_H

#include <QList>
#include <QWidget>

#include "base/KWExport.h"

class KWTitleBarTabItem;
class QToolButton;

// Tabs shrink to share the strip. What still does not fit is reached with the wheel and the list at the
// right.
class KW_EXPORT KWNavigationBar : public QWidget {
    Q_OBJECT
public:
    explicit KWNavigationBar(QWidget *parent = nullptr);

    KWTitleBarTabItem *addItem(QWidget *frame, const QString &text, const QString &tips);
    KWTitleBarTabItem *findItem(QWidget *frame) const; // null: none
    KWTitleBarTabItem *itemAt(int index) const;
    int count() const { return m_items.size(); }
    KWTitleBarTabItem *currentItem() const { return m_current; }
    void setCurrentItem(KWTitleBarTabItem *item);
    bool removeItem(KWTitleBarTabItem *item); // asks tabRemovedChanged; true when removed
    void takeItem(KWTitleBarTabItem *item);   // removes without asking

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

signals:
    void tabRemovedChanged(int index, bool &remove); // `remove` false: the tab stays
    void currentChanged(int index);
    void tabMenuRequested(int index, const QPoint &globalPos); // a right click on a tab

protected:
    bool eventFilter(QObject *strip, QEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void wheelEvent(QWheelEvent *event) override;

private:
    void arrange(bool showCurrent = true);
    void showList();

    QList<KWTitleBarTabItem *> m_items;
    KWTitleBarTabItem *m_current = nullptr;
    QWidget *m_strip;
    QToolButton *m_more;
    int m_offset = 0; // pixels scrolled away at the left
};

#endif
