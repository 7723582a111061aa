/*
 * The common ground of the pages in the main window. A new frame becomes a child of the window's
 * page area and has its signals passed on to the window, so the window must exist first and can't
 * be null. The other methods are plain answers for a page without a file: loading fails, closing
 * and saving succeed with nothing done.
 */
#include "ui/window/KWChildFrame.h"

#include <QMetaMethod>

#include "ui/widgets/KWNavigationBar.h"
#include "ui/widgets/KWTitleBar.h"
#include "ui/window/IKWMainWindow.h"

void relaySignals(IKWChildFrame *frame, IKWMainWindow *window)
{
    const QMetaObject &from = IKWChildFrame::staticMetaObject;
    const QMetaObject &to = IKWMainWindow::staticMetaObject;
    // Starts after the inherited methods. A signal is joined to the window's signal of the same
    // signature, and one without a counterpart is left out. A second call for the same pair would
    // deliver each signal twice.
    for (int i = from.methodOffset(); i < from.methodCount(); ++i) {
        const QMetaMethod signal = from.method(i);
        const int target = to.indexOfSignal(signal.methodSignature().constData());
        if (signal.methodType() == QMetaMethod::Signal && target >= 0)
            QObject::connect(frame, signal, window, to.method(target));
    }
}

bool removeTab(IKWChildFrame *frame, IKWMainWindow *window)
{
    KWNavigationBar *tabs = window->titleBar()->navigationBar();
    KWTitleBarTabItem *tab = tabs->findItem(frame);
    // False as well when the frame has no tab.
    return tab && tabs->removeItem(tab);
}

KWChildFrame::KWChildFrame(IKWMainWindow *window, bool creationFlag)
    : IKWChildFrame(window->pageArea())
    , m_window(window)
    , m_creationFlag(creationFlag)
{
    setWindowFlags(Qt::Widget); // a page of the main window, no window of its own
    relaySignals(this, window);
}

QVariant KWChildFrame::invoke(const QString &name, const QVariantList &)
{
    // Other names give an invalid QVariant, and the arguments are not looked at.
    return name == QLatin1String("isOpen") ? QVariant(true) : QVariant();
}

bool KWChildFrame::loadFile(const QString &) { return false; }
QString KWChildFrame::infoText(int) { return {}; }
bool KWChildFrame::closeTab() { return removeTab(this, m_window); }
bool KWChildFrame::close() { return true; }
bool KWChildFrame::save() { return true; }
bool KWChildFrame::saveFileAs(const QString &) { return false; }
int KWChildFrame::tabMenuFlags() { return m_creationFlag ? 8 : 24; }
void KWChildFrame::addHomeEntry(const QString &, const QString &, IKWAbstractFrame *) { }
void KWChildFrame::loadFramePlugins() { }
