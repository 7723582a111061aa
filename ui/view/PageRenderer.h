// Draws pictures of pages on a thread of its own. The view tells what it wants to see now, the most urgent
// first; what it no longer wants is forgotten. All that the window needs to know of a page comes with its
// pictures: the document answers one thread at a time, and the window's never waits for it.
#ifndef UI_VIEW_PAGERENDERER_H
#define UI_VIEW_PAGERENDERER_H

#include <memory>

#include <QElapsedTimer>
#include <QImage>
#include <QMutex>
#include <QRect>
#include <QThread>
#include <QVector>
#include <QWaitCondition>

#include "document/DocumentRecords.h"

class IKWDocActionManager;
class IKWDocAnnotManager;
class IKWDocTextManager;
class IKWDocument;

struct PagePicture {
    enum Kind {
        Sizes,   // of the pages from `page` on
        Preview, // the whole page, small
        Part,    // a part of the page, in tiles
        Text,    // the page's characters
        Facts,   // what it does when it opens and when it is clicked
    };
    Kind kind = Part;
    int page = 0;
    float zoom = 0; // picture pixels a px
    int rotation = 0;
    QSize pageSize;  // px
    QRect part;      // in pixels of the page's whole picture, as shown; its corner lies on the grid of tiles
    int version = 0; // of what the pages showed when it was wanted

    bool operator==(const PagePicture &other) const
    {
        return kind == other.kind && page == other.page && zoom == other.zoom && rotation == other.rotation
            && part == other.part && version == other.version;
    }
};

struct PageTile {
    QRect rect;        // in pixels of the page's whole picture
    QImage image;      // null: nothing is there to be drawn
    quint64 shown = 0; // when the view last showed it
};

struct PageFacts {
    QVector<stPageLink> links;
    QList<stActionInfo> openActions;
};

struct PageResult {
    PagePicture wanted;
    QVector<PageTile> tiles;
    bool unreadable = false; // the document has no picture of this page
    bool locked = false;     // it is protected and was not opened
    QVector<QSize> sizes;
    stTextChars characters;
    PageFacts facts;
};

const int tileLength = 1000;

// The size of a page's whole picture.
QSize pictureSize(QSize pageSize, double zoom, int rotation);

class PageRenderer : public QThread {
    Q_OBJECT
public:
    explicit PageRenderer(IKWDocument *document);
    void letGo(); // in place of deleting it: nobody waits for the picture that is being drawn

    void want(const QVector<PagePicture> &pictures); // in place of all that were wanted before
    void pause();                                    // until the next want: others need the document now
    QVector<PageResult> take();                      // what is ready
    bool isBusy();

signals:
    void ready(); // for take

protected:
    void run() override;

private:
    ~PageRenderer() override = default;
    PageResult draw(const PagePicture &wanted);
    void breakOff();

    IKWDocument *m_document;
    IKWDocTextManager *m_text;
    IKWDocActionManager *m_actions;
    IKWDocAnnotManager *m_annots;
    QMutex m_lock; // all below
    QWaitCondition m_change;
    QVector<PagePicture> m_wanted;
    PagePicture m_current;
    QVector<PageResult> m_ready;
    QElapsedTimer m_since; // began the current one
    bool m_busy = false, m_brokenOff = false, m_stop = false;
};

struct LetRendererGo {
    void operator()(PageRenderer *renderer) const { renderer->letGo(); }
};
using PageRendererPointer = std::unique_ptr<PageRenderer, LetRendererGo>;

#endif
