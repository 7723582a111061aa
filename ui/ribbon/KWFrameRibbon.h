// The ribbon of a document's window: sends what its controls report to the rows of the control table, and
// shows the state of the view, the tool and what is allowed.
#ifndef UI_RIBBON_KWFRAMERIBBON_H
#define UI_RIBBON_KWFRAMERIBBON_H

#include <QMultiHash>
#include <QKeySequence>
#include <QPointer>
#include <QSet>
#include <QVariant>

#include "base/KWExport.h"
#include "ui/frame/KWControlTable.h"

class IKWMainWindow;
class KWDocViewScene;
class KWRibbonBar;
class KWRibbonGeneratorUI;
class QShortcut;

// A host that shows its user no menu says itself which documents are open: neither keys nor dropped files
// open any. Null: there is no ribbon yet.
KW_EXPORT bool offersMenu(IKWMainWindow *window, const KWRibbonBar *bar);

class KW_EXPORT KWFrameRibbon : public QObject {
    Q_OBJECT
public:
    using Rights = std::function<bool(KWRight)>; // null: everything is granted

    // The ribbon belongs to the generator. The keys of the rows work in `frame`, and in its view when that
    // fills the screen.
    KWFrameRibbon(KWRibbonGeneratorUI *generator, IKWMainWindow *window, QWidget *frame,
        const KWControlTable &rows, const Rights &granted = Rights());
    ~KWFrameRibbon() override;

    // kind: "ofd", "pdf" or "img"; a host may bring a definition of its own. Null when it cannot be built.
    KWRibbonBar *load(const QString &kind);
    KWRibbonBar *bar() const;
    KWRibbonGeneratorUI *generator() const { return m_generator; }

    // Does what a click on the control does, for hosts; false when nothing stands behind it.
    bool click(const QString &id);

    // As KWRibbonControl::setControlProperty, for every control, menu item and quick item with that id.
    void set(
        const QString &id, const QString &key, const QVariant &value, const QString &property = QString());
    void setEnabled(const QString &id, bool enabled, QObject *root = nullptr); // null: the bar

    void setView(KWDocViewScene *view); // whose state is shown, and which takes the keys when a box is done
    void showZoom();
    void showPages();
    void showLayout();

    void showTool(int tool);
    void showRights();
    void showHostSwitches();
    void showBar(bool wanted); // unless the host hides it, or its tabs

private:
    void onCreateControl(const QString &name, const QString &kind);
    void onControlSignal(QObject *control, const QString &signal, const QList<void *> &args);
    void addKeys(QWidget *frame);
    bool isAllowed(const QString &id) const;
    void press(const QString &id); // its keys
    bool eventFilter(QObject *watched, QEvent *event) override;
    void leave(const QWidget *part); // the focus goes to the pages when that part has it
    void disableLater();
    void explain(const QString &id, const QString &reason);
    QList<QWidget *> controls(const QString &id);
    QVariant setting(const char *name) const;

    KWRibbonGeneratorUI *m_generator;
    IKWMainWindow *m_window;
    KWControlTable m_rows;
    Rights m_granted;
    QHash<QKeySequence, QString> m_keys;    // to ids
    QList<QPointer<QShortcut>> m_shortcuts; // of the frame
    QPointer<KWDocViewScene> m_view;
    QMultiHash<QString, QPointer<QWidget>> m_controls; // by id; empty: to be listed anew
    QSet<QString> m_later;                             // that nothing stands behind yet
};

#endif
