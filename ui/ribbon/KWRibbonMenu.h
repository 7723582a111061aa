// The application menu below the file button: entries at the left; at the right the recent documents, or the
// entries of the popup that the mouse is on.
#ifndef UI_RIBBON_KWRIBBONMENU_H
#define UI_RIBBON_KWRIBBONMENU_H

#include <QFrame>
#include <QHash>
#include <QPointer>

#include "base/KWExport.h"

class KWMenuItem;
class QListWidget;
class QStackedWidget;
class QVBoxLayout;

class KW_EXPORT KWRibbonMenu : public QFrame {
    Q_OBJECT
public:
    explicit KWRibbonMenu(QWidget *parent);

    void addItem(KWMenuItem *item, QWidget *pane = nullptr); // of a popup's pane; null: of the menu
    QWidget *addPopup(KWMenuItem *item); // the pane into whose layout the popup's entries go
    QWidget *addRecentFiles(const QString &id, const QString &text);
    void popupBelow(QWidget *button);

signals:
    void recentFileClicked(QWidget *list, QString path);

protected:
    void keyPressEvent(QKeyEvent *event) override;
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    void showPaneOf(KWMenuItem *item, QWidget *pane);
    void fillRecentFiles();
    void step(QWidget *column, int by);
    KWMenuItem *itemOfLetter(const QString &letter) const;

    QVBoxLayout *m_items;
    QStackedWidget *m_panes;
    QListWidget *m_recent = nullptr;
    QWidget *m_start;                     // the pane that shows first
    QPointer<QWidget> m_entry;            // from which the keyboard went into the pane
    QHash<QWidget *, QWidget *> m_paneOf; // that an entry shows
};

#endif
