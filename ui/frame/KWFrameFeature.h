// What a window of an OFD or PDF document can do about one subject: exporting, say, or signing.
//
// The list of what both kinds of window can do is SharedFeatures.cpp. A window adds its own in its
// constructor; one that derives from a shared feature takes that one's place, and a command or control of the
// same name goes to the feature that was added last.
#ifndef UI_FRAME_KWFRAMEFEATURE_H
#define UI_FRAME_KWFRAMEFEATURE_H

#include <QObject>

#include "base/KWExport.h"
#include "ui/frame/KWCommandTable.h"
#include "ui/frame/KWControlTable.h"

class IKWDocument;
class IKWFixedChildFrame;
class IKWMainWindow;
class KWDocViewScene;
class KWNaviPanel;

// Parts of the ribbon that are refreshed together: a mask.
namespace Controls {
enum {
    Tools = 0x01,
    Saving = 0x02,
    Zoom = 0x04,
    Pages = 0x08,
    Layout = 0x10,
    Rights = 0x20, // what the document permits
    Seals = 0x40,  // what the host switches
    Background = 0x80,
    All = 0xffff
};
}

class KW_EXPORT KWFrameFeature : public QObject {
    Q_OBJECT
public:
    explicit KWFrameFeature(IKWFixedChildFrame *frame);

    // Asked for once, before the document is there.
    virtual KWCommandTable commands() { return {}; } // for hosts, by name
    virtual KWControlTable controls() { return {}; } // of the ribbon, by id
    // The rows of all features, when they are together: to ask before what others do.
    virtual void changeControls(KWControlTable *all) { Q_UNUSED(all) }

    virtual void partsMade() { }     // ribbon, view and panel are there, and the document: connect to them
    virtual void documentShown() { } // all of it is here, and on the screen
    // Before the user's document is saved, whatever he did that for: false gives it up.
    virtual bool maySave() { return true; }
    // Before the user closes an unchanged document: what he made in this window alone goes with it.
    virtual bool mayClose() { return true; }
    // Before content is taken from the stored file, which may lack what the window shows. The verb says what
    // for.
    virtual bool mayReadFile(const QString &verb)
    {
        Q_UNUSED(verb)
        return true;
    }
    virtual void documentEnds() { }                            // it closes next: stop threads, let go
    virtual void updateControls(int parts) { Q_UNUSED(parts) } // what the rows do not say; parts: Controls

protected:
    IKWFixedChildFrame *frame() const { return m_frame; }
    IKWMainWindow *window() const;
    IKWDocument *document() const; // null before it is set and after its end, as the next two
    KWDocViewScene *view() const;
    KWNaviPanel *panel() const;
    QVariant setting(const char *name) const; // of the main window

private:
    IKWFixedChildFrame *m_frame;
};

#endif
