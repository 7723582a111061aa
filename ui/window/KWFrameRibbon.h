// The ribbon of a document's window: what its controls show, and which can be used.
#ifndef UI_WINDOW_KWFRAMERIBBON_H
#define UI_WINDOW_KWFRAMERIBBON_H

#include <functional>

#include <QMultiHash>
#include <QPointer>
#include <QSet>
#include <QVariant>

#include "base/KWExport.h"

class IKWMainWindow;
class KWRibbonBar;
class KWRibbonGeneratorUI;
class QComboBox;

class KW_EXPORT KWFrameRibbon : public QObject {
    Q_OBJECT
public:
    // A control for which `acts` answers false has nothing behind it yet: it is disabled and says so.
    KWFrameRibbon(
        KWRibbonGeneratorUI *generator, IKWMainWindow *window, std::function<bool(const QString &)> acts);

    // kind: "ofd", "pdf" or "img"; a host may bring a definition of its own. Null when it cannot be built.
    KWRibbonBar *load(const QString &kind);
    KWRibbonBar *bar() const;
    KWRibbonGeneratorUI *generator() const { return m_generator; }

    // As KWRibbonControl::setControlProperty, for every control with that id; of menu items and quick items
    // it sets the property itself.
    void set(
        const QString &id, const QString &key, const QVariant &value, const QString &property = QString());
    QVariant value(const QString &id, const QString &property);
    void setEnabled(const QString &id, bool enabled, QObject *root = nullptr); // null: the bar

    void showZoom(float zoom, int mode);      // mode: as the views'
    float typedZoom(const QString &id) const; // within the limits; 0 when nothing is typed
    void showPage(int page, int count, bool hasNext);

private:
    void onCreateControl(const QString &name, const QString &kind);
    void disableLater();
    QList<QWidget *> controls(const QString &id);
    QComboBox *box(const QString &id) const;

    KWRibbonGeneratorUI *m_generator;
    IKWMainWindow *m_window;
    std::function<bool(const QString &)> m_acts;
    QMultiHash<QString, QPointer<QWidget>> m_controls; // by id; empty: to be listed anew
    QSet<QString> m_later;                             // that nothing stands behind yet
};

#endif
