// A list whose rows open and close, filled from XML.
#ifndef UI_WIDGETS_KWLISTVIEW_H
#define UI_WIDGETS_KWLISTVIEW_H

#include <QTreeWidget>

#include "base/KWExport.h"

class KW_EXPORT KWListView : public QWidget {
    Q_OBJECT
public:
    explicit KWListView(QWidget *parent = nullptr);

    // <root><layout><Node label="…" collapse="0"><Node label="…"/></Node></layout></root>; collapse "0" is
    // open.
    void readDataString(const QString &xml);

    void setIconBgcVisible(bool visible); // a ground behind the arrow of a row that opens
    void setLineVisible(bool visible);    // a line below each row
    void setInfoVisible(bool visible);    // the number of rows inside, at the right

private:
    class Tree;
    Tree *m_tree;
};

#endif
