// The documents of the package and their versions: a double click opens one in a tab of its own.
#ifndef UI_PANEL_KWMULTIDOCVIEW_H
#define UI_PANEL_KWMULTIDOCVIEW_H

#include "ui/panel/KWPanelView.h"

class IKWChildFrame;
class KWTreeWidget;
class QTreeWidgetItem;

class KW_EXPORT KWMultiDocView : public KWPanelView {
    Q_OBJECT
public:
    KWMultiDocView(IKWDocViewScene *scene, QWidget *parent);

    void refreshView() override;

private slots:
    void onItemDoubleClicked(QTreeWidgetItem *item);

private:
    void addDocument(int index, const QStringList &versions, bool isShown, int shownVersion);
    QString packageName() const; // without the choice of document and version

    KWTreeWidget *m_tree;
};

#endif
