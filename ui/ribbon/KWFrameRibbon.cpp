/*
 * Ties the controls of a ribbon to the rows of a command table. Shortcuts, control signals and
 * click() all look up a row by the control's id and call its run. In the other direction the show
 * methods write the state of view, document and host into the controls through set(), which joins
 * several named reasons into one property. load() builds the bar and finds the ids without code,
 * which stay disabled whatever is set later. Until there is a bar and a view, the show methods
 * that need them do nothing.
 */
#include "ui/ribbon/KWFrameRibbon.h"

#include <QAbstractButton>
#include <QApplication>
#include <QComboBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QRegularExpressionValidator>
#include <QShortcut>

#include "base/IKWConfigManager.h"
#include "base/IKWGlobalManager.h"
#include "base/IKWSetting.h"
#include "base/KWLog.h"
#include "document/IKWDocument.h"
#include "ui/frame/IKWMainWindow.h"
#include "ui/ribbon/KWMenuItem.h"
#include "ui/ribbon/KWRibbonBar.h"
#include "ui/ribbon/KWRibbonControl.h"
#include "ui/ribbon/KWRibbonGeneratorUI.h"
#include "ui/view/KWDocViewScene.h"
#include "ui/view/ViewLayout.h"
#include "ui/widgets/KWTools.h"

static const QString enabled = QStringLiteral("enabled"), checked = QStringLiteral("checked"),
                     text = QStringLiteral("text");

// Reasons for "enabled"; a control is enabled when none speaks against it.
static const QString byHost = QStringLiteral("enabled_if"), byDocument = QStringLiteral("enabled_perms"),
                     byTools = QStringLiteral("enabled_enableTool");

// A window of its own offers the menu in any case. An embedded one needs both host settings and a
// menu in the bar; a null bar is not held against it.
bool offersMenu(IKWMainWindow *window, const KWRibbonBar *bar)
{
    const auto shows = [window](const char *part) {
        return window->setting()->value(QLatin1String(part)).toBool();
    };
    return !window->isEmbedded()
        || (shows("ToolbarVisible") && shows("MenuBarVisible") && (!bar || bar->hasMenu()));
}

KWFrameRibbon::KWFrameRibbon(KWRibbonGeneratorUI *generator, IKWMainWindow *window, QWidget *frame,
    const KWControlTable &rows, const Rights &granted)
    : QObject(generator)
    , m_generator(generator)
    , m_window(window)
    , m_rows(rows)
    , m_granted(granted)
{
    // Connected before load(), because createControl has to arrive while the ribbon is being
    // built: that is how m_later gets filled.
    connect(generator, &KWRibbonGeneratorUI::createControl, this, &KWFrameRibbon::onCreateControl);
    connect(generator, &KWRibbonGeneratorUI::controlSignal, this, &KWFrameRibbon::onControlSignal);
    addKeys(frame);
}

// The shortcuts are children of the frame, not of this object, and would otherwise stay behind
// there.
KWFrameRibbon::~KWFrameRibbon()
{
    for (QShortcut *shortcut : qAsConst(m_shortcuts))
        delete shortcut;
}

void KWFrameRibbon::addKeys(QWidget *frame)
{
    // A row can name several key sequences, parted by "|"; each becomes a shortcut with the same
    // id.
    for (auto row = m_rows.cbegin(); row != m_rows.cend(); ++row) {
        for (const QString &keys :
            QString::fromLatin1(row->keys).split(QLatin1Char('|'), Qt::SkipEmptyParts)) {
            const QString id = row.key();
            // Of this tab only, also while a panel has the focus.
            auto *shortcut = new QShortcut(
                QKeySequence(keys), frame, nullptr, nullptr, Qt::WidgetWithChildrenShortcut);
            connect(shortcut, &QShortcut::activated, this, [this, id] { press(id); });
            m_shortcuts.append(shortcut);
            // eventFilter() looks the keys up here when it has to do the shortcut's work.
            m_keys.insert(shortcut->key(), id);
        }
    }
}

// The message appears only when the document's rights refuse the command. One that the host has
// switched off, or whose menu isn't offered, is ignored without a word.
void KWFrameRibbon::press(const QString &id)
{
    const KWControl row = m_rows.value(id);
    if (row.ofMenu && !offersMenu(m_window, bar()))
        return;
    if (isAllowed(id))
        row.run(QString());
    else if (m_granted && row.right != KWRight::None && !m_granted(row.right) && m_view)
        showStatusTip(QStringLiteral("当前文档不允许此操作"), m_view);
}

// Needs code to run, the document's right, the host's switch and the tool's number, each counting
// as granted where it isn't given, except for the code. In "ToolEnabled" a missing id counts as 1;
// 0 and 2 both refuse.
bool KWFrameRibbon::isAllowed(const QString &id) const
{
    const KWControl row = m_rows.value(id);
    const QVariantMap tools = setting("ToolEnabled").toMap();
    return row.run && (row.right == KWRight::None || !m_granted || m_granted(row.right))
        && (!row.hostSwitch || setting(row.hostSwitch).toBool()) && tools.value(id, 1).toInt() == 1;
}

QVariant KWFrameRibbon::setting(const char *name) const
{
    return m_window->setting()->value(QLatin1String(name));
}

KWRibbonBar *KWFrameRibbon::bar() const { return m_generator->ribbonBar(); }

// Answers null when no bar came out of it.
KWRibbonBar *KWFrameRibbon::load(const QString &kind)
{
    // Emptied before the ribbon is built, since onCreateControl() fills it during loadRibbon().
    m_later.clear();
    m_generator->loadRibbon(
        m_window->globalManager()->qrcPath(QStringLiteral("ribbon/ribbon_%1.xml").arg(kind)),
        setting("RibbonXml").toMap().value(kind).toByteArray());
    if (bar()) {
        disableLater();
        bar()->installEventFilter(this);
    }
    return bar();
}

// A new control makes the list of controls stale; controls() collects it again when next asked.
// Only the kinds that act on a click are noted as lacking code, so a box or a label without a row
// stays usable.
void KWFrameRibbon::onCreateControl(const QString &name, const QString &kind)
{
    static const QStringList acting = { "KWRibbonButton", "KWRibbonMenuItem", "QuickAccessItem" };
    m_controls.clear();
    if (acting.contains(kind) && !m_rows.value(name).run)
        m_later.insert(name);
}

void KWFrameRibbon::disableLater()
{
    // set() forces these to false anyway; the reason under its own key keeps them disabled when
    // other reasons change.
    for (const QString &id : qAsConst(m_later)) {
        set(id, QStringLiteral("enabled_later"), false, enabled);
        explain(id, QStringLiteral("此版本暂不支持"));
    }
    const QString site = m_window->globalManager()->configManager()->value(
        QStringLiteral("Product"), QStringLiteral("WebSite"));
    if (site.isEmpty())
        set(QStringLiteral("ribb_menu_popup_help_website"), QStringLiteral("visible"), false);
}

// What is disabled says why, to a resting pointer; without a reason the control says what it did before.
void KWFrameRibbon::explain(const QString &id, const QString &reason)
{
    for (QWidget *control : controls(id)) {
        auto *ribbonControl = qobject_cast<KWRibbonControl *>(control);
        QWidget *shown = ribbonControl ? ribbonControl->widget() : control;
        // The usual tip is saved only once. Otherwise a second reason would save the first one as
        // the usual tip, and it could not be taken back.
        if (!shown->property("usualTip").isValid())
            shown->setProperty("usualTip", shown->toolTip());
        shown->setToolTip(reason.isEmpty()
                ? shown->property("usualTip").toString()
                : QStringLiteral("%1（%2）").arg(shown->property("text").toString(), reason));
    }
}

// One id can belong to several controls, for instance in the menu and in the quick bar, so all of
// them are answered. The search through the bar is done once and kept until a control is created.
QList<QWidget *> KWFrameRibbon::controls(const QString &id)
{
    if (m_controls.isEmpty() && bar()) {
        for (QWidget *widget : bar()->findChildren<QWidget *>()) {
            // Widgets inside a control are passed over, since the control stands for them.
            if (qobject_cast<KWRibbonControl *>(widget) || qobject_cast<KWMenuItem *>(widget)
                || widget->parent() == bar()->quickAccessBar())
                m_controls.insert(widget->objectName(), widget);
        }
    }
    QList<QWidget *> found;
    for (const QPointer<QWidget> &control : m_controls.values(id)) {
        // Controls deleted since the search have become null here.
        if (control)
            found.append(control);
    }
    return found;
}

// Items of the menu and the quick bar are plain buttons, which remember the reasons here.
static void setPlain(QWidget *item, const QString &key, const QVariant &value, const QString &property)
{
    // Without a property to join into, the key is itself the property.
    if (property.isEmpty()) {
        item->setProperty(key.toLatin1().constData(), value);
        return;
    }
    // Each property has its own map of reasons. If "enabled_perms" is true and "enabled_if" false,
    // "enabled" becomes false; once "enabled_if" turns true, so does "enabled". A key holds only
    // its last value.
    const QByteArray store = "reasons_" + property.toLatin1();
    QVariantMap reasons = item->property(store.constData()).toMap();
    reasons[key] = value.toBool();
    item->setProperty(store.constData(), reasons);
    item->setProperty(property.toLatin1().constData(), !reasons.values().contains(false));
}

void KWFrameRibbon::set(const QString &id, const QString &key, const QVariant &value, const QString &property)
{
    const QString name = property.isEmpty() ? key : property;
    // Applies both to a reason for "enabled" and to "enabled" set directly, so no caller can
    // switch on a control without code.
    const QVariant result = name == enabled && m_later.contains(id) ? QVariant(false) : value;
    for (QWidget *control : controls(id)) {
        if (auto *ribbonControl = qobject_cast<KWRibbonControl *>(control))
            ribbonControl->setControlProperty(key, result, property);
        else
            setPlain(control, key, result, property);
    }
}

// Unlike set() this reaches only the first widget of that name, but under any root, and gives no
// reason. On a plain widget it lasts until set() next joins the reasons.
void KWFrameRibbon::setEnabled(const QString &id, bool on, QObject *root)
{
    if (!root)
        root = bar();
    // A null name would match any child, so an empty id finds nothing.
    auto *control = root && !id.isEmpty() ? root->findChild<QWidget *>(id) : nullptr;
    on = on && !m_later.contains(id);
    if (auto *ribbonControl = qobject_cast<KWRibbonControl *>(control))
        ribbonControl->setControlProperty(enabled, on);
    else if (control)
        control->setEnabled(on);
}

// What the control says to the code behind it: the file chosen from a list, or what stands in a box.
static QString textOf(QObject *control, const QList<void *> &args, bool clicked)
{
    // For a click the first argument, if there is one, must point to a QString; whoever emits
    // controlSignal has to keep to that.
    if (clicked)
        return args.isEmpty() ? QString() : *static_cast<QString *>(args.first());
    auto *ribbonControl = qobject_cast<KWRibbonControl *>(control);
    QWidget *inner = ribbonControl ? ribbonControl->widget() : nullptr;
    // A combo box is asked before a line edit, and other widgets give an empty text.
    if (auto *choice = qobject_cast<QComboBox *>(inner))
        return choice->currentText();
    auto *edit = qobject_cast<QLineEdit *>(inner);
    return edit ? edit->text() : QString();
}

void KWFrameRibbon::onControlSignal(QObject *control, const QString &signal, const QList<void *> &args)
{
    const QString id = control ? control->objectName() : QString();
    const bool clicked = signal == QLatin1String("clicked()");
    if (clicked)
        KW_INFO(KWLogCommand, QStringLiteral("onRibbonControlEvent: %1").arg(id));
    const KWControl row = m_rows.value(id);
    // A row lists the signals it wants, parted by "|", and they must match to the letter, as
    // "clicked()" does. Others end here.
    if (!row.run || !QString::fromLatin1(row.signal).split(QLatin1Char('|')).contains(signal))
        return;
    // Keys belong to the page again once a box has its value, else the next "page down" changes the zoom.
    // What stands in another box is taken before a button acts.
    if (clicked)
        leave(bar());
    // After run() no member may be touched before this pointer has been tested.
    const QPointer<KWFrameRibbon> self(this); // it may close the window
    row.run(textOf(control, args, clicked));
    if (!self || clicked)
        return;
    showPages(); // as it is now, whatever was typed
    showZoom();
    leave(qobject_cast<QWidget *>(control));
}

// For callers in code. A command with a row passes the same checks as a key press, and the answer
// is that of its run; a refused one gives false without a message.
bool KWFrameRibbon::click(const QString &id)
{
    const KWControl row = m_rows.value(id);
    if (row.run)
        return isAllowed(id) && row.run(QString());
    // One that a host's ribbon has and another plug-in made.
    auto *control = bar() && !id.isEmpty() ? bar()->findChild<KWRibbonControl *>(id) : nullptr;
    auto *button = control ? qobject_cast<QAbstractButton *>(control->widget()) : nullptr;
    // A disabled button would ignore click(), so the caller learns here that nothing happened.
    if (!button || !button->isEnabled())
        return false;
    button->click();
    return true;
}

// Moves the focus to the page only if it is inside the given part, so that typing elsewhere isn't
// disturbed.
void KWFrameRibbon::leave(const QWidget *part)
{
    const QWidget *focus = QApplication::focusWidget();
    if (m_view && part && focus && part->isAncestorOf(focus))
        m_view->setFocus();
}

bool KWFrameRibbon::eventFilter(QObject *watched, QEvent *event)
{
    // Asked about every event of the bar, before the test for key presses, because it may concern
    // other kinds of events.
    if (watched == bar() && keepsEscape(event))
        return true;
    if (event->type() != QEvent::KeyPress)
        return QObject::eventFilter(watched, event);
    const auto *key = static_cast<QKeyEvent *>(event);
    if (watched == bar() && key->key() == Qt::Key_Escape) {
        // Both write the real values back into the boxes before the focus goes to the page.
        showPages(); // what was typed and not entered goes
        showZoom();
        leave(bar());
        return true;
    }
    if (watched != m_view)
        return QObject::eventFilter(watched, event);
    // A full-screen view is a window of its own, which the shortcuts of the frame do not reach.
    QString id;
    // One key event can be read as several sequences; the first that belongs to a row counts.
    for (const QKeySequence &keys : keysOf(key))
        if (id.isEmpty())
            id = m_keys.value(keys);
    if (!id.isEmpty())
        press(id);
    // A key with a row is used up even when press() refused the command, so the view doesn't act
    // on it as well.
    return !id.isEmpty();
}

// The state of the view.

void KWFrameRibbon::setView(KWDocViewScene *view)
{
    // The view must not be null. Zoom and page follow its signals from here on; layout, tool and
    // rights are shown only when their methods are called.
    m_view = view;
    view->installEventFilter(this);
    connect(view, &IKWDocViewScene::zoomModeChanged, this, &KWFrameRibbon::showZoom);
    connect(view, &IKWDocViewScene::currentPageChanged, this, &KWFrameRibbon::showPages);
}

static void showText(KWRibbonControl *control, const QString &text)
{
    auto *choice = control ? qobject_cast<QComboBox *>(control->widget()) : nullptr;
    if (!choice)
        return;
    // Set at the first use of each box. It admits one to four digits without a leading zero, one
    // decimal and a percent sign: "125.5%" passes, "0.5" doesn't.
    if (!choice->validator())
        choice->setValidator(new QRegularExpressionValidator(
            QRegularExpression(QStringLiteral("[1-9][0-9]{0,3}(\\.[0-9]?)?%?")), choice));
    // Without this the new text would look like the user's input and could run the command of the
    // box.
    const QSignalBlocker quiet(choice);
    choice->setCurrentIndex(-1); // so that choosing the same entry again is a change
    choice->setEditText(text);
}

void KWFrameRibbon::showZoom()
{
    if (!m_view || !m_view->document())
        return;
    static const QString range = QStringLiteral("enabled_range");
    const double zoom = double(m_view->document()->scale());
    const int mode = m_view->zoomMode();
    // The same controls exist under two prefixes, so "zoom" means both ribb_btn_zoom and
    // ribb_btn_page_zoom. A scale of 1.25 is shown as "125.0%".
    for (const char *tab : { "ribb_btn_", "ribb_btn_page_" }) {
        const auto id = [tab](const char *name) { return QLatin1String(tab) + QLatin1String(name); };
        for (QWidget *box : controls(id("zoom")))
            showText(
                qobject_cast<KWRibbonControl *>(box), QString::number(zoom * 100, 'f', 1) + QLatin1Char('%'));
        set(id("zoomout"), range, zoom > smallestZoom + 0.001, enabled);
        set(id("zoomin"), range, zoom < largestZoom - 0.001, enabled);
        set(id("actual"), checked, mode == ActualSize);
        set(id("width"), checked, mode == FitWidth);
        set(id("height"), checked, mode == FitHeight);
        set(id("wh"), checked, mode == FitPage);
    }
}

void KWFrameRibbon::showPages()
{
    if (!m_view || !m_view->document())
        return;
    static const QString place = QStringLiteral("enabled_orgin");
    // Pages count from 1 here; a view that reports less is shown as being on page 1.
    const int page = qMax(1, m_view->currentPage()), count = m_view->document()->pageCount();
    for (const char *id : { "ribb_btn_first", "ribb_btn_pre" })
        set(QLatin1String(id), place, page > 1, enabled);
    // The view decides this, not a comparison of page and count.
    for (const char *id : { "ribb_btn_next", "ribb_btn_last" })
        set(QLatin1String(id), place, m_view->hasNextPage(), enabled);
    set(QStringLiteral("ribb_btn_total"), text, QStringLiteral("共%1页").arg(count));
    set(QStringLiteral("ribb_btn_goto"), text, QStringLiteral("%1/%2").arg(page).arg(count));
}

void KWFrameRibbon::showLayout()
{
    if (!m_view || !m_view->document())
        return;
    // The number holds two choices: the remainder by 2 tells whether pages run on, the half tells
    // single, double or right. 3 is therefore double without running on.
    const int layout = m_view->pageLayout();
    set(QStringLiteral("ribb_btn_page_continue"), checked, layout % 2 == 0);
    set(QStringLiteral("ribb_btn_page_single"), checked, layout / 2 == 0);
    set(QStringLiteral("ribb_btn_page_double"), checked, layout / 2 == 1);
    set(QStringLiteral("ribb_btn_page_right"), checked, layout / 2 == 2);
    // The choice is enabled only for a document that has a cover image.
    const QString cover = QStringLiteral("ribb_btn_page_cover");
    set(cover, byDocument, m_view->document()->coverImage(nullptr), enabled);
    set(cover, checked, m_view->isCoverMode());
}

// What the rows say.

void KWFrameRibbon::showTool(int tool)
{
    const bool placesSeal = tool == 5 || tool == 6; // hand or selection come back afterwards
    for (auto row = m_rows.cbegin(); row != m_rows.cend(); ++row) {
        // Rows below 0 stand for no tool. While a seal is placed, rows 0 and 1 keep their mark:
        // with tool 5 a checked row 0 stays checked, but row 2 is cleared. "checkable" goes first
        // because Qt buttons ignore a check mark without it.
        if (row->tool < 0 || (placesSeal && row->tool < 2))
            continue;
        set(row.key(), QStringLiteral("checkable"), true);
        set(row.key(), checked, row->tool == tool);
    }
}

void KWFrameRibbon::showRights()
{
    // Without a function to ask, no right speaks against a control.
    if (!m_granted)
        return;
    QMap<KWRight, bool> answers; // many rows ask for the same
    for (auto row = m_rows.cbegin(); row != m_rows.cend(); ++row) {
        if (row->right == KWRight::None)
            continue;
        if (!answers.contains(row->right))
            answers[row->right] = m_granted(row->right);
        set(row.key(), byDocument, answers[row->right], enabled);
        // Controls without code keep the tip that disableLater() gave them.
        if (!m_later.contains(row.key()))
            explain(row.key(), answers[row->right] ? QString() : QStringLiteral("当前文档不允许"));
    }
}

void KWFrameRibbon::showBar(bool wanted)
{
    if (!bar())
        return;
    // The host's setting can hide the bar against the caller's wish, but not show it.
    bar()->setVisible(wanted && setting("ToolbarVisible").toBool());
    bar()->setTabAreaVisible(setting("MenuBarVisible").toBool());
}

void KWFrameRibbon::showHostSwitches()
{
    for (auto row = m_rows.cbegin(); row != m_rows.cend(); ++row) {
        // Rows without a switch get no such reason, so the host doesn't hold them back here.
        if (row->hostSwitch)
            set(row.key(), byHost, setting(row->hostSwitch), enabled);
    }
    const QVariantMap tools = setting("ToolEnabled").toMap();
    // Goes by the ids in the setting, which may also name controls without a row. Only 1 enables.
    // An id that is missing is not touched and keeps the reason it got before.
    for (auto tool = tools.begin(); tool != tools.end(); ++tool)
        set(tool.key(), byTools, tool.value().toInt() == 1, enabled);
}
