// Pages with captions above them or in a column at their left.
#ifndef UI_WIDGETS_KWTINYTABWIDGET_H
#define UI_WIDGETS_KWTINYTABWIDGET_H

#include <QPixmap>
#include <QWidget>

#include "base/KWExport.h"

class KWTabCaption;
class QBoxLayout;
class QStackedWidget;

class KW_EXPORT KWTinyTabWidget : public QWidget {
    Q_OBJECT
public:
    explicit KWTinyTabWidget(QWidget *parent = nullptr, int position = 0);

    int addTab(QWidget *page, const QString &text);
    int addTab(QWidget *page, const QPixmap &icon, const QString &text);
    int currentIndex() const; // -1 without pages
    void setCurrentIndex(int index);
    void setTabBarPosition(int position); // 0 side by side above, 2 a column at the left
    void setTabSpacing(int spacing);

signals:
    void currentChanged(int index);

private:
    QBoxLayout *m_outer;
    QBoxLayout *m_bar;
    QStackedWidget *m_pages;
    QList<KWTabCaption *> m_captions;
    int m_position = 0;
};

#endif
