/*
 * Gives child frames their common ground: plain answers to the requests of IKWChildFrame, for
 * derived windows to override, and the passing on of their signals. The constructor places the
 * frame in the window's page area and links each signal to the window's signal of the same
 * signature, so hosts need to connect to the main window alone.
 */
#include "ui/frame/KWChildFrame.h"

#include <QMetaMethod>

#include "ui/frame/IKWMainWindow.h"
#include "ui/widgets/KWNavigationBar.h"
#include "ui/widgets/KWTitleBar.h"

void relaySignals(const QMetaObject &named, QObject *from, QObject *to)
{
    // Starts at methodOffset(), which leaves out what `named` inherits, such as QObject's
    // destroyed().
    for (int i = named.methodOffset(); i < named.methodCount(); ++i) {
        const QByteArray signature = named.method(i).methodSignature();
        // indexOfSignal() gives -1 for a slot or an unknown signature, so what either side lacks
        // is skipped.
        const int source = from->metaObject()->indexOfSignal(signature.constData());
        const int target = to->metaObject()->indexOfSignal(signature.constData());
        if (source >= 0 && target >= 0)
            QObject::connect(from, from->metaObject()->method(source), to, to->metaObject()->method(target));
    }
}

bool removeTab(IKWChildFrame *frame, IKWMainWindow *window)
{
    KWNavigationBar *tabs = window->titleBar()->navigationBar();
    KWTitleBarTabItem *tab = tabs->findItem(frame);
    // False without a tab, and also when the strip refuses to remove it.
    return tab && tabs->removeItem(tab);
}

KWChildFrame::KWChildFrame(IKWMainWindow *window, bool creationFlag)
    : IKWChildFrame(window->pageArea())
    , m_window(window)
    , m_creationFlag(creationFlag)
{
    setWindowFlags(Qt::Widget); // a page of the main window, no window of its own
    // The frame's derived part is not built yet, but the signals of IKWChildFrame are already
    // known to metaObject().
    relaySignals(IKWChildFrame::staticMetaObject, this, window);
}

QVariant KWChildFrame::invoke(const QString &name, const QVariantList &)
{
    // An invalid QVariant answers every other name.
    return name == QLatin1String("isOpen") ? QVariant(true) : QVariant();
}

bool KWChildFrame::loadFile(const QString &) { return false; }
QString KWChildFrame::infoText(int) { return {}; }
bool KWChildFrame::closeTab() { return removeTab(this, m_window); }
bool KWChildFrame::close() { return true; }
bool KWChildFrame::mayClose() { return true; }
bool KWChildFrame::save() { return true; }
bool KWChildFrame::saveFileAs(const QString &) { return false; }
int KWChildFrame::tabMenuFlags() { return m_creationFlag ? 8 : 24; }
void KWChildFrame::addHomeEntry(const QString &, const QString &, IKWAbstractFrame *) { }
void KWChildFrame::loadFramePlugins() { }
