// The document's outline as a tree: a click goes there; who may edit adds, renames, moves, ties and deletes
// entries.
#ifndef UI_PANEL_KWOUTLINEVIEW_H
#define UI_PANEL_KWOUTLINEVIEW_H

#include <QHash>

#include "ui/panel/KWPanelView.h"

class IKWDocOutline;
class KWTreeWidget;
class QTreeWidgetItem;

class KWOutLineView : public KWPanelView {
    Q_OBJECT
public:
    KWOutLineView(IKWDocViewScene *scene, QWidget *parent);

    void refreshView() override;

private slots:
    void on_outlineItemClicked(QTreeWidgetItem *item, int column);
    void onCustomContextMenuRequested(const QPoint &pos);
    void onNameEdited(QTreeWidgetItem *item);

private:
    using Add = IKWDocOutline *(IKWDocOutline::*)(const QString &title);
    using Folding = QHash<IKWDocOutline *, bool>; // which entries show what is below them

    IKWDocOutline *root() const;
    void addChildren(IKWDocOutline *entry, QTreeWidgetItem *item, const Folding &before);
    void refreshAt(IKWDocOutline *entry);      // after a change of it
    void add(IKWDocOutline *entry, Add where); // asks for the title
    void remove(IKWDocOutline *entry);
    void relocate(IKWDocOutline *entry); // to what the page view shows
    void move(IKWDocOutline *entry, IKWDocOutline *parent, int index);

    KWTreeWidget *m_tree;
};

#endif
