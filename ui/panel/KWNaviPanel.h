// The navigation panel: a column of buttons at the left edge of a document's window, and beside it the view
// that was chosen last.
#ifndef UI_PANEL_KWNAVIPANEL_H
#define UI_PANEL_KWNAVIPANEL_H

#include <QMap>

#include "ui/widgets/KWPanel.h"

class IKWDocViewScene;
class KWBookMarkView;
class KWPanelToolBar;
class KWPanelView;
class QStackedWidget;

struct NaviView { // a view, and its button
    int index;
    const char *tip, *icon;
    KWPanelView *(*make)(IKWDocViewScene *); // when it is first opened
};

// Views by index: 0 outline, 1 thumbnails, 2 bookmarks, 3 custom tags, 4 annotations, 5 layers, 6 signatures,
// 7 versions, 8 revisions, 9 attachments. Which of them there are says ui/window/NaviViews.cpp.
class KW_EXPORT KWNaviPanel : public KWPanel {
    Q_OBJECT
public:
    // In the order of the buttons.
    KWNaviPanel(IKWDocViewScene *scene, QWidget *parent, const QVector<NaviView> &views);

    void setCurrentIndex(int index);    // -1 hides the panel
    void setPanelVisible(bool visible); // opens it, or folds it to its buttons
    void refreshPanel() override;       // the current view
    void refreshThumbnails();           // draws them again
    void setCurrentPage(int page);
    void setCustomTagExportEnabled(bool on);
    void setCustomTagImportEnabled(bool on);
    KWBookMarkView *bookmarkView() const; // null until first opened
    void releaseDocument();               // no view holds on to it afterwards

signals:
    // The user asks for it; the window answers with setPanelVisible.
    void closePanel();
    void openPanel();

private slots:
    void on_toolbar_clicked(int button);

private:
    bool isOpen() const;
    void showCurrentView();
    void showTagRights();

    IKWDocViewScene *m_scene;
    QVector<NaviView> m_rows;
    QList<int> m_indexes; // of the rows
    KWPanelToolBar *m_toolBar;
    QStackedWidget *m_stack;
    QMap<int, KWPanelView *> m_views; // those shown so far
    int m_current = 0;
    bool m_tagExport = true, m_tagImport = true; // for the view of custom tags
};

#endif
