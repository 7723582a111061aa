// The layers that lie on the pages: templates of the document and the body of the current page, each to be
// shown or hidden.
#ifndef UI_PANEL_KWMAPLAYERVIEW_H
#define UI_PANEL_KWMAPLAYERVIEW_H

#include "ui/panel/KWPanelView.h"

class KWTreeWidget;
class QTreeWidgetItem;

class KW_EXPORT KWMapLayerView : public KWPanelView {
    Q_OBJECT
public:
    KWMapLayerView(IKWDocViewScene *scene, QWidget *parent);

    void refreshView() override;

private slots:
    void onItemChanged(QTreeWidgetItem *item);
    void onCurrentPageChanged();

private:
    void addTemplates(const QString &name, int count, int type);
    static void addLayer(QTreeWidgetItem *group, const QString &text, int type);

    KWTreeWidget *m_tree;
    QTreeWidgetItem *m_page = nullptr; // null until the tree is built
};

#endif
