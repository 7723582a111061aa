// The page "印章查看": keys with their seals in a tree, and what is known of the one that is chosen.
#ifndef PROGRAMS_YPLATFORMTOOLS_YSEALCHILDFRAME_H
#define PROGRAMS_YPLATFORMTOOLS_YSEALCHILDFRAME_H

#include "programs/yPlatformTools/ChildFrame.h"
#include "programs/yPlatformTools/PlatformClient.h"

class KeyDetails;
class KeyWanted;
class QStackedWidget;
class QTreeWidget;
class QTreeWidgetItem;
class SealDetails;

class ySealChildFrame : public ChildFrame {
    Q_OBJECT
public:
    ySealChildFrame(const QString &label, const QString &name, QWidget *parent);

    bool Active(bool on) override; // reads the keys again

private:
    QWidget *newSealList();
    void OnReadUKey();
    QTreeWidgetItem *addKey(const PlatformRecord &subject); // its first seal, else itself
    void showItem(QTreeWidgetItem *item);

    PlatformRecords m_subjects; // as the tree's top-level items
    QTreeWidget *m_tree;
    QStackedWidget *m_details;
    KeyDetails *m_key;
    SealDetails *m_seal;
    KeyWanted *m_keyWanted;
};

#endif
