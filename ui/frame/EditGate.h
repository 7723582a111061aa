// The one gate before every change that a user makes to a document.
#ifndef UI_FRAME_EDITGATE_H
#define UI_FRAME_EDITGATE_H

#include <QObject>

#include "base/KWExport.h"
#include "document/KWRight.h"

class IKWChildFrame;
class IKWDocument;
class IKWMainWindow;

// Every road that a user takes asks here right before it changes anything: panels, tools on the page,
// dialogs, controls. Commands of hosts ask isPermitted(). False: the document is to stay as it is, and the
// user knows why.
//
// It looks at what the document permits, and before the first change that breaks signatures it offers to go
// on in a copy. Between question and answer the document may have gone; then the answer is false as well.
// `isKept`: what only serves a copy for others breaks none, until somebody saves it.
KW_EXPORT bool mayEdit(
    IKWMainWindow *window, IKWDocument *document, KWRight right = KWRight::Edits, bool isKept = true);

// Only what the document permits: for commands of hosts that change it. It shows
// nothing: the command's answer tells the host, and there may be nobody to close a message. That the host
// itself has made the window read-only binds the user alone.
KW_EXPORT bool isPermitted(IKWDocument *document, KWRight right);

// Where to save a copy, by default beside the document under that name; without one, as "... - 副本". Empty:
// the user wants none.
KW_EXPORT QString askForCopy(
    IKWChildFrame *frame, IKWDocument *document, const QString &title, const QString &name);

// mayEdit() and isPermitted() say so first: what is typed on the pages is kept before anything else changes
// them.
class KW_EXPORT EditGate : public QObject {
    Q_OBJECT
public:
    static EditGate *instance();

signals:
    void changeComes(IKWDocument *document);
};

// Another program has written the document's file, and the user has not heard of this version yet. Now he
// has.
KW_EXPORT bool takeForeignFile(IKWDocument *document);

#endif
