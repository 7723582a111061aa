// The document's outline as a tree: a click goes there; who may edit adds, ties and deletes entries.
#ifndef UI_PANEL_KWOUTLINEVIEW_H
#define UI_PANEL_KWOUTLINEVIEW_H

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

private:
    IKWDocOutline *root() const;
    void addChildren(IKWDocOutline *entry, QTreeWidgetItem *item);
    QTreeWidgetItem *insertItem(QTreeWidgetItem *parent, int index, IKWDocOutline *entry);
    void relocate(IKWDocOutline *entry); // to what the page view shows
    void addEntry(IKWDocOutline *entry, QTreeWidgetItem *item,
        IKWDocOutline *(IKWDocOutline::*add)(const QString &title)); // asks for the title

    KWTreeWidget *m_tree;
};

#endif
