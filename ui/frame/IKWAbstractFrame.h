// A frame plug-in: makes the windows for its kinds of document.
#ifndef UI_FRAME_IKWABSTRACTFRAME_H
#define UI_FRAME_IKWABSTRACTFRAME_H

#include "base/KWExport.h"

#include <QObject>
#include <QStringList>

class IKWDocument;
class IKWFixedChildFrame;
class IKWMainWindow;

class KW_EXPORT IKWAbstractFrame : public QObject {
    Q_OBJECT
public:
    using QObject::QObject;

    virtual void initFrame() = 0; // when all plug-ins are loaded; may add home entries
    // empty, empty, 0
    virtual QString auxText() = 0;
    virtual QString auxText2() = 0;
    virtual int auxFlag() = 0;
    virtual QString version() = 0; // "1.0"
    // false: not my kind, or it failed
    virtual bool createChildFrame(IKWDocument *document, bool creationFlag) = 0;
    virtual bool openPath(const QString &path) = 0; // a file that the document manager does not know; false
    virtual QStringList supportedSuffixes() = 0;
    // may add its control of that name
    virtual void createRibbonControl(const QString &name, QWidget *ribbonBar, IKWFixedChildFrame *frame) = 0;
    virtual int auxQuery(const QString &text) = 0;

public slots:
    virtual void funcBtnClicked() = 0; // a click on its entry of the home page
};

// The one export of a plug-in; null: it is unloaded.
extern "C" KW_EXPORT IKWAbstractFrame *loadFrame(IKWMainWindow *window);

#endif
