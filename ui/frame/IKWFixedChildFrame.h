// The window of one OFD or PDF document, as its features and dialogs see it. What hosts ask of it by name
// are the rows of its features. Without a document or view its operations answer null, false, 0 or empty and
// do nothing.
#ifndef UI_FRAME_IKWFIXEDCHILDFRAME_H
#define UI_FRAME_IKWFIXEDCHILDFRAME_H

#include "ui/frame/IKWChildFrame.h"
#include "ui/frame/KWControlTable.h"

class IKWDocument;
class IKWMainWindow;
class KWDocViewScene;
class KWFrameRibbon;
class KWNaviPanel;
class KWRibbonBar;

class KW_EXPORT IKWFixedChildFrame : public IKWChildFrame {
    Q_OBJECT
public:
    using IKWChildFrame::IKWChildFrame;

    // What the window can do about one subject: feature<KWExportFeature>(). Null when it has none of that
    // class. Features are children of the window: call it in the window's thread.
    template <class T> T *feature() const { return findChild<T *>(QString(), Qt::FindDirectChildrenOnly); }

    virtual IKWMainWindow *mainWindow() = 0;
    virtual QVariant setting(const char *name) = 0; // of the main window
    virtual IKWDocument *getDoc() = 0;
    virtual KWDocViewScene *getView() = 0;
    virtual KWNaviPanel *naviPanel() = 0;
    virtual KWFrameRibbon *ribbon() = 0; // null before the document is set
    virtual KWRibbonBar *ribbonBar() = 0;

    virtual int getPageCount() = 0;
    virtual int getCurPageNo() = 0;
    virtual QString GetFilePath() = 0; // filePath without "docIndex" and "docVersion"

    virtual bool hasRight(KWRight right) = 0; // what the document grants, and the host
    virtual bool SaveRight() = 0;             // the host's alone, true at first; so PrintRight
    virtual bool PrintRight() = 0;
    virtual bool hasSaveAddress() = 0; // where saving uploads to
    // False: not to be read today; the user is told, and the window closes.
    virtual bool checkValidPeriod() = 0;

    virtual void setTool(int mouseMode, int tool) = 0; // tool: the number in the control's row
    virtual int currentTool() = 0;
    virtual void onMoveaction() = 0;           // the hand
    virtual void updateRibbons(int parts) = 0; // a mask of Controls: KWFrameFeature.h
    // Without `property`, the property `key` of every control with that id takes the value. With it, `key` is
    // one of the reasons for `property`, which becomes the AND of its reasons.
    virtual void updateControlProp(
        const QString &id, const QString &key, const QVariant &value, const QString &property = QString())
        = 0;
    virtual void tell(const QString &title, const QString &text, QWidget *parent = nullptr) = 0;
};

#endif
