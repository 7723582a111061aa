// Small pictures of the pages. Those in sight are drawn on a thread of their own.
#ifndef UI_PANEL_KWTHUMBNAILVIEW_H
#define UI_PANEL_KWTHUMBNAILVIEW_H

#include <memory>

#include <QPointer>
#include <QTimer>

#include "ui/panel/KWPanelView.h"
#include "ui/view/PageRenderer.h"

class KWListWidget;

// The picture of the page that shows carries a frame around its visible part; dragging it scrolls the page
// view. A click opens a page, dragging a picture to another place moves the page within the document.
class KWThumbNailView : public KWPanelView {
    Q_OBJECT
public:
    KWThumbNailView(IKWDocViewScene *scene, QWidget *parent);
    ~KWThumbNailView() override; // waits for the picture that is being drawn

    void refreshView() override;
    void setCurrentPage(int page);
    void redraw(); // the pages look different now

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;

private slots:
    void onPageClicked(const QModelIndex &index);
    void itemIconUpdate();    // asks for the pictures that are missing
    void updateDisplayArea(); // the frame
    void onDelayJumplTimeOut();
    void moveDisplayArea(QPoint delta);

private:
    void takePictures();
    void movePage(int row, int gap);
    QSize pictureSize(int page) const; // within the room for one

    KWListWidget *m_list;
    PageRendererPointer m_renderer; // while there is a document
    QPointer<IKWDocument> m_shown;
    QTimer m_jumpTimer;
    QList<int> m_outdated; // rows whose picture shows how the page looked before
    int m_framedPage = 0, m_pendingPage = 0, m_version = 0;
};

#endif
