/*
 * Loads the ribbon of a window and puts zoom, page and enabled states into its controls. While the
 * generator builds the ribbon it announces the controls, and those that should act but have
 * nothing behind them are gathered in m_later. Once the ribbon is loaded they are switched off,
 * and set() and setEnabled() keep them off whatever value callers pass. Most lookups go through a
 * cache by object name, which is filled on first use and emptied when another control appears. The
 * object is a child of its generator and ends with it.
 */
#include "ui/window/KWFrameRibbon.h"

#include <QComboBox>
#include <QRegularExpressionValidator>

#include "base/IKWConfigManager.h"
#include "base/IKWGlobalManager.h"
#include "base/IKWSetting.h"
#include "ui/ribbon/KWMenuItem.h"
#include "ui/ribbon/KWRibbonBar.h"
#include "ui/ribbon/KWRibbonControl.h"
#include "ui/ribbon/KWRibbonGeneratorUI.h"
#include "ui/view/ViewLayout.h"
#include "ui/window/IKWMainWindow.h"

static const QString enabled = QStringLiteral("enabled"), checked = QStringLiteral("checked"),
                     text = QStringLiteral("text");

KWFrameRibbon::KWFrameRibbon(
    KWRibbonGeneratorUI *generator, IKWMainWindow *window, std::function<bool(const QString &)> acts)
    : QObject(generator)
    , m_generator(generator)
    , m_window(window)
    , m_acts(std::move(acts))
{
    connect(generator, &KWRibbonGeneratorUI::createControl, this, &KWFrameRibbon::onCreateControl);
}

KWRibbonBar *KWFrameRibbon::bar() const { return m_generator->ribbonBar(); }

KWRibbonBar *KWFrameRibbon::load(const QString &kind)
{
    // Cleared before loading, since loadRibbon() fills it again through onCreateControl();
    // clearing it afterwards would enable what has to stay off. `kind` picks both the file and the
    // host's own ribbon: "ofd" gives ribbon/ribbon_ofd.xml and the entry "ofd" of the setting
    // RibbonXml.
    m_later.clear();
    const QVariant own = m_window->setting()->value(QStringLiteral("RibbonXml"));
    m_generator->loadRibbon(
        m_window->globalManager()->qrcPath(QStringLiteral("ribbon/ribbon_%1.xml").arg(kind)),
        own.toMap().value(kind).toByteArray());
    if (bar())
        disableLater();
    return bar();
}

void KWFrameRibbon::onCreateControl(const QString &name, const QString &kind)
{
    static const QStringList acting = { "KWRibbonButton", "KWRibbonMenuItem", "QuickAccessItem" };
    // A cache filled earlier would lack the new control.
    m_controls.clear();
    // Only kinds that do something when clicked are asked about; a box or a label is never put
    // into m_later.
    if (acting.contains(kind) && !m_acts(name))
        m_later.insert(name);
}

void KWFrameRibbon::disableLater()
{
    for (const QString &id : qAsConst(m_later)) {
        set(id, QStringLiteral("enabled_later"), false, enabled);
        for (QWidget *control : controls(id)) {
            auto *ribbonControl = qobject_cast<KWRibbonControl *>(control);
            // A KWRibbonControl wraps the widget that the user points at, so the tooltip and the
            // text belong to the inner one.
            QWidget *shown = ribbonControl ? ribbonControl->widget() : control;
            shown->setToolTip(QStringLiteral("%1（此版本暂不支持）").arg(shown->property("text").toString()));
        }
    }
    const QString site = m_window->globalManager()->configManager()->value(
        QStringLiteral("Product"), QStringLiteral("WebSite"));
    // Without a configured site the help entry would lead nowhere. With one, its visibility stays
    // as the ribbon defined it.
    if (site.isEmpty())
        set(QStringLiteral("ribb_menu_popup_help_website"), QStringLiteral("visible"), false);
}

QList<QWidget *> KWFrameRibbon::controls(const QString &id)
{
    if (m_controls.isEmpty() && bar()) {
        for (QWidget *widget : bar()->findChildren<QWidget *>()) {
            // Children inside the controls have object names too; these tests keep them out of the
            // cache.
            if (qobject_cast<KWRibbonControl *>(widget) || qobject_cast<KWMenuItem *>(widget)
                || widget->parent() == bar()->quickAccessBar())
                m_controls.insert(widget->objectName(), widget);
        }
    }
    QList<QWidget *> found;
    for (const QPointer<QWidget> &control : m_controls.values(id)) {
        // The pointer is null once its widget has been deleted. That alone does not refill the
        // cache.
        if (control)
            found.append(control);
    }
    return found;
}

// A KWRibbonControl gets the key and the property, so it can tell several conditions for "enabled"
// apart. Any other widget has just the plain property, and there the last call wins. For an id in
// m_later, "enabled" is turned to false under whatever key it comes.
void KWFrameRibbon::set(const QString &id, const QString &key, const QVariant &value, const QString &property)
{
    const QString name = property.isEmpty() ? key : property;
    const QVariant result = name == enabled && m_later.contains(id) ? QVariant(false) : value;
    for (QWidget *control : controls(id)) {
        if (auto *ribbonControl = qobject_cast<KWRibbonControl *>(control))
            ribbonControl->setControlProperty(key, result, property);
        else
            control->setProperty(name.toLatin1().constData(), result);
    }
}

QVariant KWFrameRibbon::value(const QString &id, const QString &property)
{
    for (QWidget *control : controls(id)) {
        if (auto *ribbonControl = qobject_cast<KWRibbonControl *>(control))
            return ribbonControl->controlProperty(property);
    }
    return QVariant();
}

// Searches below `root`, or the whole bar without one, and not in the cache, so it also finds
// widgets that controls() leaves out. It changes a single match, where set() changes all it finds.
// An empty id is turned away because findChild() without a name takes any widget.
void KWFrameRibbon::setEnabled(const QString &id, bool on, QObject *root)
{
    if (!root)
        root = bar();
    auto *control = root && !id.isEmpty() ? root->findChild<QWidget *>(id) : nullptr;
    on = on && !m_later.contains(id);
    if (auto *ribbonControl = qobject_cast<KWRibbonControl *>(control))
        ribbonControl->setControlProperty(enabled, on);
    else if (control)
        control->setEnabled(on);
}

QComboBox *KWFrameRibbon::box(const QString &id) const
{
    auto *control = bar() ? bar()->findChild<KWRibbonControl *>(id) : nullptr;
    return control ? qobject_cast<QComboBox *>(control->widget()) : nullptr;
}

// The margin of 0.001 absorbs rounding: a float of 0.1 becomes 0.10000000149 as a double and would
// seem to lie above a limit of 0.1.
void KWFrameRibbon::showZoom(float zoom, int mode)
{
    static const QString range = QStringLiteral("enabled_range");
    for (const char *group : { "ribb_btn_", "ribb_btn_page_" }) {
        const auto id = [group](const char *name) { return QLatin1String(group) + QLatin1String(name); };
        if (QComboBox *choice = box(id("zoom"))) {
            // Installed once for each box, which owns it. The pattern takes "125.5%" but not "0.5"
            // or "12.34".
            if (!choice->validator())
                choice->setValidator(new QRegularExpressionValidator(
                    QRegularExpression(QStringLiteral("[1-9][0-9]{0,3}(\\.[0-9]?)?%?")), choice));
            // Otherwise showing the zoom would look like a choice by the user.
            const QSignalBlocker quiet(choice);
            choice->setCurrentIndex(-1); // so that choosing the same entry again is a change
            // Comes after the index, whose change to -1 empties the text. A zoom of 1.25 reads
            // "125.0%".
            choice->setEditText(QString::number(double(zoom) * 100, 'f', 1) + QLatin1Char('%'));
        }
        set(id("zoomout"), range, double(zoom) > smallestZoom + 0.001, enabled);
        set(id("zoomin"), range, double(zoom) < largestZoom - 0.001, enabled);
        set(id("actual"), checked, mode == 0);
        set(id("width"), checked, mode == 1);
        set(id("height"), checked, mode == 2);
        set(id("wh"), checked, mode == 3);
    }
}

// "125%" gives 1.25. Zero means that there is no box or no text; text that is not a number counts
// as 0 too, but still passes through withinZoomLimits().
float KWFrameRibbon::typedZoom(const QString &id) const
{
    const QComboBox *choice = box(id);
    QString number = choice ? choice->currentText().trimmed() : QString();
    if (number.isEmpty())
        return 0;
    if (number.endsWith(QLatin1Char('%')))
        number.chop(1);
    return withinZoomLimits(number.toDouble() / 100);
}

// Pages count from 1. `hasNext` is the caller's word and is not derived from the numbers. Page 3
// of 12 reads "3/12".
void KWFrameRibbon::showPage(int page, int count, bool hasNext)
{
    static const QString place = QStringLiteral("enabled_orgin");
    for (const char *id : { "ribb_btn_first", "ribb_btn_pre" })
        set(QLatin1String(id), place, page > 1, enabled);
    for (const char *id : { "ribb_btn_next", "ribb_btn_last" })
        set(QLatin1String(id), place, hasNext, enabled);
    set(QStringLiteral("ribb_btn_total"), text, QStringLiteral("共%1页").arg(count));
    set(QStringLiteral("ribb_btn_goto"), text, QStringLiteral("%1/%2").arg(page).arg(count));
}
