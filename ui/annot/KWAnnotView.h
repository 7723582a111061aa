// Two lists of the navigation panel: the annotations of the document, and the marks for changes of the text
// on the current page. Each shows or hides what it names, and leads there.
#ifndef UI_ANNOT_KWANNOTVIEW_H
#define UI_ANNOT_KWANNOTVIEW_H

#include <QTimer>

#include "document/AnnotRecords.h"
#include "ui/panel/KWPanelView.h"

class IKWDocAnnotManager;
class KWTreeWidget;
class QTreeWidgetItem;

class KW_EXPORT AnnotTreeView : public KWPanelView {
    Q_OBJECT
public:
    void refreshView() override;

protected:
    AnnotTreeView(const QString &title, IKWDocViewScene *scene, QWidget *parent);

    virtual QVector<int> pages() = 0; // where they stand
    IKWDocAnnotManager *annots() const;
    void refreshSoon();

    bool m_followsPage = false; // it names the page on the screen, also one without any
    bool m_revisions = false;   // it shows these, and nothing else

private:
    void connectTo(IKWDocument *document);
    void clear();
    void showChanges(int page);
    void expand(int count);
    void onItemClicked(QTreeWidgetItem *item);
    void onAnnotPopMenu(const QPoint &place);
    void onDeleteAnnot(kwpw_annot *handle);

    KWTreeWidget *m_tree;
    IKWDocument *m_listened = nullptr;
    QTimer m_waiting;
    int m_scrolled = 0;
};

class KW_EXPORT KWAnnotView : public AnnotTreeView {
    Q_OBJECT
public:
    KWAnnotView(IKWDocViewScene *scene, QWidget *parent);

protected:
    QVector<int> pages() override;
};

class KW_EXPORT KWModifyView : public AnnotTreeView {
    Q_OBJECT
public:
    KWModifyView(IKWDocViewScene *scene, QWidget *parent);

protected:
    QVector<int> pages() override;
};

#endif
