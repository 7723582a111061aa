// The pages of a document as a grid of pictures, on which they are moved, copied, exchanged, turned, cropped,
// deleted and brought in.
#ifndef UI_PAGES_PAGEEDITSCENE_H
#define UI_PAGES_PAGEEDITSCENE_H

#include <functional>
#include <memory>

#include <QAbstractScrollArea>
#include <QHash>
#include <QPixmap>
#include <QPointer>
#include <QTimer>

#include "ui/pages/PageGrid.h"
#include "ui/view/PageRenderer.h"

class IKWDocument;
class IKWMainWindow;
class QDialog;
class QPropertyAnimation;

class KW_EXPORT PageEditScene : public QAbstractScrollArea {
    Q_OBJECT
public:
    enum DragMode { Move, Copy, Exchange };

    PageEditScene(IKWMainWindow *mainWindow, QWidget *parent);
    ~PageEditScene() override; // waits for the picture that is being drawn

    void setDocument(IKWDocument *document); // null lets go of it
    void refreshOnShow();
    void contentChanged(); // pages look different or are others

    void zoomBy(int steps);
    bool canZoomBy(int steps) const; // else it ends there
    void setDragMode(int mode);
    int dragMode() const { return m_dragMode; }
    QList<int> selectedPages() const { return m_selected; } // in the order of choosing
    void selectPages(const QList<int> &pages);
    void scrollTo(int page);
    const PageGrid &grid() const { return m_grid; }

    // What the user does with pages; each asks what it needs to know. An empty list stands for the selected
    // pages, the place -1 for the last one selected.
    void rotatePages(int angle);
    void deletePages(QList<int> pages = {});
    bool extractPages(QList<int> pages = {});
    bool extractPictures(); // that stand on them
    bool clipPages(QList<int> pages = {});
    void insertEmptyPages(int position = -1);
    void insertFile(int position = -1);
    void replacePages(int page = -1);
    void appendFile();

signals:
    void zoomed();

protected:
    bool event(QEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void wheelEvent(QWheelEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void showEvent(QShowEvent *event) override;

private:
    struct Picture {
        QPixmap pixmap;
        int version = -1; // of the document when it was drawn; an older one shows until the new one is there
    };

    void renumber(const std::function<int(int)> &newNumber); // 0: the page is gone
    void updateLayout();
    void loadThumbnails();
    void takePictures();
    void paintPage(QPainter *painter, int page, const QRect &cell);
    void paintDropMark(QPainter *painter, const QRect &cell);
    void paintPicture(QPainter *painter, int page, const QRect &cell);
    QRect pictureArea(const QRect &cell) const;
    QPoint scrolled(QPoint viewportPoint) const;

    void select(int page, Qt::KeyboardModifiers keys);
    int pageByKey(int key) const; // 0: the key chooses none
    void findDropTarget(QPoint place);
    void drop();
    void endDrag();
    void scrollAtBorder();

    // After mayEdit(); `failed` is what the user reads when it answers false; empty: the document's reason.
    void change(const QString &failed, const std::function<bool()> &steps);
    QList<int> pagesMeant(const QList<int> &pages) const;
    int placeMeant(int place) const;
    bool isAccepted(QDialog *dialog);
    QString askForFile();

    IKWMainWindow *m_window;
    QPointer<IKWDocument> m_document;
    PageRendererPointer m_renderer; // while there is a document
    PageGrid m_grid;
    double m_zoom = 1;
    QHash<int, Picture> m_pictures;
    QHash<int, QSize> m_sizes; // px, of the pages seen
    int m_version = 0, m_pageCount = 0;
    QTimer m_refresh; // once after any number of changes

    QList<int> m_selected;
    int m_anchor = 0, m_current = 0; // of a range: where it begins, where it ends
    int m_dragMode = Move;
    int m_pressed = 0, m_target = 0;
    bool m_dragging = false, m_before = false, m_keepsSelection = false;
    QPoint m_pressPoint, m_dragPoint;
    QTimer m_borderTimer;
    QPropertyAnimation *m_scrolling;
};

#endif
