// A tab of the main window, as the main window and hosts see it.
#ifndef UI_FRAME_IKWCHILDFRAME_H
#define UI_FRAME_IKWCHILDFRAME_H

#include "base/KWExport.h"

#include <QMainWindow>
#include <QVariant>

class IKWAbstractFrame;

enum FrameText { // hosts know the numbers
    TabCaption = 0,
    TabTip = 1,
    BareFileName = 2,
    PlainFilePath = 3, // as GetFilePath
    DocumentPath = 4,  // with the version that it names
};

class KW_EXPORT IKWChildFrame : public QMainWindow {
    Q_OBJECT
public:
    using QMainWindow::QMainWindow;

    virtual QVariant invoke(const QString &name, const QVariantList &args) = 0; // commands by name
    virtual bool loadFile(const QString &path) = 0; // opens the path itself, then as setDocument
    virtual QString infoText(int kind) = 0;         // a FrameText; empty for others
    virtual bool closeTab() = 0;                    // asks the tab strip, which may refuse
    // true: closed. False: a question is open; its end comes as onChildFrameClosed of the main window
    virtual bool close() = 0;
    // Asks what close() would ask, and stays open: true when its document may go. The answer to a question
    // comes in the same way.
    virtual bool mayClose() = 0;
    // The user waits no longer for what works on its document: the window closes without closing it.
    virtual bool isGivenUp() const { return false; }
    virtual bool save() = 0;                              // false when there was nothing to save
    virtual bool saveFileAs(const QString &fileName) = 0; // empty: asks
    // 0 without a document, 60 local, 24 from an address, 8 that with the creation flag
    virtual int tabMenuFlags() = 0;
    virtual bool creationFlag() = 0;
    // home page only
    virtual void addHomeEntry(const QString &text, const QString &icon, IKWAbstractFrame *frame) = 0;
    virtual void loadFramePlugins() = 0; // home page only
    // A window with a command table answers these from it.
    virtual bool hasCommand(const QString &) { return true; }
    virtual bool takesArguments(const QString &, int) { return true; }

signals:
    void OnOpen();                        // the document shows
    void OnFileDownloadFinished(bool ok); // after OnOpen, or when a download broke off
    void OnSave();
    void OnSaveDone();
    void OnSaveAs();
    void OnSaveAsDone();
    void OnClose();
    void OnModifyChange();
    void OnZoomChange();
    void OnPageNoChange(const QString &page);
    // The seal's place in the current provider's list, -1 when it is not there.
    void OnAddSignature(int seal);
    void OnDelSignature(int seal);
    void OnModSignature(int seal, bool valid);
    void OnAddAnnot();
    void OnDeleteAnnot();
    void OnPrintStart();
    void OnPrintEnd();
    void OnFileUploadFinished(bool ok, const QString &reply);
    void OnQuorelReadModal(bool modal);         // never emitted; hosts connect to it
    void OnDelSignatureStart(qlonglong handle); // never emitted; hosts connect to it
};

#endif
