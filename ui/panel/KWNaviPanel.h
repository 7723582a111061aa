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

// Views by index: 0 outline, 1 thumbnails, 2 bookmarks, 3 custom tags, 4 annotations, 5 layers, 6 signatures,
// 7 versions, 8 revisions, 9 attachments. The table in the source file makes them; a view that has no row
// there yet has a disabled button that says so.
class KW_EXPORT KWNaviPanel : public KWPanel {
    Q_OBJECT
public:
    KWNaviPanel(IKWDocViewScene *scene, const QString &title, QWidget *parent, Qt::WindowFlags flags,
        const QList<int> &views = { 0, 1, 2, 3, 4, 5, 6, 7, 8, 9 });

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
    QList<int> m_indexes; // of the views that this window has, in the order of the buttons
    KWPanelToolBar *m_toolBar;
    QStackedWidget *m_stack;
    QMap<int, KWPanelView *> m_views; // those shown so far
    int m_current = 0;
    bool m_tagExport = true, m_tagImport = true; // for the view of custom tags
};

#endif
