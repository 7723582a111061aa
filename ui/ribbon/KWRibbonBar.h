// The ribbon: a row with the file menu, quick items and tabs, and the current tab's page below it.
#ifndef UI_RIBBON_KWRIBBONBAR_H
#define UI_RIBBON_KWRIBBONBAR_H

#include <QToolBar>

#include "base/KWExport.h"

class KWRibbonMenu;
class KWRibbonPage;
class QAbstractButton;
class QHBoxLayout;
class QPushButton;
class QStackedWidget;

// The bar keeps the height that the theme gives it; a window only adds it as a tool bar.
class KW_EXPORT KWRibbonBar : public QToolBar {
    Q_OBJECT
public:
    explicit KWRibbonBar(QWidget *parent = nullptr);

    QWidget *tabAt(int index) const; // its object name is the tab's id; null: none
    int tabCount() const;
    QString currentTab() const;
    void setCurrentTab(const QString &id);
    void removeTab(const QString &id);
    QWidget *applicationMenu() const;
    QWidget *quickAccessBar() const { return m_quickAccess; }
    void setTabAreaVisible(bool visible);
    bool hasMenu() const; // whether or not it shows now

    // For the generator.
    QWidget *tabRow() const { return m_row; }
    KWRibbonMenu *setMenu(const QString &text, const QIcon &icon, const QSize &iconSize);
    KWRibbonPage *addTab(const QString &id, const QString &text);

signals:
    void pageIndexChanged(int index);

protected:
    bool event(QEvent *event) override;

private:
    int indexOf(const QString &id) const;
    void markCurrentTab(int index);

    QWidget *m_row;
    QPushButton *m_menuButton;
    KWRibbonMenu *m_menu;
    QWidget *m_quickAccess;
    QHBoxLayout *m_captions;
    QStackedWidget *m_pages;
    QList<QAbstractButton *> m_tabs; // the caption of each page
};

#endif
