// The files attached to the document: a double click opens one, buttons add, delete and export.
#ifndef UI_PANEL_KWATTACHEDVIEW_H
#define UI_PANEL_KWATTACHEDVIEW_H

#include "ui/panel/KWPanelView.h"

class IKWDocAttachedManager;
class KWTreeWidget;
class QTreeWidgetItem;

class KW_EXPORT KWAttachedView : public KWPanelView {
    Q_OBJECT
public:
    KWAttachedView(IKWDocViewScene *scene, QWidget *parent);

    void refreshView() override;

private slots:
    void onItemDoubleClicked(QTreeWidgetItem *item);
    void onItemSelectionChanged();
    void onAddBtnClicked();
    void onDeleteBtnClicked();
    void onExportBtnClicked();

private:
    IKWDocAttachedManager *manager() const;
    // The manager's index of the row; -1 when another attachment stands there now, and the list is renewed.
    int indexOf(const QTreeWidgetItem *item);
    QTreeWidgetItem *selected() const;

    KWTreeWidget *m_tree;
    QWidget *m_add, *m_delete, *m_export;
};

#endif
