// How one kind of object is changed in place: KWTextObjectEditor for text, say.
#ifndef UI_EDIT_OBJECTEDITOR_H
#define UI_EDIT_OBJECTEDITOR_H

#include <QObject>
#include <QPoint>

#include "base/KWExport.h"

class KWFixedDocEditScene;

// The scene asks the user and calls begin(), and end() once for every begin() that answered true. Its ribbon
// tab is seen in between; the controls there belong to a feature.
class KW_EXPORT ObjectEditor : public QObject {
    Q_OBJECT
public:
    explicit ObjectEditor(KWFixedDocEditScene *scene);

    virtual int objectType() const = 0; // as IKWDocObjectManager::objectType()
    // "txtedit" for the tab "ribb_tab_txtedittab" in ribbon/ribbon_txtedit.xml.
    virtual QString ribbonName() const = 0;

    // place: where the user clicked, in the viewport. index -1: a new object there. False: not this one.
    virtual bool begin(int page, int index, QPoint place) = 0;
    // keep: what was changed goes into the document; else nothing there may differ from before. The document
    // is there, but perhaps about to be saved or closed: no questions here.
    virtual void end(bool keep) = 0;
    // True while the mouse beside the object leaves the edit open, as for a picture whose frame is dragged.
    virtual bool staysOpen() const { return false; }
    virtual QPoint caret() const { return {}; } // in the viewport: begin() there goes on with the same letter
    // Right after an end(true), for whoever saves while he types: begin() that remembers what was typed
    // before.
    virtual bool goOn(int page, int index, QPoint place) { return begin(page, index, place); }
    // KWFixedDocEditScene::change() is about to change the page that is edited.
    virtual void stepBegins() { }
    // False: there is none, and Escape gives the edit up.
    virtual bool takeBackStep() { return false; }

protected:
    KWFixedDocEditScene *scene() const;
};

#endif
