// A subject of the page view, such as text, seals or annotations: what it paints over the pages and what its
// tools do with mouse and keys. `view->addLayer(new MyLayer(view))` adds one, from any folder.
//
// Several layers may share a mouse mode. The one that was added last is asked first; what it leaves, by
// answering false, the next one gets. Nothing is asked without a document or while the view is locked.
#ifndef UI_VIEW_VIEWLAYER_H
#define UI_VIEW_VIEWLAYER_H

#include <functional>

#include <QCursor>
#include <QMouseEvent>
#include <QPainter>
#include <QTabletEvent>
#include <QWheelEvent>

#include "document/IKWDocument.h"
#include "ui/view/IKWDocViewScene.h"

// Ctrl+Enter keeps what is typed on a page, as a click beside it does.
inline bool endsTyping(const QKeyEvent *event)
{
    return (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
        && event->modifiers() & Qt::ControlModifier;
}

class KW_EXPORT ViewLayer : public QObject {
    Q_OBJECT
public:
    explicit ViewLayer(IKWDocViewScene *view)
        : QObject(view)
        , m_view(view)
    {
    }

    virtual QVector<int> mouseModes() const { return {}; } // in which mouse and keys come here; a MouseMode

    virtual bool mousePress(QMouseEvent *) { return false; }
    virtual bool mouseMove(QMouseEvent *) { return false; } // also without a button
    virtual bool mouseRelease(QMouseEvent *) { return false; }
    virtual bool mouseDoubleClick(QMouseEvent *) { return false; } // in place of the second press
    virtual bool wheel(QWheelEvent *) { return false; }
    virtual bool tablet(QTabletEvent *) { return false; } // what nobody takes comes again from the mouse
    // Escape comes here first: take it to give up what was begun. Left alone, it ends the tool.
    virtual bool keyPress(QKeyEvent *) { return false; }

    // Whether what a press began ends with the release: by keys, each of them is an Enter.
    virtual bool isDragging() const { return false; }
    // Whether the tool in use draws along the way of the pointer. Only then does a finger that swipes reach
    // it: else that scrolls.
    virtual bool draws() const { return false; }

    virtual bool cursor(QCursor *) const { return false; } // for the present mouse mode
    // What the hand finds at a point of a page (px): HandOverItem, HandOverLink, or HandTool for nothing.
    // Asked wherever the pointer rests: answer from what the layer knows, not from the document.
    virtual int under(int /*page*/, QPointF /*point*/) { return HandTool; }
    virtual QString toolTip(int /*page*/, QPointF /*point*/) { return QString(); }
    virtual void paint(QPainter *) { } // in every mouse mode, over the pages, in pixels of the viewport
    virtual bool paintsAtPointer() const { return false; } // what does not move with the pages

    virtual void activate(int /*mode*/) { } // one of its mouse modes was chosen, or is chosen again
    virtual void leave() { }                // another layer's was; what was begun is given up
    // The document is about to be saved: what was begun is kept. Whoever was typing can go on with the
    // answer.
    virtual std::function<void()> finish() { return {}; }
    virtual void viewChanged() { }             // pages lie elsewhere: scrolled, zoomed, turned, resized
    virtual void pictureCame(int /*page*/) { } // the page is seen as the document has it now
    virtual void documentShown() { }
    virtual void documentEnds() { } // let go of all that belongs to it; it may be gone already

protected:
    IKWDocViewScene *view() const { return m_view; }
    IKWDocument *document() const { return m_view->document(); }

private:
    IKWDocViewScene *m_view;
};

#endif
