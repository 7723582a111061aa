// The document's signatures, each with its state: a click goes to the seal, the menu checks or revokes.
#ifndef UI_SIGNING_KWSIGNATUREVIEW_H
#define UI_SIGNING_KWSIGNATUREVIEW_H

#include "document/SealRecords.h"
#include "ui/panel/KWPanelView.h"

class IKWDocSignatureManager;
class KWTreeWidget;
class QTreeWidgetItem;

class KW_EXPORT KWSignatureView : public KWPanelView {
    Q_OBJECT
public:
    KWSignatureView(IKWDocViewScene *scene, QWidget *parent);

    void refreshView() override;

private:
    IKWDocSignatureManager *signatures() const;
    void follow(IKWDocSignatureManager *manager);
    void updateSign();
    void showState(int index);
    void onItemClicked(QTreeWidgetItem *item);
    void onSignPopMenu(const QPoint &pos);
    stSignInfo recordOf(const QTreeWidgetItem *item, int *index = nullptr) const;

    KWTreeWidget *m_tree;
    IKWDocSignatureManager *m_followed = nullptr; // only compared
};

#endif
