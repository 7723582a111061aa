// The semantic tree of an official document: a click goes to a part and marks it. Who may edit changes the
// tree, ties it to what is selected on the pages, and begins it from a template.
#ifndef UI_PANEL_KWCUSTOMTAGVIEW_H
#define UI_PANEL_KWCUSTOMTAGVIEW_H

#include "ui/panel/KWPanelView.h"

class IKWDocCustomTag;
class IKWDocCustomTagManager;
class KWTreeWidget;
class QTreeWidgetItem;

class KW_EXPORT KWCustomTagView : public KWPanelView {
    Q_OBJECT
public:
    KWCustomTagView(IKWDocViewScene *scene, QWidget *parent);

    void refreshView() override;
    void setExportButtonEnabled(bool allowed);
    void setImportButtonEnabled(bool allowed);

private slots:
    void on_SenmanticItemClicked(QTreeWidgetItem *item);
    void onSenmanticPopMenu(const QPoint &pos);
    void onImport();
    void onExport();

private:
    using Add = IKWDocCustomTag *(IKWDocCustomTag::*)(const QString &name);

    IKWDocCustomTagManager *manager() const;
    QTreeWidgetItem *addItem(QTreeWidgetItem *parent, IKWDocCustomTag *tag);
    QTreeWidgetItem *findItem(const IKWDocCustomTag *tag) const;
    void add(IKWDocCustomTag *tag, Add where);
    void remove(IKWDocCustomTag *tag);
    void link(IKWDocCustomTag *tag); // to the selected objects

    KWTreeWidget *m_tree;
    QWidget *m_import, *m_export;
};

#endif
