// The document's bookmarks: a click goes there; who may edit adds, renames, moves and deletes them.
#ifndef UI_PANEL_KWBOOKMARKVIEW_H
#define UI_PANEL_KWBOOKMARKVIEW_H

#include "ui/panel/KWPanelView.h"

class IKWDocBookmark;
class IKWDocBookmarkManager;
class KWTreeWidget;
class QTreeWidgetItem;

class KW_EXPORT KWBookMarkView : public KWPanelView {
    Q_OBJECT
public:
    KWBookMarkView(IKWDocViewScene *scene, QWidget *parent);

    void refreshView() override;
    QString currentBookmarkName() const; // empty without one

private slots:
    void onBookmarkPopMenu(const QPoint &pos);
    void onAddBookmark();
    void onDeleteBookmark();
    void onRenameBookmark();
    void onResetBookmark();
    void onBookmarkItemClicked(QTreeWidgetItem *item);
    void onNameEdited(QTreeWidgetItem *item);

private:
    IKWDocBookmarkManager *manager() const;
    QTreeWidgetItem *addItem(IKWDocBookmark *bookmark);
    QString freeName() const;

    KWTreeWidget *m_tree;
    QWidget *m_add, *m_delete;
};

#endif
