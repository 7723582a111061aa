// What the frame plug-ins have in common: each accepts some kinds of document and makes their windows.
#ifndef UI_FRAME_KWABSTRACTFRAME_H
#define UI_FRAME_KWABSTRACTFRAME_H

#include "document/DocumentRecords.h"
#include "ui/frame/IKWAbstractFrame.h"

class IKWChildFrame;

class KW_EXPORT KWAbstractFrame : public IKWAbstractFrame {
    Q_OBJECT
public:
    explicit KWAbstractFrame(IKWMainWindow *window);

    void initFrame() override { }
    QString auxText() override { return {}; }
    QString auxText2() override { return {}; }
    int auxFlag() override { return 0; }
    QString version() override;
    bool createChildFrame(IKWDocument *document, bool creationFlag) override;
    bool openPath(const QString &) override { return false; }
    void createRibbonControl(const QString &, QWidget *, IKWFixedChildFrame *) override { }
    int auxQuery(const QString &) override { return 0; }
    void funcBtnClicked() override { }

protected:
    virtual bool accepts(int docType) = 0; // a KWDocKind
    // A window that holds the document and shows it from the event loop, when it is a tab.
    virtual IKWChildFrame *createWindow(IKWMainWindow *window, IKWDocument *document, bool creationFlag) = 0;

private:
    IKWMainWindow *m_window;
};

#endif
